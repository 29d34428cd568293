/*
 * Trades a group of three accounts, one at the broker and two behind relays, with random orders,
 * exits and faulty answers, and compares what the page reports with what the simulated books hold.
 * Each step clears the faults, arms both windows, notes the holdings, acts, and measures the
 * difference. The random draws come from one seeded generator, so the order of the calls to it is
 * part of the scenario. Each check carries the step's story, which tells what was drawn and what
 * came of it.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import type { AnswerFault } from '../desk/faults';
import { Random } from '../desk/random';
import type { Desk } from '../desk/server';
import type { GroupOrder, GroupResult } from '../src/trading/groups/types';
import { started, walk } from './open';
import { chooseAccount, linkAccount } from './steps';

/**
 * Another seed gives another series of orders and faults; the default keeps the draws the same
 * from run to run.
 */
const seed = Number(process.env.MIXED_SEED ?? 1);
const steps = Number(process.env.MIXED_STEPS ?? 24);
const keys = ['4101', 'ibkr:DU4100112', 'rithmic:LucidTrading:LT-50K-7781'];
const writes = ['/ibkr-order:send', '/rithmic-order', '/Order/place'];
const exits = ['/ibkr-order:close', '/ibkr-order:cancel', '/rithmic-flat'];
const spoils: Partial<AnswerFault>[] = [
  { done: true, answer: 'cut' },
  { done: true, answer: 'no-id' },
  { done: true, answer: 'uncertain' },
  { done: true, status: 500 },
  { done: true, delay: 1200 },
  { status: 500 },
  { status: 400 },
];

/** What each account of the group holds, and would hold with its working orders filled. */
function holdings({ broker, relayBrokers: { ibkr, rithmic } }: Desk) {
  // The order of the rows matters: index 0 is the broker's account and the later ones are behind
  // relays, which the check of an entry relies on. With 2 held, a working buy of 2 and a working
  // sell of 1, promised is 3.
  return [
    [broker.quantity(4101), broker.openOrders(4101)] as const,
    [ibkr.quantity('DU4100112'), ibkr.openOrders('DU4100112')] as const,
    [rithmic.quantity('LT-50K-7781'), rithmic.openOrders('LT-50K-7781')] as const,
  ].map(([held, orders]) => ({
    held,
    promised: orders.reduce((sum, { side, size }) => sum + (side === 'buy' ? size : -size), held),
  }));
}

/** Arms the group, again when it has suspended itself. */
async function arm(page: Page): Promise<void> {
  await page.evaluate(() => document.querySelector<HTMLDialogElement>('#risk-order-block')?.close());
  // An armed group is left as it is; in any other state the three accounts are linked anew before
  // applying.
  if ((await page.getAttribute('#ibkr-multi', 'data-state')) === 'armed') return;
  await page.click('#ibkr-multi');
  for (const key of keys) await linkAccount(page, key);
  await page.click('#ibkr-multi-apply');
}

/**
 * Calls the trading code directly in the page. The order goes along as an argument, because a
 * function run there cannot see the variables of the test.
 */
const enter = (page: Page, order: GroupOrder): Promise<GroupResult> =>
  page.evaluate(order => panel.trading!.groups.placeGroupedOrder(order), order);
const flatten = (page: Page): Promise<GroupResult> =>
  page.evaluate(() => panel.trading!.groups.manageChartGroup('flatten'));

it('keeps to the book when a mixed group trades at random through faults', () =>
  walk({ at: '2026-03-06T09:40', demoKeys: 'relays' }, async ({ page, desk, reads, openWindow }) => {
    const random = new Random(seed);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random.next() * items.length)];
    const { ibkr, rithmic } = desk.relayBrokers;
    await reads('status', /^Flux connecté$/);
    const price = desk.broker.hold();
    const second = await openWindow('/');
    await started(second);
    for (const window of [page, second]) await chooseAccount(window, keys[1]);
    // The loop runs on beyond its planned steps until both outcomes have occurred once, so a run
    // cannot pass without having met them.
    const missing = new Set<string>(['accepted', 'unknown']);

    // A busy machine may refuse most of them.
    for (let step = 0; step < steps || missing.size; step++) {
      desk.faults.clear();
      for (const window of [page, second]) await arm(window);
      const before = holdings(desk);
      const closes = random.next() < 0.35;
      // Drawn in every step, even when it is not set below, so that the choice to set it does not
      // shift the draws in between.
      const fault = { path: pick(closes ? exits : writes), times: 1, ...pick(spoils) };
      const late = { path: '/ibkr-account', times: 1, done: true, delay: 900 };
      if (random.next() < 0.5) desk.faults.set({ answers: [fault, late] });

      if (closes) {
        // Either one window flattens, or both do at the same moment, which could sell the same
        // position twice.
        const results = await Promise.all(pick([[page], [page, second]]).map(flatten));
        const story = `${step} ${JSON.stringify([fault, before, results])}`;
        // An account ends flat or as it was. From 2 held, a result of -2 would mean that the exit
        // was carried out twice.
        for (const [index, { held }] of holdings(desk).entries())
          expect([0, before[index].held], story).toContain(held);
        continue;
      }
      const [side, quantity] = [pick(['buy', 'sell'] as const), pick([1, 2])];
      const size = side === 'buy' ? quantity : -quantity;
      // With the price held, a buy 50 below it or a sell 50 above it stays working, and so shows
      // in promised but not in held.
      const limit = price - Math.sign(size) * 50;
      const order: GroupOrder = {
        side,
        quantity,
        ...pick([{ type: 'market' }, { type: 'limit', limit }] as const),
      };
      const result = await enter(pick([page, second]), order);
      const gained = holdings(desk).map(({ held, promised }, index) => {
        const earlier = before[index];
        // At a relay the order that takes a whole position off takes its working orders along.
        const closes = index > 0 && order.type === 'market' && earlier.held === -size;
        // Gives the number of orders that arrived: for a sell of 2 that takes promised from 1 to
        // -1, -2 / -2 is 1. Where working orders vanish too, the quotient misleads: 2 held and a
        // working buy of 1 going to 0 would give 1.5, so held alone decides. Adding 0 turns -0
        // into 0, which toEqual tells apart.
        return closes ? Number(held === 0) : (promised - earlier.promised) / size + 0;
      });
      const story = `${step} ${JSON.stringify([fault, order, result, gained])}`;
      missing.delete(result.outcome);
      expect(
        gained.every(orders => orders === 0 || orders === 1),
        story,
      ).toBe(true);
      // Both outcomes promise that nothing was done, so no account may have gained an order.
      if (result.outcome === 'refused' || result.outcome === 'unsent')
        expect(gained, story).toEqual([0, 0, 0]);
      // An accepted order may miss an account only if the result says that it is partial, and
      // partial may not be claimed when each got it.
      if (result.outcome === 'accepted') expect(gained.includes(0), story).toBe(result.partial);
    }

    desk.faults.clear();
    await arm(page);
    desk.faults.set({ now: 'switchMode' });
    expect((await enter(page, { side: 'buy', type: 'market', quantity: 1 })).outcome).toMatch(
      /refused|unsent/,
    );
    // Looks back over the whole run: the relays may have received orders for these two accounts
    // and no other.
    const accounts = new Set([...ibkr.sent, ...rithmic.sent].map(({ body }) => body.account));
    expect([...accounts].sort()).toEqual(['DU4100112', 'LT-50K-7781']);
  }));
