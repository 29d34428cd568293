/*
 * Puts closes, reversals, protection changes, loss limits and group exits through a simulated
 * relay, then compares the position and orders the relay holds with what the window answered and
 * which alarms it rang. Each test opens its own window, brings an account into a state by orders
 * sent from the window or placed at the relay, and only then sets faults, so that the starting
 * position arises undisturbed. Promises left without an await are deliberate: they let something
 * else happen while the action is still under way.
 */
import { expect, test, vi } from 'vitest';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { refused } from '../../../trading/action-result';
import { withHolding } from '../../../trading/groups/grouped-entry';
import type { GroupContext } from '../../../trading/groups/types';
import { askingFilter } from '../../../trading/zirivez/trading.fixture';
import { relayGroupBroker } from '../../venue/group-broker';
import type { RelayDesk } from '../../venue/relay-desk';
import { ibkrBroker } from '../broker';
import { always, follower, leader, openIbkr } from '../ibkr.fixture';
import { askIbkr } from '../transport';
import type { IbkrCore } from '../types';
import { closingOrder, directly, orderBody } from './body';
import { closeFromProtectiveDrag } from './drag-close';
import { manageIbkrAccount } from './manage';
import { sendMarketExit } from './market-exit';
import { changePositionProtection, moveChartOrder, setPositionBrackets } from './protect';

/**
 * A limit of 30 dollars: the tests below cross it with a loss of 40, while a loss of 25 stays
 * under it.
 */
const daily = { daily: { value: 30, unit: 'usd' }, dailyAction: 'liquidate-block' } as const;

// The number is what remains of a long 1: nothing after a close, and a short 1 after a reversal,
// which has to sell two in all.
test.each([
  ['flat', 0],
  ['reverse', -1],
] as const)('%s waits for slow cancels, then sends', async (action, quantity) => {
  const { core, target, buyProtected, settled, relay, faults, wait, page } = await openIbkr();
  await buyProtected();
  faults.set({ relayOrders: { cancelDelay: 2000 } });
  expect((await settled(manageIbkrAccount(core, action, target, always))).outcome).toBe('accepted');
  // Waits well past the cancel delay, so that a late fill, a leftover order or a late alarm would
  // show in the comparison.
  await wait(6000);
  expect([relay.quantity(leader), relay.openOrders(leader), page.alarms]).toEqual([quantity, [], []]);
});

test('a cancellation says at once that it has begun', async () => {
  const { core, target, buyProtected, settled } = await openIbkr();
  await buyProtected();
  const progress = vi.fn();
  const cancelling = manageIbkrAccount(core, 'cancel', { ...target, progress }, always);
  // The progress call is awaited before the cancellation itself, so a message that came only with
  // the result would not be what this test describes.
  await vi.waitFor(() => expect(progress).toHaveBeenCalled());
  expect((await settled(cancelling)).outcome).toBe('accepted');
});

test('a reversal whose cancels take long rings no missing stop between them and its order', async () => {
  const { core, target, buyProtected, settled, relay, faults, wait, page } = await openIbkr();
  await buyProtected();
  // Slow cancels and slow account reads together stretch the time in which the position has lost
  // its stop but the reversing order has not arrived. That gap must ring nothing.
  faults.set({ relayOrders: { cancelDelay: 3300 }, answers: [{ path: '/ibkr-account', delay: 300 }] });
  expect((await settled(manageIbkrAccount(core, 'reverse', target, always))).outcome).toBe('accepted');
  await wait(6000);
  expect([relay.quantity(leader), page.alarms]).toEqual([-1, []]);
});

test('a close goes on when the chart leaves its account meanwhile', async () => {
  const { core, target, settled, relay, price, wait, faults, page } = await openIbkr();
  relay.place(follower, {});
  await wait(2000);
  const own = { ...target, account: follower };
  const seen = { ...own, quantity: 1, entryPrice: price };
  // The stop gives the close something to cancel. With a cancel delay of 1500, the close is still
  // busy when the account leaves the chart after 500.
  await settled(changePositionProtection(core, seen, { stop: price - 30 }, always, () => price));
  faults.set({ relayOrders: { cancelDelay: 1500 } });
  let isShown = true;
  // The guard is passed as a function, so its answer turns false in the middle of the close; the
  // close must still finish.
  const closing = manageIbkrAccount(core, 'flat', own, () => isShown);
  await wait(500);
  isShown = false;
  expect((await settled(closing)).outcome).toBe('accepted');
  await wait(4000);
  expect([relay.quantity(follower), page.alarms]).toEqual([0, []]);
});

test('three clicks at once take two from a long 2, though none has filled yet', async () => {
  const { core, target, settled, send, relay, faults, wait } = await openIbkr();
  await settled(send({ quantity: 2 }));
  await wait(2000);
  // No fill can lower the position before the clicks are judged, so each sees a long 2. The third
  // is refused only if the two exits under way are counted: 2 - 1 - 1 leaves nothing to sell.
  faults.set({ broker: { fillDelay: 3000 } });
  const sale = { side: 'SELL', type: 'MKT', quantity: 1 } as const;
  const leave = () => sendMarketExit(core, target, sale, always);
  const results = await settled(Promise.all([leave(), leave(), leave()]));
  expect(results.map(({ outcome }) => outcome)).toEqual(['accepted', 'accepted', 'unsent']);
  await wait(5000);
  expect(relay.quantity(leader)).toBe(0);
});

test('a second click on the close has the answer of the first, but not for another contract', async () => {
  const { core, target, settled, send, relay, faults, wait } = await openIbkr();
  await settled(send());
  await wait(2000);
  // Holds back the answer to one close, so the second click arrives while the first is still under
  // way.
  faults.set({ answers: [{ path: '/ibkr-order:close', delay: 1000, times: 1 }] });
  // The same account with a contract it does not hold: if closes were shared by account alone,
  // this one would wrongly get the first one's answer.
  const other = { ...target, instrument: { ...target.instrument, conId: 1 } };
  const closes = [target, target, other].map(managed => manageIbkrAccount(core, 'flat', managed, always));
  const [first, second, third] = await settled(Promise.all(closes));
  expect([first.outcome, second, third.outcome]).toEqual(['accepted', first, 'unsent']);
  expect(relay.quantity(leader)).toBe(0);
});

test('closes that were asked for during one that came to nothing are one more attempt', async () => {
  const { core, target, settled, buyProtected, relay, held } = await openIbkr();
  await buyProtected();
  const seen = { ...target, quantity: 1, entryPrice: held().position!.entryPrice! };
  const dragged = held().orders[0];
  // The drag is asked first and ends unsent, its last argument answering false. The two closes
  // asked for meanwhile must not inherit that result, nor make two attempts: they share one new
  // one, hence the equal answers.
  const closes = [
    closeFromProtectiveDrag(core, seen, dragged, always, () => false),
    ...[1, 2].map(() => manageIbkrAccount(core, 'flat', target, always)),
  ];
  const [drag, first, second] = await settled(Promise.all(closes));
  expect([drag.outcome, first.outcome, second]).toEqual(['unsent', 'accepted', first]);
  expect(relay.quantity(leader)).toBe(0);
});

test('a reversal that the limits refuse keeps its stop', async () => {
  const { core, target, buyProtected, settled, relay, setRisk, page, wait } = await openIbkr();
  await buyProtected();
  // The protected buy has used the one trade of the day, so the reversal would be a second.
  await setRisk({ dailyTrades: 1 });
  expect((await settled(manageIbkrAccount(core, 'reverse', target, always))).outcome).toBe('refused');
  await wait(6000);
  // Both exits are still there, so the limits have to be judged before any cancel leaves.
  expect([relay.openOrders(leader).length, page.alarms]).toEqual([2, []]);
});

// Three fates of the cancel that precedes the close: it succeeds, the protection fills first, or
// it takes longer than the close will wait.
test.each([
  [{}, 'Clôture IBKR au marché transmise'],
  [{ fillOnCancel: true }, 'a été exécutée pendant l’annulation'],
  [{ cancelDelay: 10_000 }, 'La clôture au marché n’a pas été envoyée'],
])('a protection dragged across the price, with %o', async (relayOrders, text) => {
  const { core, target, buyProtected, settled, faults, held, relay } = await openIbkr();
  await buyProtected();
  faults.set({ relayOrders });
  const seen = { ...target, quantity: 1, entryPrice: held().position!.entryPrice! };
  const result = await settled(closeFromProtectiveDrag(core, seen, held().orders[0], always, always));
  expect(result.text).toContain(text);
  // A market close sent after the protection had filled would sell a second time and leave -1.
  expect(relay.quantity(leader)).toBeGreaterThanOrEqual(0);
});

test('a position gets tiers, a moved stop and a held one is not called confirmed', async () => {
  const { core, target, send, settled, held, price, quote, wait, faults } = await openIbkr();
  await settled(send({ quantity: 2 }));
  await wait(100);
  const seen = { ...target, quantity: 2, entryPrice: held().position!.entryPrice! };
  // One contract per tier: with a price of 100 the targets are 110 and 120, and neither tier
  // brings a stop.
  const tiers = [10, 20].map(far => ({ quantity: 1, target: price + far, stop: null }));
  expect(await settled(setPositionBrackets(core, seen, tiers, always, quote))).toMatchObject({
    confirmed: true,
  });
  const [first] = held().orders;
  // `first` is never read again after the move. The second call therefore still describes the
  // order at its old price and must be turned away as changed, not sent.
  const move = () => settled(moveChartOrder(core, target, first, price + 15, always, () => price));
  expect(await move()).toMatchObject({ confirmed: true });
  expect(await move()).toMatchObject({ outcome: 'unsent', text: expect.stringContaining('a changé') });
  faults.set({ relayOrders: { held: true } });
  const stop = await settled(changePositionProtection(core, seen, { stop: price - 30 }, always, () => price));
  expect(stop).toMatchObject({
    technical: true,
    text: expect.stringMatching(/^Stop Market #\d+ · Retenu par TWS/),
  });
});

test('a loss limit dismisses an open question, cancels and closes in one run', async () => {
  const { buyProtected, setRisk, send, relay, wait, page, settled, faults } = await openIbkr();
  await buyProtected();
  await setRisk({ ...daily, ...askingFilter });
  // Left unawaited on purpose: the filter makes this entry ask a question, which is still open
  // when the loss arrives. It must end unsent, as otherwise it could open a position after the
  // liquidation.
  const asking = send();
  await wait(100);
  faults.set({ relayOrders: { cancelDelay: 400 } });
  relay.lose(leader, 40);
  await wait(2500);
  expect([relay.quantity(leader), relay.openOrders(leader)]).toEqual([0, []]);
  // One element in the list also proves that the cancels and the close were told as one
  // liquidation, not reported step by step.
  expect(page.reports).toEqual([expect.stringMatching(/Liquidation confirmée dans TWS\.$/)]);
  expect((await settled(asking)).outcome).toBe('unsent');
});

test('beside an order placed in TWS a liquidation leaves the stop, and says so once', async () => {
  const { buyProtected, setRisk, relay, wait, page, price, core } = await openIbkr();
  await buyProtected();
  await setRisk(daily);
  // Placed at the relay and not by the window, and 100 below the price so that it rests.
  relay.place(leader, { kind: 'limit', limit: price - 100 });
  relay.lose(leader, 40);
  await wait(10_000);
  // The position stays with three orders: its own two exits and the one from TWS. Had the stop
  // been cancelled before the close was given up, the position would be bare.
  expect([relay.quantity(leader), relay.openOrders(leader).length]).toEqual([1, 3]);
  expect(page.alarms).toEqual([expect.stringContaining('Position NON fermée')]);
  // Ten seconds leave room for repeated attempts, which must not add up to more than one warning.
  expect(core.dangers.warnings()).toHaveLength(1);
});

test('around 17:00 a limit sends no close beside the one of another window', async () => {
  const { core, buyProtected, setRisk, relay, wait, faults, target, settled } =
    await openIbkr('2026-03-05T16:58');
  await buyProtected();
  await setRisk(daily);
  // Keeps the other window's close unfilled while the loss arrives, which is when a second close
  // could be sent beside it.
  faults.set({ broker: { fillDelay: 6000 } });
  const revision = core.accounts.snapshot()!.revisions![leader];
  const close = { ...orderBody(target, closingOrder({ quantity: 1 })), ...directly('close') };
  const body = { ...close, reduceOnly: true, revision, confirm: true };
  // Asked of the relay directly, past this window's own order functions, so the window can learn
  // of this close only from what the relay tells.
  await settled(askIbkr({ path: '/ibkr-order', body, code: core.accounts.status().code }));
  relay.lose(leader, 40);
  await wait(20_000);
  const closes = relay.sent.filter(({ body }) => body.intent === 'close');
  // A second close beside the first would have sold twice, leaving -1 where 0 is expected.
  expect([relay.quantity(leader), closes.length]).toEqual([0, 1]);
});

// The second case sets the clock back by 3,600,000 ms, one hour. A wait measured by the wall clock
// would then last an hour longer.
test.each([0, -3_600_000])(
  'a lost close is sent again after twelve seconds, for a linked account too, with the clock set by %i ms',
  async set => {
    const { setRisk, relay, wait, faults } = await openIbkr();
    relay.place(follower, {});
    await setRisk(daily, follower);
    relay.lose(follower, 25);
    await wait(4000);
    expect(relay.sent).toEqual([]);
    // Only the first close is answered with an error, so the retry can succeed.
    faults.set({ answers: [{ path: '/ibkr-order:close', status: 500, times: 1 }] });
    relay.lose(follower, 40);
    await wait(2000);
    // The clock jumps two seconds after the loss. The check nine seconds later stands at about 11
    // s, with one close sent; the next at about 17 s, with two. The twelve seconds fall between
    // them.
    vi.setSystemTime(Date.now() + set);
    await wait(9000);
    expect([relay.quantity(follower), relay.sent.length]).toEqual([1, 1]);
    await wait(6000);
    expect([relay.quantity(follower), relay.sent.length]).toEqual([0, 2]);
  },
);

test.each([{ down: true }, { twsClosed: true }])(
  '%o ends the watch of a limit, which is told once',
  async relays => {
    const { send, settled, setRisk, wait, faults, page, core } = await openIbkr();
    await settled(send());
    await setRisk(daily);
    await wait(2000);
    faults.set({ relays });
    // Long enough for many failed reads, yet the alarm may ring once only.
    await wait(40_000);
    expect(page.alarms).toEqual([expect.stringContaining('Limites de risque NON surveillées')]);
    faults.clear();
    await wait(8000);
    // The alarm list keeps what was rung; the warnings are those that still stand, and they must
    // go once the relay can be read again.
    expect(core.dangers.warnings()).toEqual([]);
  },
);

test('a loss limit cancels a resting order for the whole position, and closes', async () => {
  const { send, settled, setRisk, relay, wait, price } = await openIbkr();
  await settled(send());
  // This sale already covers the whole long 1. If it outlived the close, its fill would open a
  // short, so the limit has to cancel it.
  await settled(send({ side: 'SELL', type: 'LMT', price: price + 50 }));
  await setRisk(daily);
  relay.lose(leader, 40);
  await wait(4000);
  expect([relay.quantity(leader), relay.openOrders(leader)]).toEqual([0, []]);
});

test('a cancel that lands after its close was given up leaves the staying line', async () => {
  const { core, target, buyProtected, settled, faults, wait, page, relay } = await openIbkr();
  await buyProtected();
  // Without `times` the error stays for later cancels too, so the close is given up with the stop
  // still in place.
  faults.set({ answers: [{ path: '/ibkr-order:cancel', status: 500 }] });
  await settled(manageIbkrAccount(core, 'flat', target, always));
  await wait(4000);
  expect(page.alarms).toEqual([expect.stringContaining('Position NON fermée')]);
  // Cancels the stops in the relay's own book, as if the failed request had landed after all. The
  // earlier alarm then no longer tells the whole state: the position is also without a stop.
  for (const { id } of relay.openOrders(leader).filter(({ stop }) => stop)) relay.book.cancel(leader, id);
  await wait(4000);
  expect([relay.quantity(leader), page.alarms.at(-1)]).toEqual([1, expect.stringContaining('SANS STOP')]);
});

/** The accounts of a window as a group trades them. */
function groupOf(core: IbkrCore) {
  const views = { openTicket() {}, openRelayUpdate() {}, marginCallPrice: () => undefined, say() {} };
  const broker = ibkrBroker(core, views, () => true);
  // Only the two broker lookups are filled in; the cast hides that the rest of the desk is absent,
  // so code that reaches for more of it needs it added here.
  const desk = { broker: () => broker, ibkr: () => broker } as unknown as RelayDesk;
  return relayGroupBroker(desk, 'IBKR', core.services.market);
}

test('what was found to be an exit opens nothing once a stop has taken the position', async () => {
  const { core, settled, relay, wait } = await openIbkr();
  const group = groupOf(core);
  relay.place(leader, {});
  await wait(2000);
  const line = { ...group.accounts()[0], quantity: 1 };
  // The first step only finds that the sale is an exit and gives back a function; nothing is sent
  // until that is called.
  const leave = await settled(group.exit(line, { side: 'sell', type: 'market', quantity: 1 }));
  // Takes the long 1 to 0 between the two steps. Were the finding trusted as it stood, the sale
  // would now open a short.
  relay.place(leader, { side: 'sell' });
  await wait(2000);
  expect([(await settled(leave!())).outcome, relay.quantity(leader)]).toEqual(['unsent', 0]);
});

test('an order from TWS keeps a position from being reversed with its group, not a flat account', async () => {
  const { core, relay, wait, price } = await openIbkr();
  const group = groupOf(core);
  const [account] = group.accounts();
  // Asked afresh each time: the same resting TWS order is no objection on a flat account, and
  // becomes one as soon as there is a position to reverse.
  const objection = () => group.reversalObjection!(account);
  relay.place(leader, { kind: 'limit', limit: price - 200 });
  await wait(2000);
  expect(await objection()).toBeUndefined();
  relay.place(leader, {});
  await wait(2000);
  expect(await objection()).toContain('Annule l’ordre ouvert dans TWS');
});

test('an account of a group that can’t be read isn’t called flat', async () => {
  const { core, relay, wait, faults } = await openIbkr();
  const group = groupOf(core);
  const context = { accounts: group.accounts, brokers: [group] } as unknown as GroupContext;
  // A function, so that the holding is looked up again after the fault. An unread account must say
  // so, since a refusal without any holding would pass for flat.
  const told = () => withHolding(context, ibkrKey(leader), refused('Refusé')).text;
  relay.place(leader, {});
  await wait(2000);
  expect(told()).toBe('Refusé · Long · 1 ct');
  faults.set({ relays: { unlisted: true } });
  await wait(3000);
  expect(told()).toBe('Refusé · Position non lue');
});
