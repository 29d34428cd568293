/*
 * Starts two loads that overlap and answers them in reverse order, to show that only the second
 * sets the status and announces results.
 */
import { expect, test, vi } from 'vitest';
import { createCalendarLoad } from './calendar-load';

test('a superseded load says nothing; the latest tells what is missing', async () => {
  const answers: ((months: number) => void)[] = [];
  const arrived = vi.fn();
  const loads = createCalendarLoad({
    calendar: {
      refreshForMacro: async () => ({ failed: true, message: 'Semaine absente.' }),
      loadHistory: () =>
        new Promise(resolve => answers.push(months => resolve({ failures: new Array(months) }))),
    },
    texts: {
      loading: '…',
      month: String,
      partial: ({ length }) => `${length} mois.`,
      loaded: '',
      failed: String,
    },
    told() {},
    arrived,
  });
  const context = { now: Date.now(), scope: 'NQ', replay: false };
  const old = loads.load(context, 365);
  // The first load must have reached loadHistory before the second aborts it; otherwise answers[0]
  // would belong to the second load.
  await vi.waitUntil(() => answers.length === 1);
  const latest = loads.load(context, 7);
  await vi.waitUntil(() => answers.length === 2);
  answers[1](1);
  await latest;
  // The nine failures reach an aborted load, so neither the status nor the call count changes.
  answers[0](9);
  await old;
  expect(loads.status).toBe('Semaine absente. 1 mois.');
  expect(arrived).toHaveBeenCalledOnce();
});
