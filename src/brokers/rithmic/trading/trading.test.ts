/*
 * Runs orders, closes, loss limits and alarms of a Rithmic account against a simulated relay, and
 * compares what the trader is told with what the relay then holds. Each test opens its own desk.
 * Most of them set a fault on a relay path, act, let time pass with `wait`, and then check
 * outcomes, `rithmic.sent` and the quantity left. A fault has to be in place before the request
 * that it is to hit leaves. `rithmic.place` and `rithmic.lose` change the account without a
 * request of this page, so only a read can bring their effect here.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { AnswerFault } from '../../../../desk/faults';
import type { LiveMarketState } from '../../../feeds/types';
import { startCheckTime } from '../../../trading/check-time';
import type { RiskConfig } from '../../../trading/risk/types';
import { ibkrChartPosition } from '../../venue/chart/position';
import type { RelayScope } from '../../venue/types';
import { createRithmicBroker } from './broker';
import { prepareRithmicOrder, rithmicRequest, transmitRithmicOrder } from './entries';
import { followLostLimits } from './guards';
import { manageRithmicAccount, rithmicLineOperations } from './management';
import { rithmicRiskMetrics } from './metrics';
import { id, key, openRithmic, settled, wait } from './rithmic.fixture';

/**
 * Tests pair this with `rithmic.lose(id, 150)`: a loss of 150 is past the 100, so a liquidation is
 * due.
 */
const dailyLimit: Partial<RiskConfig> = { daily: { value: 100, unit: 'usd' }, dailyAction: 'liquidate' };

const market = (symbol: string, side: 'BUY' | 'SELL') =>
  ({ symbol, side, type: 'MARKET', quantity: 1 }) as const;

/**
 * With `confirms` false a warning isn't accepted, so an order that needs a confirmation opens
 * nothing unless a test passes true.
 */
const open = (config: Partial<RiskConfig> = {}, confirms = false) => openRithmic(config, { confirms });

// A stubbed `fetch` or a replaced clock is global to the worker and would otherwise carry over
// into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// The status alone doesn't settle the outcome: a bare 409 is a refusal, but a 409 with an
// uncertain answer is unknown. With `done` the relay carries the order out although its answer is
// lost or bad.
test.each<[AnswerFault, string]>([
  [{}, 'accepted'],
  [{ status: 409 }, 'refused'],
  [{ status: 502, errorMessage: 'Ordre refusé par Rithmic.' }, 'refused'],
  [{ status: 408, done: true }, 'unknown'],
  [{ status: 500, done: true }, 'unknown'],
  [{ answer: 'cut', done: true }, 'unknown'],
  [{ answer: 'no-id' }, 'unknown'],
  [{ answer: 'uncertain', status: 409, done: true }, 'unknown'],
])('an order answered with %o is %s', async (fault, outcome) => {
  const { order, faults, rithmic } = await open();
  faults.set({ answers: [{ path: '/rithmic-order', ...fault }] });
  const result = await order();
  expect([result.outcome, result.disarm === true]).toEqual([outcome, outcome === 'unknown']);
  // One request leaves in each case. An unknown outcome must not lead to a second try, because the
  // first order has traded here and another would make 2.
  expect([rithmic.sent.length, rithmic.quantity(id)]).toEqual([1, outcome === 'refused' ? 0 : 1]);
});

// The columns are the action, the trader's answer, the start of the text and the contracts held.
// Under "block" a yes changes nothing; under "warn" the answer decides between 0 and 1.
test.each([
  ['block', true, /^Achat bloqué · filtre de biais/, 0],
  ['warn', false, /^filtre de biais du compte/, 0],
  ['warn', true, /^Demande Rithmic reçue/, 1],
] as const)('a buy against the bias under "%s", confirmed: %s', async (action, confirms, text, held) => {
  const { order, rithmic } = await open({ biasHorizon: '5m', biasProtectionAction: action }, confirms);
  expect((await order()).text).toMatch(text);
  expect(rithmic.quantity(id)).toBe(held);
});

test('the bias filter refuses a reversal against the bias, and lets the position be closed', async () => {
  const { order, manage, rithmic } = await open({ biasHorizon: '5m' });
  await order({ side: 'SELL' });
  // Reversing a short of 1 means buying 2, which would end long against the bias, so it stops at
  // the question.
  expect((await manage('reverse')).text).toMatch(/^Le biais exige une confirmation/);
  // This buy of 1 only brings -1 to 0. It reduces the position, so the bias has no say in it.
  expect((await order()).outcome).toBe('accepted');
  expect(rithmic.quantity(id)).toBe(0);
});

test('a read that began before an order cannot let a second one past the cap', async () => {
  const { order, core, faults, rithmic } = await open({ contracts: 1 });
  faults.set({ answers: [{ path: '/rithmic-order', delay: 50, times: 1 }] });
  const request = { symbol: rithmic.mnq, side: 'BUY', type: 'MARKET', quantity: 1 } as const;
  const first = transmitRithmicOrder(core, key, request, () => true);
  // The first order must have left under its own fault before the next line sets another one.
  while (!rithmic.sent.length) await wait(0);
  // With `done` the relay takes its reading at once and holds back only the answer, which
  // therefore comes late and without the new position.
  faults.set({ answers: [{ path: '/rithmic-snapshot', delay: 500, done: true, times: 1 }] });
  void core.state.refresh(key);
  await wait(50);
  await first;
  expect((await order()).text).toContain('Maximum de 1 contrat(s)');
  await wait(600);
  // The late read has come in by now. `refresh` finds another promise than its own in `reads`, or
  // none, and drops the result; storing it would wipe the position from the state.
  expect([rithmic.quantity(id), core.state.read(key)?.positions.length]).toEqual([1, 1]);
});

test('tiers leave as one order, hold back further ones, and go with a reversal', async () => {
  const { order, manage, rithmic, price } = await open();
  const entry = { side: 'BUY', type: 'MKT', quantity: 3, price: null, limit: null } as const;
  const lots = [
    { quantity: 2, targetTicks: 40, stopTicks: 20 },
    { quantity: 1, targetTicks: 80, stopTicks: 20 },
  ];
  await order(rithmicRequest(rithmic.mnq, entry, lots));
  // Exits are compared by their distance from the price. At a tick of 0.25, 40 ticks are 10
  // points, 80 are 20, and a stop of 20 ticks lies 5 below.
  const exits = rithmic.openOrders(id).map(({ size, limit, stop }) => [size, (limit ?? stop)! - price]);
  expect(exits).toEqual([
    [2, 10],
    [2, -5],
    [1, 20],
    [1, -5],
  ]);
  expect((await order()).text).toBe('Une protection Rithmic est ouverte sur l’échéance.');
  // Turning a long of 3 sells 6 and leaves -3. The exits of the long are sell orders as well, and
  // would add to the short if they stayed.
  await manage('reverse');
  expect([rithmic.quantity(id), rithmic.openOrders(id)]).toEqual([-3, []]);
});

test('a position gets one protection, which moves and closes it when dragged across the price', async () => {
  const { order, core, rithmic, price } = await open();
  await order({ side: 'SELL', quantity: 2 });
  const { protect, move, closeFromDrag } = rithmicLineOperations(core);
  const scope = { key, contract: { symbol: rithmic.mnq, conId: rithmic.mnq } } as RelayScope;
  const position = { scope, quantity: -2, average: price, entryPrice: price, reference: price };
  const [yes, quote] = [() => true, () => price];
  await protect(position, { stop: price + 10 }, yes, quote);
  // A target on the other side of the price is refused too: the stop already counts as the
  // position's one protection.
  expect((await protect(position, { target: price - 10 }, yes, quote)).outcome).toBe('refused');
  // The stop is taken from the state's last read, so `protect` must have led to a read that shows
  // it.
  const [stop] = core.state.read(key)!.orders;
  await move(scope, stop, price + 5, yes, quote);
  expect(rithmic.openOrders(id)).toMatchObject([{ side: 'buy', size: 2, stop: price + 5 }]);
  // The last callback has the final word. A no sends nothing and leaves the stop in place, so the
  // same drag can be repeated with a yes.
  expect((await closeFromDrag(scope, position, stop, yes, () => false)).outcome).toBe('unsent');
  await closeFromDrag(scope, position, stop, yes, yes);
  expect([rithmic.quantity(id), rithmic.openOrders(id)]).toEqual([0, []]);
});

test('a flat that is lost is sent again, but not before it had its time', async () => {
  const { order, faults, rithmic } = await open(dailyLimit);
  await order();
  // Without `done` the relay doesn't carry this close out, and `times: 1` lets the repeated one
  // through.
  faults.set({ answers: [{ path: '/rithmic-flat', status: 500, times: 1 }] });
  rithmic.lose(id, 150);
  const flats = () => rithmic.sent.filter(({ path }) => path === '/rithmic-flat').length;
  await wait(3000);
  expect(flats()).toBe(1);
  await wait(9000);
  // 12 seconds after the loss there is still one close. Sending another too early could trade
  // twice if the first were merely slow.
  expect([flats(), rithmic.quantity(id)]).toEqual([1, 1]);
  await wait(8000);
  expect([flats(), rithmic.quantity(id)]).toEqual([2, 0]);
});

test('a limit that only liquidates is done with when the loss was already closed', async () => {
  const { core, rithmic } = await open(dailyLimit);
  rithmic.place(id);
  rithmic.lose(id, 150);
  // The position is closed at the relay before a limit can act on it: the loss of 150 stands, but
  // there is nothing left to liquidate.
  rithmic.place(id, { side: 'sell' });
  await wait(4000);
  expect(core.profiles.live(key, rithmicRiskMetrics(core.state, key))).toMatchObject({
    ready: true,
    reason: '',
  });
  expect(rithmic.sent).toEqual([]);
});

test('the refusal of an accepted order is told after its answer, also while the storage is slow', async () => {
  const { rithmic, faults, core, report, session } = await open();
  faults.set({ answers: [{ path: '/rithmic-order', answer: 'rejected', times: 1 }] });
  // A `get` that never settles is the extreme of a slow storage: whatever awaited it before
  // telling the refusal would never tell it.
  Object.assign(session, { get: () => new Promise(() => {}) });
  const told: string[] = [];
  report.mockImplementation(({ outcome }) => told.push(outcome));
  // Frequent reads give the refusal every chance to be noticed before the order's own answer. Both
  // go into `told`, so the list also proves their order.
  setInterval(() => core.state.reread(key), 100);
  const sent = transmitRithmicOrder(core, key, market(rithmic.mnq, 'BUY'), () => true);
  void sent.then(({ outcome }) => told.push(outcome));
  await wait(3000);
  expect(told).toEqual(['accepted', 'refused']);
});

test('a close without an answer that takes the stop later is told too', async () => {
  const { order, manage, faults, rithmic, alarm } = await open();
  // The stop is needed here: `watchingCloses` records a close only when the contract has stopped
  // contracts at that moment.
  await order({ stopTicks: 40 });
  faults.set({ answers: [{ path: '/rithmic-flat', status: 500, times: 1 }] });
  await manage('flat');
  await wait(5000);
  expect(alarm).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('la position est encore ouverte'));
  // Takes the stop away at the relay, as a close still at work there would. The record made when
  // the close began is what turns this into a second alarm.
  rithmic.book.cancel(id, rithmic.openOrders(id)[0].id);
  await wait(4000);
  expect(alarm).toHaveBeenCalledTimes(2);
  expect(alarm).toHaveBeenLastCalledWith(expect.stringContaining('Position sans stop'));
});

test('one read that is never answered does not hold a loss limit back', async () => {
  const { order, faults, rithmic } = await open(dailyLimit);
  await order();
  await wait(100);
  // `refresh` hands a read under way to whoever asks, so a silent one would block all later ones
  // if `ask` didn't abort it after `rithmicLate.read`.
  faults.set({ answers: [{ path: '/rithmic-snapshot', answer: 'silence', times: 1 }] });
  rithmic.lose(id, 150);
  await wait(7000);
  expect(rithmic.quantity(id)).toBe(0);
});

test('a read that began before the order of another window cannot let one past the cap', async () => {
  const { order, core, faults, rithmic } = await open({ contracts: 1 });
  faults.set({ answers: [{ path: '/rithmic-snapshot', delay: 500, done: true, times: 1 }] });
  void core.state.refresh(key);
  await wait(50);
  // The read under way was taken before this position. A check that joined it would see 0 held and
  // let a second contract past the cap of 1; `reread` drops it from `reads` first.
  rithmic.place(id);
  expect([(await order()).outcome, rithmic.quantity(id)]).toEqual(['refused', 1]);
});

/** An account's share of a group's Market buy that has passed its checks. */
async function checkedBuy({ core, rithmic }: Awaited<ReturnType<typeof open>>, time = startCheckTime()) {
  const line = { key, label: id, available: true, quantity: 1 };
  const leg = await settled(prepareRithmicOrder(core, line, market(rithmic.mnq, 'BUY'), () => true, time));
  // Preparing gives either a result with an outcome or a leg that can be sent. Throwing puts the
  // reason for a refusal into the test's failure.
  if ('outcome' in leg) throw new Error(leg.text);
  return leg;
}

test('a group’s order leaves on the read of its checks at a slow relay, unless another window has sent one since', async () => {
  const desk = await open({ contracts: 2 });
  const { faults, openWindow, rithmic } = desk;
  const other = await openWindow();
  const leg = await checkedBuy(desk);
  faults.set({ answers: [{ path: '/rithmic-snapshot', delay: 2000 }] });
  const sending = leg.send();
  // 400 ms is well short of the 2000 that a new read takes, so a position at this point proves
  // that the order didn't wait for one.
  await wait(400);
  expect(rithmic.quantity(id)).toBe(1);
  faults.clear();
  await settled(sending);

  const late = await checkedBuy(desk);
  // The first leg and this order fill the cap of 2. The late leg was checked at 1 held and would
  // make 3.
  await other.order();
  expect((await settled(late.send())).text).toContain('Maximum de 2 contrat(s)');
  expect(rithmic.quantity(id)).toBe(2);
});

// In the first row a buy elsewhere brings -1 to 0, so the leg's buy would no longer reduce but
// open against the bias. In the second it brings 0 to 1, which is already the cap.
test.each([
  ['closes the position that it was to reduce', { biasHorizon: '5m' }, -1, 1, 0, 500],
  ['reaches the cap', { contracts: 1 }, 0, 1, 1, 0],
] as const)(
  'a group’s order is refused when an order from elsewhere %s after its checks',
  async (_, config, before, elsewhere, after, delay) => {
    const desk = await open(config);
    const { faults, order, rithmic } = desk;
    if (before) await order({ side: 'SELL' });
    await wait(3000);
    const leg = await checkedBuy(desk);
    // No window has sent this one, so the leg can learn of it only from a read made after its
    // checks.
    rithmic.place(id, { size: elsewhere });
    faults.set({ answers: [{ path: '/rithmic-snapshot', delay }] });
    expect([(await settled(leg.send())).outcome, rithmic.quantity(id)]).toEqual(['refused', after]);
  },
);

test('a close calls back a group’s order that has passed its checks', async () => {
  const desk = await open();
  const { manage, order, rithmic } = desk;
  await order();
  const leg = await checkedBuy(desk);
  // Were the leg still to leave after this close, it would open a new position of 1 on an account
  // that the trader has just closed.
  await manage('flat');
  expect([(await settled(leg.send())).outcome, rithmic.quantity(id)]).toEqual(['unsent', 0]);
});

test('a group’s order is refused while one of another window may still fill', async () => {
  const desk = await open({ contracts: 1 });
  const { faults, openWindow, rithmic } = desk;
  const other = await openWindow();
  // The check time is made here because the test has to call `aside` on the very one that the leg
  // was prepared with.
  const time = startCheckTime();
  const leg = await checkedBuy(desk, time);
  // The delay of 20 seconds outlasts the 6 that follow: the other order is still open when the leg
  // is sent, and both together would break the cap of 1.
  faults.set({ answers: [{ path: '/rithmic-order', delay: 20_000, times: 1 }] });
  const ordering = other.order();
  // The trader answers a question about another account.
  await settled(time.aside(() => wait(6000)));
  expect((await settled(leg.send())).text).toMatch(/^Une demande Rithmic attend encore sa réponse/);
  await ordering;
  expect(rithmic.quantity(id)).toBe(1);
});

test('a cancel that is never answered does not hold a loss limit back', async () => {
  const { order, core, faults, rithmic } = await open(dailyLimit);
  await order();
  faults.set({ answers: [{ path: '/rithmic-cancel-contract', answer: 'silence', times: 1 }] });
  // Not awaited, so that the loss comes while the cancel is still without an answer.
  const cancel = manageRithmicAccount(core, key, rithmic.mnq, 'cancel', () => true);
  rithmic.lose(id, 150);
  await wait(7000);
  expect(rithmic.quantity(id)).toBe(0);
  expect((await cancel).outcome).toBe('unknown');
});

test('a flat that is never answered is sent again once it has had its time', async () => {
  const { order, faults, rithmic } = await open(dailyLimit);
  await order();
  faults.set({ answers: [{ path: '/rithmic-flat', answer: 'silence', times: 1 }] });
  rithmic.lose(id, 150);
  await wait(12_000);
  // All requests are counted: the entry and the first close make 2, and the repeated close makes 3
  // four seconds later.
  expect([rithmic.sent.length, rithmic.quantity(id)]).toEqual([2, 1]);
  await wait(4000);
  expect([rithmic.sent.length, rithmic.quantity(id)]).toEqual([3, 0]);
});

test('a relay that is still at an unanswered close doesn’t close twice', async () => {
  const { order, faults, rithmic } = await open(dailyLimit);
  await order();
  const lost = { path: '/rithmic-flat', answer: 'silence', done: true, times: 1 } as const;
  // The relay accepts the first close but works on it for 18 seconds, so the page repeats it while
  // the first can still trade.
  faults.set({ answers: [lost], relayOrders: { slowFlat: 18_000 } });
  rithmic.lose(id, 150);
  const held = new Set<number>();
  for (let second = 0; second < 50; second++) {
    await wait(1000);
    held.add(rithmic.quantity(id));
  }
  expect(rithmic.sent.filter(({ path }) => path === '/rithmic-flat').length).toBeGreaterThan(1);
  // A set keeps each value once, in the order of its first sighting. A second close that traded
  // would add -1 to the samples taken each second.
  expect([...held]).toEqual([1, 0]);
});

test('a close that came to nothing minutes ago doesn’t cost the next one its effect', async () => {
  const { order, manage, faults, rithmic } = await open();
  await order();
  const lost = { path: '/rithmic-flat', answer: 'silence', done: true, times: 1 } as const;
  // An hour is far more than the 90 seconds waited below, so the first close has no effect within
  // the test and the 0 at the end is the second one's work.
  faults.set({ answers: [lost], relayOrders: { slowFlat: 3_600_000 } });
  expect((await manage('flat')).outcome).toBe('unknown');
  faults.clear();
  await wait(90_000);
  await manage('flat');
  expect(rithmic.quantity(id)).toBe(0);
});

test('a loss limit passes an unanswered entry, warns of it, and closes its late fill', async () => {
  const { order, core, faults, rithmic, alarm } = await open(dailyLimit);
  await order();
  faults.set({ answers: [{ path: '/rithmic-order', delay: 12_000, times: 1 }] });
  const late = transmitRithmicOrder(core, key, market(rithmic.mnq, 'BUY'), () => true);
  await wait(100);
  rithmic.lose(id, 150);
  await wait(7000);
  // The entry is held for 12 seconds and has not been filled yet: the 0 is the first contract,
  // closed without waiting for that answer.
  expect([(await late).outcome, rithmic.quantity(id)]).toEqual(['unknown', 0]);
  expect(alarm).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('Sans réponse'));
  expect((await order()).text).toContain('attend encore sa réponse');
  await wait(12_000);
  const flats = rithmic.sent.filter(({ path }) => path === '/rithmic-flat');
  // The late fill opens 1 again, which the second close takes away. With the entry's fate known,
  // its warning goes too.
  expect([flats.length, rithmic.quantity(id), core.dangers.warnings()]).toEqual([2, 0, []]);
});

// Without `done` no read ever shows the order, so it rings and its line stays. With it, a read
// finds the order and nothing rings. An answer after 8 seconds comes too late for the alarm but
// clears the line.
test.each<[AnswerFault, number, number]>([
  [{ answer: 'silence' }, 1, 1],
  [{ answer: 'silence', done: true }, 0, 0],
  [{ delay: 8000 }, 1, 0],
])('an order answered with %o rings %i times, and has %i lines in the end', async (fault, rings, lines) => {
  const { core, faults, rithmic, alarm } = await open();
  faults.set({ answers: [{ path: '/rithmic-order', ...fault, times: 1 }] });
  void transmitRithmicOrder(core, key, market(rithmic.mnq, 'BUY'), () => true);
  await wait(5000);
  expect(alarm.mock.calls).toEqual(Array(rings).fill([expect.stringContaining('Achat 1 · Sans réponse')]));
  await wait(7000);
  expect(core.dangers.warnings().length).toBe(lines);
});

test('a position whose relay is gone is shown as an old one, with the reason and without a result', async () => {
  const { order, core, faults, alarm, rithmic, price } = await open();
  const follow = followLostLimits(core, core.dangers);
  setInterval(() => follow([key]), 1000);
  await order();
  await wait(3000);
  const contract = { name: rithmic.mnq, tickSize: 0.25, tickValue: 0.5 };
  const broker = createRithmicBroker(core, { accounts: () => [] }, () => {});
  const shown = () => ibkrChartPosition(broker.context(key, { contract } as LiveMarketState), price + 5);
  const lines = () => core.dangers.warnings().map(({ text }) => text);
  // A price 5 points up is 20 ticks of 0.25, at 0.5 each: 10.
  expect([shown(), lines()]).toMatchObject([{ quantity: 1, isOld: false, openNet: 10 }, []]);
  // From here on reads fail. `failed` keeps the positions of the read before, which is why the
  // quantity is still shown, but marked as old.
  faults.set({ relays: { down: true } });
  await wait(5000);
  expect(shown()).toMatchObject({ quantity: 1, isOld: true, openNet: undefined });
  expect(lines()).toEqual([
    expect.stringMatching(/Long 1 à la dernière lecture. Relais Rithmic inaccessible/),
  ]);
  faults.clear();
  await wait(5000);
  // A relay that comes back clears its line, and its absence has rung no alarm at any time.
  expect([lines(), alarm.mock.calls]).toEqual([[], []]);
});

test('a slow order keeps its answer, and no close passes one that it could turn round', async () => {
  const { order, manage, core, faults, rithmic } = await open();
  // Without `times` the delay holds for the buy and for the sale after it.
  faults.set({ answers: [{ path: '/rithmic-order', delay: 20_000 }] });
  expect((await order()).outcome).toBe('accepted');
  const sale = transmitRithmicOrder(core, key, market(rithmic.mnq, 'SELL'), () => true);
  await wait(100);
  // If this close sold 1 beside the unanswered sale of 1, the long of 1 would end at -1. The 0
  // below shows that only one of the two took effect.
  await manage('flat');
  await wait(20_000);
  expect([(await sale).outcome, rithmic.quantity(id)]).toEqual(['accepted', 0]);
});

test.each([
  ['MARKET', {}],
  ['LIMIT', { price: 40_000 }],
] as const)(
  'a close passes a lost answer once a read shows the %s order against the position',
  async (type, more) => {
    const { order, manage, core, faults, rithmic, alarm } = await open();
    await order({ quantity: 2 });
    faults.set({ answers: [{ path: '/rithmic-order', answer: 'silence', done: true, times: 1 }] });
    const sale = { ...market(rithmic.mnq, 'SELL'), type, ...more };
    const lost = transmitRithmicOrder(core, key, sale, () => true);
    await wait(100);
    const clicked = Date.now();
    await manage('flat');
    // The market sale leaves 1 of 2 for the close to sell. The limit sale is still open at 40,000
    // and has to be gone as well, or it could open a short later.
    expect([(await lost).outcome, rithmic.quantity(id), rithmic.openOrders(id)]).toEqual(['unknown', 0, []]);
    // The close goes on as soon as a read shows the sale, instead of waiting until the lost answer
    // is given up.
    expect(Date.now() - clicked).toBeLessThan(3500);
    expect(alarm).not.toHaveBeenCalled();
  },
);

test.each(['reverse', 'order'])('a close passes an unanswered %s, which then opens nothing', async action => {
  const { order, manage, core, faults, rithmic, alarm, price } = await open();
  await order();
  faults.set({ answers: [{ path: `/rithmic-${action}`, delay: 20_000, times: 1 }] });
  const scope = { key, contract: { symbol: rithmic.mnq, conId: rithmic.mnq } } as RelayScope;
  const position = { scope, quantity: 1, average: price, entryPrice: price, reference: price };
  const [yes, quote] = [() => true, () => price];
  const late =
    action === 'reverse'
      ? manageRithmicAccount(core, key, rithmic.mnq, action, yes)
      : rithmicLineOperations(core).protect(position, { stop: price - 20 }, yes, quote);
  await wait(100);
  expect([(await manage('flat')).outcome, (await late).outcome]).toEqual(['accepted', 'unknown']);
  // The passed request has already ended as unknown for its caller, but is still tracked, since
  // the relay may yet act on it.
  expect(core.overdue.has(key)).toBe(true);
  await wait(20_000);
  expect([rithmic.quantity(id), rithmic.openOrders(id), core.dangers.warnings()]).toEqual([0, [], []]);
  expect(alarm).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('Sans réponse'));
  // Once the passed request is settled, it no longer holds back new orders.
  expect((await order()).outcome).toBe('accepted');
});

test('the line of a passed order outlasts a request that ends without a word on it', async () => {
  const { manage, core, faults, rithmic } = await open();
  // A 504 ends the request without saying whether the order was carried out, so its warning can't
  // be cleared by that answer.
  faults.set({ answers: [{ path: '/rithmic-order', delay: 8000, status: 504, times: 1 }] });
  void transmitRithmicOrder(core, key, market(rithmic.mnq, 'BUY'), () => true);
  await wait(100);
  await manage('flat');
  await wait(10_000);
  expect([core.overdue.has(key), core.dangers.warnings().length]).toEqual([false, 1]);
  await wait(30_000);
  expect(core.dangers.warnings()).toEqual([]);
});

test('reads without an answer leave a browser’s few connections to the closes, and a relay that is back is read soon', async () => {
  const { core, faults, rithmic } = await open();
  // The real function is taken before the stub replaces it; otherwise the stub would call itself.
  const { fetch } = globalThis;
  let waiting = 0;
  vi.stubGlobal('fetch', (...call: Parameters<typeof fetch>) => {
    waiting++;
    // `finally` counts down on an answer, an error and an abort alike, and hands the result on
    // unchanged.
    return fetch(...call).finally(() => void waiting--);
  });
  faults.set({ answers: [{ path: '/rithmic-snapshot', answer: 'silence' }] });
  const seen: number[] = [];
  for (let second = 0; second < 60; second++) {
    await wait(1000);
    seen.push(waiting);
  }
  // Two requests may overlap for a while, but in more than 40 of the 60 samples at most one is
  // waiting.
  expect(seen.filter(count => count > 1).length).toBeLessThan(20);

  rithmic.place(id);
  faults.clear();
  await wait(10_000);
  // `fresh` gives nothing after a failed read, so a position here proves that a new one succeeded
  // within 10 seconds of the relay's return.
  expect(core.state.fresh(key)?.positions).toMatchObject([{ quantity: 1 }]);
});
