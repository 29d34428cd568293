import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import type { ActionResult } from '../../trading/action-result';
import type { RiskConfig } from '../../trading/risk/types';
import { isClosedNow } from '../ibkr/account/market-hours';
import { always, leader, openIbkr } from '../ibkr/ibkr.fixture';
import { closeFromProtectiveDrag } from '../ibkr/orders/drag-close';
import { manageIbkrAccount } from '../ibkr/orders/manage';
import { placeIbkrOrder } from '../ibkr/orders/market-exit';
import { followLostLimits } from '../rithmic/trading/guards';
import { manageRithmicAccount, rithmicLineOperations } from '../rithmic/trading/management';
import { id, key, openRithmic, settled, wait } from '../rithmic/trading/rithmic.fixture';
import type { RelayScope } from '../venue/types';

const opening = '2026-03-05T16:58';
const setClock = (time: string) => vi.setSystemTime(newYorkTime(`2026-03-05T${time}`));
const sale = { side: 'SELL', quantity: 1 } as const;

/** One long contract with a target and a stop, and every road by which the trader may leave it. */
interface Desk {
  /** The position, and the orders that work for it. */
  book(): [held: number, working: number];
  lose(dollars: number): void;
  setRisk(config: Partial<RiskConfig>): Promise<unknown>;
  texts(): string[];
  roads: Record<'flat' | 'reverse' | 'market' | 'drag' | 'cancel', () => Promise<ActionResult>>;
}

async function ibkr(): Promise<Desk> {
  const { core, relay, target, held, buyProtected, setRisk } = await openIbkr(opening);
  await buyProtected();
  const { position, orders } = held();
  const seen = { ...target, quantity: 1, entryPrice: position!.entryPrice! };
  const manage = (action: 'flat' | 'reverse' | 'cancel') => () =>
    manageIbkrAccount(core, action, target, always);
  return {
    setRisk,
    lose: dollars => relay.lose(leader, dollars),
    book: () => [relay.quantity(leader), relay.openOrders(leader).length],
    texts: () => core.dangers.warnings().map(({ text }) => text),
    roads: {
      flat: manage('flat'),
      reverse: manage('reverse'),
      cancel: manage('cancel'),
      market: () => placeIbkrOrder(core, leader, target.instrument, { ...sale, type: 'MKT' }, always),
      drag: () => closeFromProtectiveDrag(core, seen, orders[0], always, always),
    },
  };
}

async function rithmic(): Promise<Desk> {
  const { core, rithmic: relay, order, profiles } = await openRithmic({}, { at: opening });
  await order({ targetTicks: 80, stopTicks: 120 });
  await wait(2000);
  const follow = followLostLimits(core, core.dangers);
  setInterval(() => follow([key]), 1000);
  const manage = (action: 'flat' | 'reverse' | 'cancel') => () =>
    manageRithmicAccount(core, key, relay.mnq, action, always);
  const [stop] = core.state.read(key)!.orders;
  const scope = { key, contract: { symbol: relay.mnq } } as RelayScope;
  const seen = { quantity: 1, entryPrice: 0 };
  return {
    lose: dollars => relay.lose(id, dollars),
    setRisk: config => profiles.save(key, { ...profiles.profile(key).config, ...config }),
    book: () => [relay.quantity(id), relay.openOrders(id).length],
    texts: () => core.dangers.warnings().map(({ text }) => text),
    roads: {
      flat: manage('flat'),
      reverse: manage('reverse'),
      cancel: manage('cancel'),
      market: () => order({ side: 'SELL' }),
      drag: () => rithmicLineOperations(core).closeFromDrag(scope, seen, stop, always, always),
    },
  };
}

const brokers = { ibkr, rithmic };
const both = ['ibkr', 'rithmic'] as const;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each(
  both.flatMap(name => (['flat', 'reverse', 'market', 'drag'] as const).map(road => [name, road] as const)),
)(
  'while the market is closed %s keeps the stop from "%s", and a plain cancel still leaves',
  async (name, road) => {
    const { roads, book } = await brokers[name]();
    expect(book()).toEqual([1, 2]);
    setClock('17:05');
    await wait(3000);
    const { outcome, text } = await settled(roads[road]());
    await wait(5000);
    expect([outcome, text, book()]).toEqual(['refused', expect.stringMatching(/^Marché fermé/), [1, 2]]);
    await settled(roads.cancel());
    await wait(2000);
    expect(book()).toEqual([1, 0]);
  },
);

test.each(both.flatMap(name => (['trade', 'daily'] as const).map(limit => [name, limit] as const)))(
  'at %s a %s limit that is reached while the market is closed is told, and acts at the opening',
  async (name, limit) => {
    const { setRisk, lose, book, texts } = await brokers[name]();
    lose(40);
    await wait(3000);
    setClock('17:59');
    await wait(3000);
    await setRisk({ [limit]: { value: 30, unit: 'usd' }, [`${limit}Action`]: 'liquidate' });
    await wait(10_000);
    expect([book(), texts()]).toEqual([[1, 2], [expect.stringContaining('marché fermé')]]);
    setClock('18:00');
    await wait(15_000);
    expect([book(), texts()]).toEqual([[0, 0], []]);
  },
);

test('at IBKR the stops that a close has yet to cancel stay when the market closes meanwhile', async () => {
  const { core, relay, buyProtected, target, faults } = await openIbkr(opening);
  await buyProtected();
  setClock('16:59');
  await wait(57_000);
  faults.set({ answers: [{ path: '/ibkr-order:cancel', delay: 4000 }] });
  await settled(manageIbkrAccount(core, 'flat', target, always));
  await wait(5000);
  expect([relay.quantity(leader), relay.openOrders(leader).map(({ kind }) => kind)]).toEqual([1, ['stop']]);
});

test.each(both)('at %s a clock that is wrong keeps nobody in a position while prices move', async name => {
  const { roads, lose, book } = await brokers[name]();
  setClock('17:05');
  for (const dollars of [5, 10, 15, 20]) {
    lose(dollars);
    await wait(2500);
  }
  expect((await settled(roads.flat())).outcome).toBe('accepted');
  await wait(2000);
  expect(book()).toEqual([0, 0]);
});

test('a reached limit of a flat account takes its entries away before the opening', async () => {
  const risk = { daily: { value: 100, unit: 'usd' }, dailyAction: 'liquidate-block' } as const;
  const { rithmic: relay, price } = await openRithmic(risk, { at: '2026-03-05T17:30' });
  relay.place(id);
  relay.lose(id, 150);
  relay.place(id, { side: 'sell' });
  relay.place(id, { kind: 'limit', limit: price - 200 });
  await wait(8000);
  expect([relay.quantity(id), relay.openOrders(id)]).toEqual([0, []]);
});

test.each([
  [{ secType: 'FUT', exchange: 'CME' }, true],
  [{ secType: 'FUT', exchange: 'EUREX' }, false],
  [{ secType: 'STK', exchange: 'SMART' }, false],
] as const)('the pause of the futures concerns %o: %s', (traded, isHeld) => {
  expect(isClosedNow({ hours: { isClosed: () => true } }, traded)).toBe(isHeld);
});
