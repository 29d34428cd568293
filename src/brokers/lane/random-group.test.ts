/*
 * Sends random group actions to two IBKR accounts and one Rithmic account while relay answers are
 * lost, cut or failed, and checks that what each account was told agrees with its book.
 * `openGroup` joins both brokers in one simulated world and gives one way to enter, one to manage
 * and one to read the book. Each step spoils some answers, acts, clears the faults, waits for the
 * dust to settle and then compares the book with the one from before. Results and book are matched
 * by position, so both must keep the order of the members.
 */
import { expect, test } from 'vitest';
import type { AnswerFault } from '../../../desk/faults';
import { Random } from '../../../desk/random';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { ibkrKey } from '../../trading/accounts/account-key';
import type { ActionResult } from '../../trading/action-result';
import { startCheckTime } from '../../trading/check-time';
import type { GroupAction, GroupTask } from '../../trading/groups/types';
import { always, follower, leader, openIbkr } from '../ibkr/ibkr.fixture';
import { manageGroup, prepareGroup } from '../ibkr/orders/group';
import { createRithmicConnection } from '../rithmic/connection';
import { createRithmicBroker } from '../rithmic/trading/broker';
import { createRithmicCore } from '../rithmic/trading/core';
import type { RelayEntry } from '../venue/types';

const funded = 'LT-50K-7781';
const ibkrPaths = ['send', 'preview', 'close', 'cancel', 'reverse'].map(name => `/ibkr-order:${name}`);
const rithmicPaths = ['order', 'flat', 'reverse', 'snapshot'].map(name => `/rithmic-${name}`);
const paths = [...ibkrPaths, ...rithmicPaths, '/ibkr-account'];
const spoils: AnswerFault[] = [{ answer: 'silence' }, { status: 408 }, { status: 500 }, { answer: 'cut' }];

/** Two accounts at IBKR and one at Rithmic, on one clock. */
async function openGroup() {
  const ibkr = await openIbkr();
  const { world, relays, profiles, settled, relay } = ibkr;
  const health = { set() {}, failed() {} };
  const connection = createRithmicConnection({ session: createMemoryArea(), health, changed() {} });
  await settled(connection.connect(8766, relays.state.running.get(8766)!.code, Promise.resolve(true)));
  const key = `rithmic:LucidTrading:${funded}`;
  await settled(profiles.load(key));
  const core = createRithmicCore({
    connection,
    profiles,
    guarded: () => [key],
    review: async () => false,
    alarm() {},
    report() {},
    changed() {},
    dismissReview() {},
    storage: createMemoryArea(),
    market: () => undefined,
    orderMarket: () => ({ source: () => undefined, bias: () => undefined }),
  });
  // The Rithmic account has no window here to keep it read, so it is watched each second of fake
  // time.
  setInterval(() => core.state.watch([key]), 1000);
  const rithmic = createRithmicBroker(core, connection, () => {});
  const market = ibkr.core.services.market()!;
  // The order is relied on below: the first two go to IBKR and the third to Rithmic, by `slice`.
  const members = [
    { key: ibkrKey(leader), label: leader, hand: relay },
    { key: ibkrKey(follower), label: follower, hand: relay },
    { key, label: funded, hand: world.relayBrokers.rithmic },
  ].map(member => ({ ...member, available: true }));

  // Both brokers prepare before any leg is sent. If either gives a single result instead of legs,
  // nobody sends and all three members get that same result.
  async function enter(entry: RelayEntry): Promise<ActionResult[]> {
    const lines = members.map(member => ({ ...member, quantity: entry.quantity }));
    const time = startCheckTime();
    const first = await prepareGroup(ibkr.core, lines.slice(0, 2), ibkr.instrument, entry, always, time);
    if (!Array.isArray(first)) return members.map(() => first);
    const last = await rithmic.prepareGroup(lines.slice(2), entry, market, always, time);
    if (!Array.isArray(last)) return members.map(() => last);
    return Promise.all([...first, ...last].map(leg => leg.send()));
  }
  async function manage(action: GroupAction): Promise<ActionResult[]> {
    const task = (accounts: GroupTask['accounts']) => ({
      action,
      accounts,
      contract: market.contract!,
      active: always,
    });
    const answers = [
      manageGroup(ibkr.core, task(members.slice(0, 2))),
      rithmic.manageGroup(task(members.slice(2))),
    ];
    return (await Promise.all(answers)).flat().map(({ result }) => result);
  }
  const book = () =>
    members.map(({ label, hand }) => {
      // `promised` is the position once every open order has filled: one contract held with a sell
      // order for 2 at rest gives -1.
      const [held, orders] = [hand.quantity(label), hand.openOrders(label)];
      return {
        held,
        promised: orders.reduce((sum, { side, size }) => sum + (side === 'buy' ? size : -size), held),
      };
    });
  return { ...ibkr, enter, manage, book };
}

// The seed fixes every draw, so a failing run can be repeated exactly.
test.each([1, 2])('a mixed group keeps to the book through random faults, seed %i', async seed => {
  const { enter, manage, book, faults, settled, wait, relay, price } = await openGroup();
  const random = new Random(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random.next() * items.length)];
  const outcomes = new Set<string>();

  for (let step = 0; step < 30; step++) {
    // In about 15% of the steps the leader gets an order that the group did not send, too far
    // below the price to fill. It is placed before `before` is read, so it counts in the starting
    // book.
    const foreign = random.next() < 0.15 && relay.place(leader, { kind: 'limit', limit: price - 200 });
    const spoil = () => ({ path: pick(paths), times: 1, done: pick([true, false]), ...pick(spoils) });
    const set = { answers: [spoil(), spoil()], relayOrders: { cancelDelay: pick([0, 0, 1500, 5000]) } };
    faults.set(set);
    const before = book();
    const action = pick(['enter', 'enter', 'flatten', 'reverse'] as const);
    const size = pick([-2, -1, 1, 2]);
    const entry: RelayEntry = {
      side: size > 0 ? 'BUY' : 'SELL',
      quantity: Math.abs(size),
      limit: null,
      ...pick([
        { type: 'MKT', price: null },
        { type: 'LMT', price: price - size * 50 },
      ] as const),
    };
    const results = await settled(action === 'enter' ? enter(entry) : manage(action));
    faults.clear();
    // Longer than the slowest cancel delay of 5000 ms, so that late cancels have finished before
    // the book is judged.
    await wait(6000);

    for (const [index, { held, promised }] of book().entries()) {
      const { outcome, text } = results[index];
      const story = JSON.stringify([step, index, action, set, before[index], outcome, text]);
      // An order that takes a whole position off takes its working orders along.
      const closes = action === 'enter' && entry.type === 'MKT' && before[index].held === -size;
      // An entry is measured by `promised`, because a limit order may rest without changing the
      // position. Closing, flattening and reversing are measured by what is held, as working
      // orders may go along with them.
      const [untouched, now] =
        action === 'enter' && !closes ? [before[index].promised, promised] : [before[index].held, held];
      // From a held 1, `reverse` must end at -1 and `flatten` at 0. A market sale of 2 against a
      // held 2 also ends at 0.
      const done = { enter: untouched + size, flatten: 0, reverse: 0 - untouched }[action];
      // Only `unknown` leaves both ends open: reversing a held 1 may then end at -1 or 1, but
      // nowhere else. An accepted action must be done in full, and a refused one must have changed
      // nothing.
      const allowed =
        outcome === 'accepted' ? [done] : outcome === 'unknown' ? [done, untouched] : [untouched];
      expect(allowed, story).toContain(now);
      expect(text, story).not.toMatch(/^$|undefined|NaN|abort|fetch|Error/);
      outcomes.add(outcome);
    }
    if (foreign) relay.book.cancel(leader, foreign.id);
  }
  // All three outcomes must turn up in a run, or the checks above could pass without having tried
  // each of them.
  expect([...outcomes]).toEqual(expect.arrayContaining(['accepted', 'refused', 'unknown']));
});
