/*
 * Runs IBKR entries against a simulated relay, from the click to the contracts that the relay ends
 * up holding. Each test that needs it opens its own relay with `openIbkr`, bends its answers
 * through `faults`, and lets `settled` or `wait` move things on. Direct orders come first, then
 * brackets, questions and pauses, protected adds, margin sizing and groups. Many tests compare the
 * outcome told to the trader with the relay's own quantities, because an order may have been
 * carried out although its answer failed.
 */
import { expect, test } from 'vitest';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { startCheckTime } from '../../../trading/check-time';
import type { GroupLeg } from '../../../trading/groups/types';
import { askingFilter } from '../../../trading/zirivez/trading.fixture';
import { always, follower, leader, openIbkr } from '../ibkr.fixture';
import type { DirectOrder } from '../types';
import { addProtected } from './add-protected';
import { prepareGroup } from './group';
import { ideaMargin } from './margin';
import { entryBracketError } from './tranches';

test('a direct order makes no read first, but a second one is judged on the account after the first', async () => {
  const { relay, send, settled, setRisk, core } = await openIbkr();
  // With a limit of 1, the second order can only be refused if the first one's contract is already
  // counted.
  await setRisk({ contracts: 1 });
  const read = core.accounts.syncSnapshot;
  let reads = 0;
  core.accounts.syncSnapshot = (...subject) => {
    reads++;
    return read(...subject);
  };
  // Polling is silenced, so the second order can't owe its view of the account to a poll.
  core.accounts.pollNow = () => {};
  expect((await settled(send())).outcome).toBe('accepted');
  // Looked at between the two orders: only the first has to leave without a read.
  expect(reads).toBe(0);
  expect((await settled(send())).text).toContain('Maximum de 1 contrat(s)');
  expect(relay.quantity(leader)).toBe(1);
});

test('a read that was overtaken is dropped', async () => {
  const { faults, relay, core, settled, held } = await openIbkr();
  // Only the first read is slow. It starts while the account is flat and ends after the order and
  // a newer read, so taking it in would wipe out the position.
  faults.set({ answers: [{ path: '/ibkr-account', done: true, delay: 300, times: 1 }] });
  const late = core.accounts.syncSnapshot(leader);
  await settled(Promise.resolve());
  relay.place(leader, {});
  await settled(core.accounts.syncSnapshot(leader));
  await settled(late);
  expect(held().position?.quantity).toBe(1);
});

// Only the 409 is a clear refusal, with nothing bought. In the other rows the relay carries out
// the order and the answer is a failure or unusable, so the outcome must be unknown although 1
// contract is held.
test.each([
  [{ status: 409 }, 'refused', 0],
  [{ status: 408, done: true }, 'unknown', 1],
  [{ status: 500, done: true }, 'unknown', 1],
  [{ answer: 'cut', done: true }, 'unknown', 1],
  [{ answer: 'uncertain', done: true }, 'unknown', 1],
  [{ answer: 'no-id', done: true }, 'unknown', 1],
] as const)('the answer %o makes an order %s', async (fault, outcome, quantity) => {
  const { faults, send, settled, relay } = await openIbkr();
  faults.set({ answers: [{ path: '/ibkr-order', ...fault }] });
  const result = await settled(send());
  // `disarm` is expected exactly when the outcome is unknown, so that a second click can't double
  // an order that may have left.
  expect([result.outcome, Boolean(result.disarm), relay.quantity(leader)]).toEqual([
    outcome,
    outcome === 'unknown',
    quantity,
  ]);
});

// Both cases get no answer. With `done` the relay has the order, a read finds it, and no alarm may
// ring.
test.each([false, true])('an order without an answer rings, unless a read shows it: %s', async done => {
  const { send, faults, wait, page, core } = await openIbkr();
  faults.set({ answers: [{ path: '/ibkr-order', answer: 'silence', done, times: 1 }] });
  // Not awaited, because the test looks at the page while the order is still without an answer.
  void send();
  await wait(4900);
  const told = done ? [] : [expect.stringContaining('MNQH6 · Achat 1 · Sans réponse')];
  expect(page.alarms).toEqual(told);
  // After 14.9 seconds in all, the unexplained order must still be warned of, and the one found by
  // a read must not have raised a late warning.
  await wait(10_000);
  expect(core.dangers.warnings().map(({ text }) => text)).toEqual(told);
});

test('an idea leaves with its stop and its target', async () => {
  const { send, settled, price, relay } = await openIbkr();
  const exits = { stop: price - 30, target: price + 20 };
  expect((await settled(send({ exits }))).text).toContain('avec TP/SL');
  expect(relay.sent.at(-1)!.body).toMatchObject({ action: 'bracket', ...exits });
  // One contract bought, with the stop and the target as its two open orders.
  expect([relay.quantity(leader), relay.openOrders(leader).length]).toEqual([1, 2]);
});

test('an entry leaves with its tiers, and brackets that come back wrong are unknown', async () => {
  const { send, settled, price, quote, relay, faults } = await openIbkr();
  // Three tiers of one contract, with targets 10, 20 and 30 above the price and a shared stop 30
  // below.
  const entryBrackets = [10, 20, 30].map(far => ({ quantity: 1, target: price + far, stop: price - 30 }));
  const order = { quantity: 3, entryBrackets, readReference: quote };
  // A quote 14,001 ms old is too old to send against, and the refusal comes before the relay is
  // asked for a bracket.
  const old = await settled(send({ ...order, readReference: () => ({ price, time: Date.now() - 14_001 }) }));
  expect(old).toMatchObject({
    technical: true,
    text: 'Attends une cotation récente de cette échéance IBKR.',
  });
  // The relay places everything but answers with wrong ids. Hence the outcome is unknown while 3
  // contracts and 3 × 2 = 6 exits exist, and the next entry is refused because the contract is no
  // longer flat.
  faults.set({ answers: [{ path: '/ibkr-order:bracket', done: true, answer: 'wrong-ids' }] });
  expect((await settled(send(order))).outcome).toBe('unknown');
  expect([relay.quantity(leader), relay.openOrders(leader).length]).toEqual([3, 6]);
  expect((await settled(send(order))).text).toContain('exige une position à plat');
});

const tier = (quantity: number, target: number | null, stop: number | null = 90) => ({
  quantity,
  target,
  stop,
});
// With a stop and a target each contract needs two exits: 10 contracts make 20 and pass, 11 make
// 22 and fail. With a target alone 16 contracts pass and 17 don't. Four tiers are refused, as are
// tiers of which only some have a target. For a sell at 100, a target of 110 and a stop of 90 are
// on the wrong sides.
test.each<[Partial<DirectOrder>, string | undefined]>([
  [{ entryBrackets: [tier(10, 110)] }, undefined],
  [{ entryBrackets: [tier(11, 110)] }, 'dépasse 20 ordres'],
  [{ entryBrackets: [tier(16, 110, null)] }, undefined],
  [{ entryBrackets: [tier(17, 110, null)] }, 'jusqu’à 16'],
  [{ entryBrackets: [110, 111, 112, 113].map(target => tier(1, target)) }, 'trois niveaux'],
  [{ entryBrackets: [tier(1, 110), tier(1, null)] }, 'trois niveaux'],
  [{ entryBrackets: [tier(1, 110)], price: 100.1 }, 'Vérifie le sens'],
  [{ entryBrackets: [tier(1, 110)], side: 'SELL' }, 'Vérifie le sens'],
])('the tiers %j', (change, error) => {
  // Summed from the tiers, so that no row fails merely because the quantity differs.
  const quantity = change.entryBrackets!.reduce((sum, { quantity }) => sum + quantity, 0);
  const order: DirectOrder = { side: 'BUY', type: 'LMT', price: 100, quantity, ...change };
  expect(entryBracketError(order, change.entryBrackets!, true)).toEqual(
    error && expect.stringContaining(error),
  );
});

test('a warning of the bias that is accepted after a long while still sends', async () => {
  const { send, settled, setRisk, page, wait, core, relay } = await openIbkr();
  await setRisk(askingFilter);
  const result = send();
  await wait(20_000);
  // While the question is open the lane is free and nothing has been sent: a slow answer must not
  // hold up other orders.
  expect([core.lanes.busy(), relay.sent]).toEqual([false, []]);
  page.answer!(true);
  expect((await settled(result)).outcome).toBe('accepted');
});

// Two contracts are bought before the pause, so that selling one afterwards is a true reduction.
test('a pause refuses entries and lets a reduction through', async () => {
  const { send, settled, profiles, wait } = await openIbkr();
  await settled(send({ quantity: 2 }));
  await wait(100);
  await settled(profiles.lock(ibkrKey(leader), 'pauseUntil', Date.now() + 60_000));
  expect((await settled(send())).text).toBe('Pause de trading active.');
  expect((await settled(send({ side: 'SELL' }))).outcome).toBe('accepted');
});

test('a protected add grows the position, and not on a plan that is out of date', async () => {
  const { core, buyProtected, target, settled, held, price, relay } = await openIbkr();
  await buyProtected();
  const levels = {
    stop: price - 30,
    target: price + 20,
    reference: price,
    entryPrice: held().position!.entryPrice!,
  };
  // The plan states the position it was made for. The first add takes it from 1 to 2, so the same
  // plan sent again no longer matches and must leave the quantity at 2.
  const plan = { ...levels, positionQuantity: 1, side: 'BUY', type: 'MKT', rebase: true } as const;
  const add = () => settled(addProtected(core, target, plan, always));
  expect((await add()).text).toContain('Ajout protégé de 1 contrat transmis');
  expect((await add()).text).toContain('La position ou ses protections ont changé');
  expect(relay.quantity(leader)).toBe(2);
});

test('an idea is sized by the margin that TWS tells', async () => {
  const { core, target, settled, price, faults } = await openIbkr();
  const size = () => settled(ideaMargin(core, target, { side: 'BUY', price, quantity: 80 }, always));
  const { maximum } = await size();
  // A maximum strictly between 1 and the 80 asked for shows that the margin set the size, not the
  // request.
  expect(maximum! > 1 && maximum! < 80).toBe(true);
  // Without a margin from TWS an error comes back in place of a size.
  faults.set({ relayOrders: { noMargin: true } });
  expect(await size()).toEqual({ error: 'TWS n’a pas fourni la marge' });
});

test('a group is checked whole before any order leaves, and then all leave in one step', async () => {
  const { core, instrument, settled, setRisk, relay } = await openIbkr();
  // Each line asks for 2 contracts while the order below says 1; the final quantities show that
  // the line's number counts.
  const lines = [leader, follower].map(id => ({ key: ibkrKey(id), label: id, available: true, quantity: 2 }));
  const prepare = () =>
    settled(
      prepareGroup(
        core,
        lines,
        instrument,
        { side: 'BUY', type: 'MKT', quantity: 1 },
        always,
        startCheckTime(),
      ),
    );
  // Only the follower is over its limit, yet the whole group is refused, and the text names the
  // account concerned.
  await setRisk({ contracts: 1 }, follower);
  expect(await prepare()).toMatchObject({ text: expect.stringContaining(`${follower} · Maximum de 1`) });
  await setRisk({ contracts: 2 }, follower);
  const legs = (await prepare()) as GroupLeg[];
  // Preparing must not send anything: the orders leave only through `leg.send()`.
  expect(relay.quantity(leader)).toBe(0);
  await settled(Promise.all(legs.map(leg => leg.send())));
  const [first, second] = relay.sent.slice(-2);
  // A difference of 0 ms between the last two requests shows that neither leg waits for the other.
  expect([relay.quantity(leader), relay.quantity(follower), second.time - first.time]).toEqual([2, 2, 0]);
});

test('a pause that begins while the other brokers are checked holds a group’s order back', async () => {
  const { core, instrument, settled, profiles, relay } = await openIbkr();
  const lines = [{ key: ibkrKey(leader), label: leader, available: true, quantity: 1 }];
  const order = { side: 'BUY', type: 'MKT', quantity: 1 } as const;
  const legs = await settled(prepareGroup(core, lines, instrument, order, always, startCheckTime()));
  // Narrows the type, and shows the refusal's own text if the preparation fails.
  if (!Array.isArray(legs)) throw new Error(legs.text);
  await settled(profiles.lock(ibkrKey(leader), 'pauseUntil', Date.now() + 60_000));
  // The pause was set after the leg had been prepared, so it can only be caught if sending judges
  // the account again.
  expect([(await settled(legs[0].send())).text, relay.quantity(leader)]).toEqual([
    'Pause de trading active.',
    0,
  ]);
});

test('a group’s order doesn’t leave long after its click because each read of the relay takes two seconds', async () => {
  const { core, instrument, settled, relay, faults } = await openIbkr();
  const lines = [leader, follower].map(id => ({ key: ibkrKey(id), label: id, available: true, quantity: 1 }));
  const order = { side: 'BUY', type: 'MKT', quantity: 1 } as const;
  // No `times` here: the delay applies to each account read, so the waits add up.
  faults.set({ answers: [{ path: '/ibkr-account', delay: 2000 }] });
  const legs = await settled(prepareGroup(core, lines, instrument, order, always, startCheckTime()));
  // The refusal may come from the preparation or from the legs. Either will do, as long as neither
  // account holds a contract.
  if (Array.isArray(legs)) await settled(Promise.all(legs.map(leg => leg.send())));
  expect([relay.quantity(leader), relay.quantity(follower)]).toEqual([0, 0]);
});
