/*
 * Plays a winning and a losing round trip at a simulated broker whose news comes late, shuffled or
 * not at all, and checks that the watched drawdown counts each result once.
 */
import { expect, test } from 'vitest';
import { first, openTrading, pass } from '../../../trading/zirivez/trading.fixture';
import { type EquityWatch, watchEquity } from './open-equity';

test.each([
  ['a sound service', {}],
  ['late lists', { listLag: 1500 }],
  ['slow events in any order', { eventSpread: 500, shuffleEvents: true }],
  ['no events', { loseEvents: true }],
])('what a trade made or lost counts once in the drawdown, with %s', async (_, broker) => {
  const t = await openTrading();
  t.faults.set({ broker });
  let watch: EquityWatch | undefined;
  async function look(seconds: number) {
    for (let looks = 0; looks < seconds * 20; looks++) {
      await pass(50);
      watch = watchEquity(watch, t.view(), Date.now());
    }
  }
  const trade = async (size: number, side: 'buy' | 'sell') => {
    t.broker.place(first, { size, side });
    await look(14);
  };
  await look(4);
  // Each execution costs 0.62 USD a contract.
  for (const [points, drawdown] of [
    [50, 1.86],
    [-50, 305.58],
  ]) {
    // The second drawdown starts from the peak at +50 points: 300 lost on three contracts and
    // three times 1.86 in costs, for the first sales, the new purchase and the last sales, make
    // 305.58.
    await trade(3, 'buy');
    t.broker.moveBy(points, true);
    await look(4);
    await trade(1, 'sell');
    await trade(2, 'sell');
    expect(watch?.drawdown).toBeCloseTo(drawdown);
  }
  t.end();
});
