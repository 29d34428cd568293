import { expect, test, vi } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { parseEarnings } from './earnings-csv';
import { createResultChecks } from './published-results';

const start = Date.parse('2026-01-28T10:00-05:00');
const symbols = Array.from({ length: 12 }, (_, index) => `S${index}`);
const events = parseEarnings(`symbol,date,time\n${symbols.map(name => `${name},2026-01-28,bmo`).join('\n')}`);

function checks(answer: unknown, key?: string) {
  const request = vi.fn(async (_params: { symbol?: unknown }) => answer);
  const check = createResultChecks({
    credential: async () => key,
    request,
    events: () => events,
    merge: async () => {},
  });
  return { check, asked: () => request.mock.calls.map(([{ symbol }]) => symbol) };
}

test('the few requests of a day are spread over the companies', async () => {
  const { check, asked } = checks({ quarterlyEarnings: [] }, 'key');
  const [first] = events;
  await check([first], start - 31 * minute);
  expect(asked()).toEqual([]);
  await check([first], start);
  await check(events, start + minute - 1);
  await check([first], start + 44 * minute);
  expect(asked()).toEqual(['S0']);
  await check([first], start + 45 * minute);
  expect(asked()).toEqual(['S0', 'S0']);
  for (let count = 46; count < 70; count++) await check(events, start + count * minute);
  expect(asked()).toHaveLength(8);
  await check(events, start + 24 * 60 * minute);
  expect(asked()).toHaveLength(9);
});

test('an answer without quarters means an hour of rest', async () => {
  const { check, asked } = checks({}, 'key');
  for (const count of [0, 1, 59]) await check(events, start + count * minute);
  expect(asked()).toEqual(['S0']);
  await check(events, start + 60 * minute);
  expect(asked()).toHaveLength(2);
});

test('nothing is asked without a key, and that costs none of the requests', async () => {
  const { check, asked } = checks({});
  for (let count = 0; count < 20; count++) await check(events, start + count * minute);
  expect(asked()).toEqual([]);
});
