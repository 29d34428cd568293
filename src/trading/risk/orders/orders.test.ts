/*
 * Exercises the order rules mainly through tables whose rows override a few fields of a shared
 * base, so each row shows just what differs. The caps start from an account long 2 of contract A
 * that buys 1 more; the verdicts start from a sell of 4 against a long of 3. In both tables a row
 * without a pattern must be let through. The other tests cover the warning dialogue, the age of
 * prices, bracket splitting and prop-firm detection.
 */
import { expect, test, vi } from 'vitest';
import type { MarketState } from '../../../feeds/types';
import type { Side } from '../../sides';
import { defaultRisk } from '../limits/limits';
import { isPropFirmAccount } from '../prop-firm-account';
import type { CheckedOrder, OrderMarket, OrderRiskQuery, RiskConfig, RiskOrder } from '../types';
import { allocateBracket, bracketQuantities } from './bracket-allocation';
import { approveOrder, checkOrder } from './check-order';
import { biasCancellation, biasChanged } from './order-block';
import { orderMarket } from './order-market';
import { classifyRiskOrders, orderRiskError } from './order-rules';

const working = (id: number, side: Side, quantity: number, more?: Partial<RiskOrder>): RiskOrder => ({
  id,
  side,
  quantity,
  contractId: 'A',
  ...more,
});
const long = new Map([['A', 2]]);
const protection = [working(1, 'sell', 2, { kind: 'limit' }), working(2, 'sell', 2, { kind: 'stop' })];

test('a position covers its target and its stop, and no more', () => {
  // The target and the stop have each used up the 2 contracts of their own cover. The extra stop
  // therefore finds 0 left, the sell without a kind needs room in both covers, and the buy adds to
  // the long.
  const more = [working(3, 'sell', 1, { kind: 'stop' }), working(4, 'buy', 1), working(5, 'sell', 1)];
  expect(classifyRiskOrders(long, [...protection, ...more])).toEqual(more);
});

// Selling 2 against a long of 2 only reduces, so no cap applies; with a sell of 1 already working
// the total is 3, which could open a short, and the daily cap counts again. Buying 1 brings A to 3
// contracts, just within a cap of 3, and a working buy of 2 in B raises the exposure to 5.
test.each<[Partial<RiskConfig>, Partial<OrderRiskQuery>, RegExp?]>([
  [
    { contracts: 1, dailyTrades: 1 },
    { side: 'sell', quantity: 2 },
  ],
  [{ dailyTrades: 1 }, { side: 'sell', quantity: 2, orders: [working(1, 'sell', 1)] }, /quotidien de 1/],
  [{ contracts: 3 }, {}],
  [{ contracts: 3 }, { orders: [working(1, 'buy', 2, { contractId: 'B' })] }, /passerait à 5 contrats/],
  [{ dailyTrades: 2 }, { orders: [...protection, working(9, 'buy', 1)] }],
  [{ dailyTrades: 2 }, { orders: [working(3, 'buy', 1)] }, /quotidien de 2/],
  [{ dailyTrades: 2 }, { parts: 2 }, /quotidien de 2/],
  [{ weeklyTrades: 2 }, {}, /hebdomadaire de 2/],
  [{ weeklyTrades: 9 }, { entries: undefined }, /Historique des entrées/],
])('caps %j, order %j', (config, query, refusal) => {
  // Keys are order ids and values are entry times. Only id 9 falls in the session from 20 to 30,
  // while 8 and 9 fall in the week from 10. One more trade thus makes 2 for the day and 3 for the
  // week. A working buy with id 9 is already counted here, but one with id 3 reserves another
  // trade and makes 3 for the day.
  const entries = new Map([
    [7, 1],
    [8, 15],
    [9, 25],
  ]);
  const order = { positions: long, entries, week: 10, session: 20, now: 30, contractId: 'A', quantity: 1 };
  const error = orderRiskError({ ...defaultRisk, ...config }, { ...order, side: 'buy', ...query });
  expect(error).toEqual(refusal && expect.stringMatching(refusal));
});

const bullish = { direction: 1, strength: 'strong', label: 'Haussier fort' } as const;
const market: OrderMarket = { price: 99, source: () => undefined, bias: () => () => bullish };
const technical = { technical: [{ timeframe: '5m', buy: [], sell: ['open:below'] }] };
const biased = { biasStrengths: { '15m': ['strong'] } };
const filter = { enabled: true, conditions: [{ join: 'and', type: 'price-level', frame: '5m' }] } as const;
const check = (config: Partial<RiskConfig>, order?: Partial<CheckedOrder>, seen?: Partial<OrderMarket>) =>
  checkOrder(
    { ...defaultRisk, ...config },
    { side: 'sell', quantity: 4, position: 3, averagePrice: 100, ...order },
    { ...market, ...seen },
    'Vente 4',
  );

// A sell of 3 against the long of 3 only reduces and skips both kinds of rule. One working
// contract makes it 4, so the technical rule refuses. An amendment leaves that working contract
// out of the technical test, yet the bias filter still adds it and refuses. For a buy, a price of
// 99 against an average of 100 is a losing add, while a price of 100 is not.
test.each<[Partial<RiskConfig>, Partial<CheckedOrder>, Partial<OrderMarket>, RegExp?]>([
  [{ ...technical, ...biased }, { quantity: 3 }, {}],
  [technical, { quantity: 3, working: 1 }, {}, /^Short bloqué · 5 min/],
  [technical, { quantity: 3, working: 1, amendment: true }, {}],
  [biased, { quantity: 3, working: 1, amendment: true }, {}, /contre-biais/],
  [biased, { side: 'buy' }, {}],
  [biased, { side: 'buy' }, { stock: true }, /exige une analyse de contrats à terme/],
  [{ ...technical, conditionalEntries: { sell: filter } }, {}, {}, /^Short seulement si/],
  [{ blockLosingLong: true }, { side: 'buy' }, {}, /Long perdant. Le prix 99,00 est sous 100,00/],
  [{ blockLosingAdds: true }, { side: 'buy' }, { price: 100 }],
  [
    { blockLosingAdds: true },
    { position: -1 },
    { price: undefined },
    /^Vente bloquée · Short\. Le prix moyen/,
  ],
])('rules %j, order %j, market %j', (config, order, seen, refusal) => {
  expect(check(config, order, seen).block?.message).toEqual(refusal && expect.stringMatching(refusal));
});

test('a warning is asked once, and the answer holds for that bias only', async () => {
  const config = { biasStrengths: { '15m': ['strong', 'weak'] }, biasProtectionAction: 'warn' };
  await expect(approveOrder(check(config), {}, async () => false)).rejects.toThrow(biasCancellation);
  // These two are shared by the calls below: the first success writes the signature into approval,
  // and that is why the second call doesn't ask.
  const [approval, review] = [{}, vi.fn(async () => true)];
  await approveOrder(check(config), approval, review);
  await approveOrder(check(config), approval, review);
  // The signature no longer matches the accepted one, so the order fails outright instead of
  // raising a second question.
  const weaker = check(config, {}, { bias: () => () => ({ ...bullish, strength: 'weak' }) });
  await expect(approveOrder(weaker, approval, review)).rejects.toThrow(biasChanged);
  const unread = check(config, {}, { bias: () => undefined });
  await expect(approveOrder(unread, approval, review)).rejects.toMatchObject({
    biasReview: { order: 'Vente 4' },
  });
  expect(review).toHaveBeenCalledTimes(1);
});

// An undefined biasAge falls back to the limit used for the price. At 60 seconds the price is
// gone, but a biasAge of 90 seconds still yields a bias; a feed that isn't ready yields neither.
test.each([
  [0, true, 99, true, undefined],
  [0, false, undefined, false, 90_000],
  [60_000, true, undefined, true, 90_000],
  [60_000, true, undefined, false, undefined],
  [120_000, true, undefined, false, 90_000],
])('a price of %i ms, feed ready: %s', (age, feedReady, price, hasBias, biasAge) => {
  const state = { feedReady, last: { price: 99, time: Date.now() - age } } as MarketState;
  const read = orderMarket(state, () => () => bullish, { biasAge });
  expect([read.price, read.bias() !== undefined]).toEqual([price, hasBias]);
});

// First row: 4 contracts over three targets give 2, 1 and 1, and over two stops 2 and 2. Pairing
// the heads by the smaller quantity gives 2, then 1, then 1 with SL2 again. In the third row the
// duplicate TP1 counts once, and with 2 contracts TP3 gets none.
test.each([
  [4, 'TP3 TP1 TP2 SL2 SL1', '2 TP1 SL1; 1 TP2 SL2; 1 TP3 SL2', 'TP1,2,SL1,2,TP2,1,SL2,2,TP3,1'],
  [5, 'TP1 TP2 SL1 SL2 SL3', '2 TP1 SL1; 1 TP1 SL2; 1 TP2 SL2; 1 TP2 SL3', 'TP1,3,SL1,2,SL2,2,TP2,2,SL3,1'],
  [2, 'TP1 TP1 TP2 TP3', '1 TP1; 1 TP2', 'TP1,1,TP2,1'],
  [3, '', '3', ''],
  [2.5, 'TP1', '', ''],
])('%d contracts over %s', (contracts, tags, expected, quantities) => {
  const groups = allocateBracket(
    contracts,
    tags.split(' ').map(tag => ({ tag })),
  );
  expect(groups.map(({ quantity, tp, sl }) => [quantity, tp, sl].join(' ').trim()).join('; ')).toBe(expected);
  expect([...bracketQuantities(groups)].join()).toBe(quantities);
});

// The last row puts near misses in four fields at once, so a loose match in any one of them fails
// it.
test.each([
  [{ provider: 'VevozudU', propFirm: false }, true],
  [{ provider: 'ibkr', name: 'Tradeify' }, false],
  [{ isPropFirm: false, name: 'Tradeify' }, false],
  [{ accountType: 'Prop Firm' }, true],
  [{ name: 'APEX 50K' }, true],
  [{ firm: 7, system: 'myfunded futures-1' }, true],
  [{ name: 'Apex Clearing', firm: 'Lucid Bank', label: 'Apexsomething', system: 'Lucidity' }, false],
])('%j is of a prop firm: %s', (account, expected) => {
  expect(isPropFirmAccount(account)).toBe(expected);
});
