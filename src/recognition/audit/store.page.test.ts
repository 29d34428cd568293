/*
 * Runs two audits over one shared database and checks that both end up with the same records after
 * their flushes, and that the former log is moved only once.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { createForecastAudit } from './audit';
import { forecastAt } from './audit.fixture';
import { createAuditStore } from './store';

test('two windows lose and double nothing, and the former log moves in', async () => {
  const area: Record<string, unknown> = {
    marketForecastAuditV1: { records: [forecastAt(10, 1), {}, forecastAt(0, 1)] },
  };
  const local = {
    get: async () => ({ ...area }),
    remove: async (key: unknown) => void delete area[String(key)],
  };
  async function openWindow() {
    const audit = createForecastAudit(createAuditStore(local), { limit: 3 });
    await audit.ready;
    return audit;
  }
  // The first window moves the old log and deletes it, so the second finds nothing to move.
  const [one, other] = [await openWindow(), await openWindow()];
  expect(area).toEqual({});
  one.observe(forecastAt(20));
  one.settle({ scope: 'live', bars: () => [{ endTime: 30 * minute, c: 10_005 }], now: 30 * minute });
  one.observe(forecastAt(30));
  other.observe(forecastAt(20, undefined, { predicted: 1 }));
  other.observe(forecastAt(31));
  // The order decides who stands: the first window's records are stored by now, so the other's
  // copy of 20 and its overlapping 31 give way.
  await one.flush();
  await other.flush();
  for (const audit of [one, other, await openWindow()])
    expect(audit.read().records.slice(-2)).toEqual([forecastAt(20, 5), forecastAt(30)]);
  // Four records meet a limit of 3, so the one at 0 is dropped.
  expect(await createAuditStore(local).load(3)).toEqual([
    forecastAt(10, 1),
    forecastAt(20, 5),
    forecastAt(30),
  ]);
});
