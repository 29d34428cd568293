/*
 * Exercises the chart's trading against a desk from the shared fixture: lines, cancels, drags,
 * protected adds, and the age of quotes. Most cases change the position, the price or the orders
 * between the trader's gesture and the sending, then check which broker calls went out. The
 * fixture's controls stand in for the outside world: change, hold and moveTo alter what the desk
 * reads, ask answers questions, and told waits for the reported result.
 */
import { describe, expect, it } from 'vitest';
import type { ChartOrder } from '../../../trading/chart-orders/types';
import { cancelIbkrChartOrder } from '../cancel-order';
import { ibkrProtectionContext } from '../protection/fields';
import { submitProtectedEntry } from '../protection/protected-entry';
import { sendIbkrProtection } from '../protection/send';
import { ibkrEntryReference, ibkrPositionMark } from '../quotes';
import { exit, openDesk } from '../relay-desk.fixture';
import { relayEntry } from '../relay-entry';
import { orderDrag } from './moves';
import { ibkrChartOrderLevels } from './order-lines';
import { routeOrder } from './route';

/**
 * The usual exits of a long position of 2: a sell limit above the price and a sell stop below it.
 */
const [target, stop] = [exit(11, 'LMT', 21_020), exit(12, 'STP', 20_980)];
const click = new Event('click');

describe('lines', () => {
  it('merges equal protections, parts a warned one, and hides what waits for its entry', () => {
    // All three share a price and hold one contract each, but only #13 carries a warning. So #12
    // and #11 merge into a line of 2, and #13 keeps its own.
    const stops = [12, 11, 13].map(id =>
      exit(id, 'STP', 20_980, { quantity: 1, orderWarning: id > 12 ? '!' : '' }),
    );
    const entry = exit(20, 'LMT', 20_950, { side: 'BUY', protection: false, entryBracket: true });
    // Waits for entry #20, so no line may appear for it in the expected list.
    const child = exit(21, 'STP', 20_940, { entryBracketParentId: 20 });
    const foreign = exit(30, 'LMT', 21_100, { owned: false, protection: false });
    const { desk, context } = openDesk(3, [...stops, entry, child, foreign]);
    const lines = ibkrChartOrderLevels(desk, context());
    expect(
      lines.map(({ label, contracts, drag, cancel }) => [label, contracts?.count, !!drag, !!cancel]),
    ).toEqual([
      ['IBKR · Vente SL Market · #12, #11', 2, false, true],
      ['IBKR · Vente SL Market #13 · Protection à vérifier dans TWS', 1, true, true],
      ['IBKR · Achat Limite protégée #20', 2, false, true],
      ['IBKR · Vente Limite #30 · TWS', 2, false, false],
    ]);

    // Taking one member in hand splits the merged line: the shared line keeps its id and falls
    // from 2 contracts to 1, while the held order gets a line of its own.
    const [first] = lines[0].members!.choices;
    desk.board.dragged = first.drag!;
    const [shared, held] = ibkrChartOrderLevels(desk, context());
    expect([shared.id, shared.contracts?.count, held.id]).toEqual([lines[0].id, 1, first.drag!()!.lineId]);
  });

  it('names the orders that a cancel takes along, and withdraws it when they change', async () => {
    const { desk, context, ask, sent, change, told } = openDesk(2, [target, stop]);
    ask.mockImplementation(async ({ lines }) => {
      expect(lines[0]).toContain('groupe OCA (#12)');
      // Runs while the question is open. The trader was told of #12 alone, so his yes no longer
      // covers what the cancel would take along once #13 is there.
      change({ orders: [target, stop, exit(13, 'STP', 20_970)] });
      return true;
    });
    await cancelIbkrChartOrder(desk, context(), target);
    expect((await told()).outcome).toBe('unsent');
    expect(sent.cancel).not.toHaveBeenCalled();
  });
});

describe('a dragged take-profit', () => {
  const foreign = exit(30, 'LMT', 21_100, { owned: false, protection: false });

  // With a long position, the take-profit belongs above the price. Dropping it at 20,995 closes
  // only if it covers the whole position and every order on the contract is owned; a take-profit
  // for 1 of 2 contracts, or a foreign order beside it, makes the same drop a plain move.
  it.each([
    ['on its side', [target, stop], 21_010.1, 'move'],
    ['across the price', [target, stop], 20_995, 'closeFromDrag'],
    ['across, covering a part', [{ ...target, quantity: 1 }, stop], 20_995, 'move'],
    ['across, beside a foreign order', [target, stop, foreign], 20_995, 'move'],
  ] as const)('%s', async (_name, orders, price, operation) => {
    const { desk, context, seen, sent, told } = openDesk(2, [...orders]);
    orderDrag(desk, context(), orders[0])!.drop(price, true);
    // Without direct sending, the drop only stages a draft. Nothing may be reported before the
    // click.
    expect(seen.results).toEqual([]);
    seen.draft!.send(click);
    await told();
    expect([sent.move.mock.calls.length, sent.closeFromDrag.mock.calls.length]).toEqual(
      operation === 'move' ? [1, 0] : [0, 1],
    );
  });

  it('closes across the price, though the account was unread when it was taken in hand', () => {
    const { desk, context, seen, change } = openDesk(2, [target, stop]);
    const shown = context();
    // The first reading, at the press, finds no usable position. The drop must therefore read
    // again, or the gesture would end as a move instead of a close.
    change({ positionsReady: false });
    const drag = orderDrag(desk, shown, target)!;
    change({ positionsReady: true });
    drag.drop(20_995, true);
    expect(seen.draft!.confirm?.text).toBe('Fermer au marché + annuler');
  });

  it.each(['price', 'position'])('closes nothing when the %s has changed before the click', async what => {
    const { desk, context, seen, sent, moveTo, hold, told } = openDesk(2, [target, stop]);
    orderDrag(desk, context(), target)!.drop(20_995, true);
    // At 20,990 the drop at 20,995 lies above the price again, so it no longer crosses. In the
    // other case the position shrinks from 2 to 1 and differs from the one taken in hand.
    if (what === 'price') moveTo(20_990);
    else hold(1);
    seen.draft!.send(click);
    expect((await told()).text).toMatch(/a changé avant la fermeture/);
    expect(sent.closeFromDrag).not.toHaveBeenCalled();
  });
});

describe('an add to a protected position', () => {
  // Matches the fixture's position of 2 and the prices of its two exits, so that the add finds a
  // covered position.
  const covered = { account: 'DU1', conId: 7, quantity: 2, entryPrice: 20_990, stop: 20_980, target: 21_020 };
  const relay = { protectedAdd: true, protectedAddAdjustments: [], protectedPositions: [covered] };
  const rebasing = { ...relay, protectedAddRebase: true };
  const buy: ChartOrder = { side: 'buy', type: 'market', quantity: 1 };

  // The last column counts the questions. Direct sending skips the question only when the relay
  // can recentre the levels; keeping the present TP and SL is still asked about. The sale is not
  // an add at all and goes the ordinary way of an entry.
  it.each([
    ['leaves at once', rebasing, buy, /^ajouté/, 0],
    ['is asked for when TP and SL would stay', relay, buy, /^ajouté/, 1],
    ['is one contract', rebasing, { ...buy, quantity: 2 }, /un contrat à la fois/, 0],
    ['needs a relay with limit adds', rebasing, { ...buy, type: 'limit', limit: 20_995 }, /mise à jour/, 0],
    ['is no sale', rebasing, { ...buy, side: 'sell' }, /^entré/, 0],
  ] as const)('under "Envoi direct" %s', async (_name, snapshot, order, text, questions) => {
    const { desk, ask, told } = openDesk(2, [target, stop], { ...snapshot, protectedAddAdjustments: [] });
    desk.sendsDirectly = () => true;
    routeOrder(desk, 'IBKR', order, () => true);
    expect((await told()).text).toMatch(text);
    expect(ask).toHaveBeenCalledTimes(questions);
  });

  it('is withdrawn when the position changes under the question', async () => {
    const { desk, ask, hold, sent, told } = openDesk(2, [target, stop], rebasing);
    ask.mockImplementation(async () => {
      // The position falls from 2 to 1 while the question is open, so the yes that follows must
      // not send anything.
      hold(1);
      return true;
    });
    routeOrder(desk, 'IBKR', buy, () => true);
    expect((await told()).outcome).toBe('unsent');
    expect(sent.addProtected).not.toHaveBeenCalled();
  });
});

it('gives a trailing stop its distance, and only on its own side', () => {
  const { market } = openDesk(0);
  Object.assign(market, { feedReady: true, last: { price: 21_000, time: 0 } });
  const trail = (price: number, now: number) =>
    relayEntry({ side: 'sell', type: 'trailing', quantity: 1, trail: price }, market, 'IBKR', now);
  // 20,995.1 is first rounded to 20,995, which lies 5 below the last price of 21,000: that
  // distance becomes the order's price.
  expect(trail(20_995.1, 30_000)).toMatchObject({ price: 5, trigger: 20_995 });
  // The last price dates from 0, so it still serves at 30,000 ms and is refused one millisecond
  // later.
  expect(trail(20_995, 30_001).error).toMatch(/cotation récente/);
  // A sell stop trails below the market, so a level above 21,000 is refused.
  expect(trail(21_005, 0).error).toMatch(/côté approprié/);
});

it('prices entries and positions from recent quotes of IBKR', () => {
  const { context, market } = openDesk(1, [], { executionQuote: { conId: 7, price: 100, time: 0 } });
  Object.assign(market, { feedReady: true, feedProvider: 'zirivez', executionMark: { price: 101, time: 1 } });
  // IBKR's own quote, dated 0, serves up to 5,000 ms. At 5,001 the feed's mark of 101 takes over,
  // and at 14,002 that one is too old as well.
  expect([5000, 5001, 14_002].map(now => ibkrEntryReference(context(), now)?.price)).toEqual([
    100,
    101,
    undefined,
  ]);
  // Valuing a position tolerates an older quote than pricing an entry: 15,000 ms instead of 5,000.
  expect([15_000, 15_001].map(now => ibkrPositionMark(context(), now))).toEqual([100, undefined]);
});

it('takes IBKR’s quote for recent under a slow clock too, and not when it is old', () => {
  // The stamp lies 8 s ahead of the local 100,000, the same lead as in the clock readings, so the
  // quote is brought back to 100,000. By 116,000 it is then 16 s old. Judged by its raw stamp it
  // would seem 8 s old and would still value the position.
  const { context, market } = openDesk(1, [], { executionQuote: { conId: 7, price: 100, time: 108_000 } });
  market.clockReadings = { second: 0, leads: Array(5).fill(8000) };
  const at = (now: number) => [ibkrEntryReference(context(), now)?.time, ibkrPositionMark(context(), now)];
  expect([at(100_000), at(116_000)]).toEqual([
    [100_000, 100],
    [undefined, undefined],
  ]);
});

it('places and moves no TP or SL while the chart looks back', async () => {
  const { desk, context, seen, sent } = openDesk(2, [target]);
  const drag = orderDrag(desk, context(), target)!;
  drag.drop(21_010, true);
  // The draft was staged before the pause, so the pause has to be checked again when it is sent.
  desk.paused = () => true;
  seen.draft!.send(click);
  const position = ibkrProtectionContext(context())!;
  await sendIbkrProtection(desk, position, { stop: 20_980 }, () => true);
  const entry = { side: 'BUY', type: 'MKT', quantity: 1, price: null, limit: null } as const;
  await submitProtectedEntry(desk, entry, [{ tag: 'SL1', value: 10, unit: 'points' }], () => true);
  // The three ways to the broker are covered together: moving a level, protecting a position, and
  // entering with a stop attached.
  expect([sent.move, sent.protect, sent.place].map(call => call.mock.calls.length)).toEqual([0, 0, 0]);
  expect(seen.results[0].text).toContain('Reviens au graphique actuel');
});
