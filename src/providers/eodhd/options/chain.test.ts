/*
 * Runs the loader against a fake provider that refuses the daily closes, so the sample is centred
 * without them. The first test varies what is known of the price, the second the length of the
 * chain.
 */
import { expect, test, vi } from 'vitest';
import { loadEodhdStockOptions } from './chain';

const now = Date.parse('2026-03-06T15:00Z');
const row = (strike: number, type: string, more = {}) => ({
  attributes: { underlying_symbol: 'AAPL', exp_date: '2026-03-13', strike, type, ...more },
});

/** A subscription without the stock's days. */
const provider = (data: object[]) =>
  vi.fn(async (route: string) =>
    route.startsWith('eod/') ? Promise.reject(new Error('refused')) : { data },
  );

test.each([
  [14, false, 'prix de référence', [12, 13, 14]],
  [0, true, 'strike du call le plus proche de delta 0,50', [11, 12, 13]],
  [0, false, 'activité', [10, 11, 12]],
])('reference %d, deltas %s: the sample follows %s', async (reference, hasDelta, basis, strikes) => {
  const data = [10, 11, 12, 13, 14].flatMap(strike => [
    row(strike, 'call', { volume: 0, delta: hasDelta ? 1.7 - strike / 10 : null }),
    row(strike, 'put', { volume: 100 - strike, open_interest: 5 }),
  ]);
  const chain = await loadEodhdStockOptions(
    { symbol: 'AAPL', reference, strikes: 3 },
    { now, json: provider(data) },
  );
  // Call deltas run from 0.7 at 10 to 0.3 at 14, with 0.5 at 12; put volume falls from 90 to 86.
  // Calls trade nothing, hence the infinite ratio, and lack open interest, hence no pair.
  expect(chain).toMatchObject({ basis, expiry: '2026-03-13', volume: { pairs: 3, ratio: Infinity } });
  expect(chain.oi).toEqual({ pairs: 0 });
  expect(chain.rows.map(({ strike }) => strike)).toEqual(strikes);
});

test('a chain without end is read for eleven pages and said to be partial', async () => {
  const json = provider(new Array(1000).fill(row(10, 'call')));
  const chain = await loadEodhdStockOptions(
    { symbol: 'AAPL', expiry: '2026-03-13', reference: 9 },
    { now, json },
  );
  // Offsets 0 to 10,000 make eleven calls, and the identical rows merge into one contract.
  expect([chain.partial, chain.contracts, json.mock.calls.length]).toEqual([true, 1, 11]);
});
