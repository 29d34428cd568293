/*
 * Tests the statistics source against a simulated broker that runs in the same process and answers
 * through a stubbed `fetch`. Most tests open a fresh world, load the closed trades through
 * `snapshot` and then measure excursions or steer faults into the answers. The tape of prices is
 * shared, so expected extremes can be computed from it directly. Two tests need no world: they
 * hand rows to `zirivezClosedTrades` or views to `watchEquity`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SteeredTape } from '../../../../desk/broker/steered-tape';
import { connectInProcess } from '../../../../desk/in-process';
import { executionRow } from '../../../../desk/vevozudu/rows';
import { createWorld } from '../../../../desk/world';
import type { Contract } from '../../../feeds/types';
import { zirivezTradeNet } from '../../../trading/open-pnl';
import type { BrokerView } from '../../../trading/zirivez/types';
import { zirivezClosedTrades } from './closed-trades';
import { watchEquity } from './open-equity';
import { blockLength } from './price-blocks';
import { createZirivezStatSource } from './source';

const tape = new SteeredTape();
/**
 * The same moment as the 09:40 New York time at which `open` creates its world; the two must
 * change together.
 */
const now = Date.parse('2026-03-06T14:40Z');
const nq = { id: 'NQ', name: 'NQH6', tickSize: 0.25, tickValue: 5 } as Contract;

// Only `Date` is faked: the clock stands still until a test sets it, while promises and real
// timers go on.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function open() {
  const world = createWorld({ at: '2026-03-06T09:40', tape });
  vi.stubGlobal('fetch', connectInProcess(world).fetch);
  const view = { account: { id: 4101, name: 'A' }, token: world.tokens.issue('demo') } as BrokerView;
  let changed = () => {};
  const source = createZirivezStatSource(
    () => view,
    world.contracts.find,
    () => changed(),
  );
  // The first snapshot starts the load and `changed` reports its end; the second one collects the
  // result. A load must be due when this is called, otherwise `changed` isn't called and the
  // promise stays open.
  async function loaded(from = '', to = '') {
    await new Promise<void>(done => {
      changed = done;
      source.snapshot(from, to, '');
    });
    return source.snapshot(from, to, '');
  }
  return { world, source, loaded, searches: () => world.broker.reads.length };
}

test.each([
  ['the lot that the result names', 1, 20, { entry: { price: 101, time: 2 }, net: 18, points: 1 }],
  ['no lot, when none explains it', 1, 35, { entry: {}, net: 34, points: 1.75 }],
  ['two lots, oldest first', 2, 60, { entry: { price: 100.5, time: 1 }, net: 57, points: 3 }],
])('a sale closes %s', (_, size, profitAndLoss, closed) => {
  const row = (id: number, side: number, price: number, more = {}) => ({
    id,
    orderId: id,
    accountId: 1,
    contractId: 'NQ',
    side,
    price,
    size: 1,
    profitAndLoss: null,
    fees: 1,
    creationTimestamp: new Date(id).toISOString(),
    ...more,
  });
  // At 20 USD a point the lots at 100 and 101 explain 40 and 20 for one contract, so 35 fits
  // neither. Two contracts make 40 + 20 = 60, less three fees of 1.
  const sale = row(3, 1, 102, { size, profitAndLoss });
  // The sale comes first and twice, which checks both the sorting and the removal of repeats.
  const trades = zirivezClosedTrades([sale, row(2, 0, 101), row(1, 0, 100), sale], () => nq);
  expect(trades).toEqual([expect.objectContaining(closed)]);
});

test('with all entries found the nets add up to the account’s result, in any order', () => {
  const { world } = open();
  // Wednesdays and Thursdays end with closings whose entry is not among the executions.
  const isPlain = (time: number) => ![3, 4].includes(new Date(time).getUTCDay());
  const rows = world.broker
    .past('4101', 0)
    .filter(({ time }) => isPlain(time))
    .map(executionRow);
  const trades = zirivezClosedTrades(rows.toReversed(), world.contracts.find);
  expect(trades.length).toBeGreaterThan(100);
  expect(trades.filter(({ entry }) => !entry.time)).toEqual([]);
  // Openings count here with their costs alone. The sums can agree only if closings take over the
  // costs of every opening.
  const result = rows.reduce((sum, row) => sum + (row.voided ? 0 : zirivezTradeNet(row)), 0);
  expect(trades.reduce((sum, { net }) => sum + net, 0)).toBeCloseTo(result, 6);
});

test('a refused refresh keeps the trades; a half-typed year asks nothing', async () => {
  const { world, source, loaded, searches } = open();
  const first = await loaded();
  // The 30 days shown and the 14 days of lead before them exceed one chunk of 30 days, hence two
  // searches.
  expect([first.status, searches()]).toEqual(['Séances du 2026-02-04 au 2026-03-06', 2]);
  world.faults.set({ answers: [{ path: '/Trade/search', status: 429 }] });
  // Exactly the refresh delay, the earliest moment at which the job loads again.
  vi.setSystemTime(now + 30_000);
  expect(await loaded()).toMatchObject({
    status: expect.stringMatching(/^Historique VevozudU · .*429/),
    trades: first.trades,
  });

  const fetched = vi.fn();
  vi.stubGlobal('fetch', fetched);
  // The first two pairs reach back before the year 2000, the third ends before it starts. Each
  // makes a new job, so the trades of the earlier one are gone too.
  for (const [from, to] of [
    ['0026-02-01', ''],
    ['', '0202-03-01'],
    ['2026-03-02', '2026-03-01'],
  ])
    expect(source.snapshot(from, to, '').trades).toBeUndefined();
  expect(fetched).not.toHaveBeenCalled();
});

test('MAE and MFE are the tape’s extremes between the two seconds, 14 blocks a run', async () => {
  const { world, source, loaded } = open();
  await source.loadExcursions((await loaded()).trades!.toReversed());
  expect(source.excursionStatus()).toMatch(/Relance le calcul pour poursuivre\.$/);
  const measured = source.snapshot('', '', '').trades!.filter(({ mae }) => mae !== undefined);
  expect(measured.length).toBeGreaterThan(10);
  // Only bars that lie wholly inside the trade count: from the first full second after the entry
  // to the last one that ends by the exit.
  const second = (time: number) => Math.floor(time / 1000) * 1000;
  for (const { contractId, entry, exit, direction, mae, mfe } of measured) {
    const between = tape.trades(
      world.contracts.instrument(contractId)!,
      second(entry.time!) + 999,
      second(exit.time) - 1,
    );
    // The entry and exit prices count as extremes too. Adding 0 turns -0 into 0, which `toEqual`
    // tells apart.
    const moves = [entry, exit, ...between].map(({ price }) => (price! - entry.price!) * direction + 0);
    expect([mae, mfe]).toEqual([Math.min(...moves), Math.max(...moves)]);
  }
});

test('only the minutes of the measured trades are read, and a neighbour outside them gets its own', async () => {
  const { source, loaded } = open();
  const trades = (await loaded()).trades!;
  const fetched = vi.spyOn(globalThis, 'fetch');
  const block = (time = 0) => Math.floor(time / blockLength);
  // Finds two successive trades that don't overlap but lie in the same block.
  const place = trades.findIndex(
    ({ entry, exit }, index) =>
      (trades[index + 1]?.entry.time ?? 0) > exit.time &&
      block(entry.time) === block(trades[index + 1].exit.time),
  );
  // The later trade goes first. Its minutes are then stored under the block's key but don't cover
  // the earlier trade, which must cause another read.
  for (const trade of [trades[place + 1], trades[place]]) {
    await source.loadExcursions([trade]);
    const { startTime, endTime } = JSON.parse(fetched.mock.lastCall![1]!.body as string);
    // Reads are widened to whole minutes, so each margin lies between 0 and 60 seconds.
    const margins = [trade.entry.time! - Date.parse(startTime), Date.parse(endTime) - trade.exit.time];
    expect(margins.filter(margin => margin < 0 || margin > 60_000)).toEqual([]);
    expect(source.excursionStatus()).toBe('1 MAE/MFE calculé(s).');
  }
});

test('a rate limit ends the run at once, and the next one goes on', async () => {
  const { world, source, loaded } = open();
  const trades = (await loaded()).trades!.slice(-15);
  const fetched = vi.spyOn(globalThis, 'fetch');
  world.faults.set({ answers: [{ path: '/History/retrieveBars', status: 429 }] });
  await source.loadExcursions(trades);
  expect(source.excursionStatus()).toMatch(/^MAE\/MFE · .*429/);
  // Three reads run side by side, so a few requests may be out before the refusal ends the run.
  expect(fetched.mock.calls.length).toBeLessThan(6);
  world.faults.set({ answers: [] });
  // Trades without a result weren't remembered as measured, so the same call tries them again.
  await source.loadExcursions(trades);
  expect(source.excursionStatus()).toMatch(/^[1-9]\d* MAE\/MFE calculé\(s\)\.$/);
});

test('without seconds, minutes give estimates and the chart', async () => {
  const { world, source, loaded } = open();
  const trade = (await loaded('2026-03-03', '2026-03-03')).trades![0];
  world.faults.set({ market: { noSeconds: true } });
  await source.loadExcursions([trade]);
  expect(source.snapshot('2026-03-03', '2026-03-03', '').trades![0].minuteEstimate).toBe(true);
  expect(await source.loadTradeChart(trade, 4101, new AbortController().signal)).toMatchObject({
    step: 60_000,
  });
});

test('the drawdown follows the valued position, and rests while its price is old', () => {
  const position = { size: 2, type: 2, averagePrice: 100 };
  // The session must equal the start of the trading day that holds `now`, or the balance counts as
  // out of date.
  const stats = { session: Date.parse('2026-03-05T23:00Z'), observedAt: now, balance: 1000, daily: 30 };
  const view = (tradePrice: number, tradeTime = now) =>
    ({
      account: { id: 1 },
      contract: nq,
      position,
      accountPositions: [position],
      stats,
      tradePrice,
      tradeTime,
    }) as BrokerView;
  // Two contracts short from 100 at 20 USD a point are worth +40 at 99 and -40 at 101: equity
  // falls from 1040 to 960, a drawdown of 80.
  const watch = watchEquity(watchEquity(undefined, view(99), now), view(101), now);
  expect(watch.snapshot).toEqual({ open: 2, latent: -40, net: -10, drawdown: 80 });
  // A price 31 seconds old is past the limit of 30, so 150 leaves the drawdown alone. `latent` and
  // `net` are undefined, which `toEqual` treats as absent.
  expect(watchEquity(watch, view(150, now - 31_000), now).snapshot).toEqual({ open: 2, drawdown: 80 });
});
