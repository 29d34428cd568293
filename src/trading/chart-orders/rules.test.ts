import { describe, expect, it, vi } from 'vitest';
import { chartEntryTargetLevels, placeChartEntryTarget } from './entry-bracket';
import { chartOrderChoices, choiceName } from './menu/order-choices';
import { optionPanePlace, typePanePlace } from './menu/pane-places';
import { nearestDrag } from './pick';
import { lineEstimate } from './rows/exit-estimate';
import { layoutOrderLineControls } from './rows/row-layout';
import { createOrderState } from './state';
import type { ChartDraft, ChartVenue, EntryBracket, OrderLevel } from './types';
import { createVenues } from './venues';

/**
 * One point is 4 ticks of 0.25, worth 4 × 0.5 = 2 dollars per contract. The tick and dollar
 * results below rest on this.
 */
const contract = { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 };
const click = new Event('click');

function level(id: string, price: number, more?: Partial<OrderLevel>): OrderLevel {
  // The drag carries the level's own id, which lets the grabbing test tell which line was picked.
  const drag = () => ({ price, lineId: id, drop() {} });
  return { id, role: 'order', kind: 'replay-order', label: id, color: '', price, drag, ...more };
}

function desk() {
  const world = { scope: 'first account', said: '' };
  // The state asks nothing of a venue but its scope. It is read from `world` at each call, so
  // assigning `world.scope` is enough to switch accounts.
  const venue = { scope: () => world.scope } as ChartVenue;
  const state = createOrderState({
    venue: () => venue,
    say: text => {
      world.said = text;
    },
    visualBracket: () => false,
    requestChart() {},
    closeMenu() {},
    hideConfirmationBar() {},
  });
  const send = vi.fn();
  const draft = (bracket?: EntryBracket): ChartDraft => ({
    price: 100,
    side: 'buy',
    line: { label: '', tag: '' },
    confirm: { text: '', enabled: true },
    bracket,
    withBracket: draft,
    send,
  });
  return { world, state, send, draft };
}

// Below the market a limit buys and a stop sells; above it, the reverse. At exactly 100 both sides
// are offered for each type.
it.each([
  ['replay', 99, 'Limit Buy, Stop Sell, Stop Limit Sell'],
  ['replay', 100, 'Limit Buy, Limit Sell, Stop Buy, Stop Sell, Stop Limit Buy, Stop Limit Sell'],
  ['zirivez', 101, 'Limit Sell, Stop Buy, Trailing Stop Buy, Join Bid Buy, Join Ask Sell'],
  ['relay', 99, 'Limit Buy, Stop Sell, Stop Limit Sell, Trailing Stop Sell, Join Bid Buy, Join Ask Sell'],
] as const)('offers at %s for a click at %d with the market at 100: %s', (family, price, names) => {
  expect(chartOrderChoices(price, 100, family).map(choiceName).join(', ')).toBe(
    `Market Buy, Market Sell, ${names}`,
  );
});

it('puts both panes of the menu side by side on a narrow chart', () => {
  const [pane, chart] = [
    { width: 170, height: 200 },
    { width: 350, height: 300 },
  ];
  // The top is held to 300 - 200 = 100 and the left to 350 - 170 = 180, so the pane doesn't leave
  // the chart.
  expect(typePanePlace(100, 280, pane, chart)).toEqual({ left: 0, top: 100 });
  expect(typePanePlace(340, 0, pane, chart).left).toBe(180);
  // To the right of a pane at 180 there is no room left, so the second goes to its left: 180 - 170
  // = 10.
  expect(optionPanePlace({ left: 180, width: 170 }, 250, pane, chart)).toEqual({ left: 10, top: 100 });
});

it('never answers a live venue during a replay, and puts a group before the account', () => {
  let replaying = false;
  const venues = createVenues(() => replaying);
  // The group is added last and still comes first, because the register sorts at each addition.
  for (const id of ['zirivez', 'group'] as const) venues.add({ id, active: () => true } as ChartVenue);
  expect([venues.active()?.id, venues.account()?.id]).toEqual(['group', 'zirivez']);
  replaying = true;
  expect([venues.active(), venues.account()]).toEqual([undefined, undefined]);
});

describe('a draft', () => {
  it('leaves once, however often it is confirmed', () => {
    const { state, send, draft } = desk();
    // The first staging finds no owner yet, so it takes over the venue and scope before storing
    // the draft. The confirmation then sees an unchanged scope.
    state.stage(draft());
    state.confirm(click);
    state.confirm(click);
    expect(send).toHaveBeenCalledOnce();
  });

  it('does not leave for an account that was chosen after it, even before the chart is redrawn', () => {
    const { world, state, send, draft } = desk();
    state.stage(draft());
    world.scope = 'second account';
    // Confirming compares the scope itself: the mismatch drops the draft and returns before
    // `send`.
    state.confirm(click);
    expect(send).not.toHaveBeenCalled();
    expect(state.draft()).toBeUndefined();
  });

  it('keeps a moved level as ticks and refuses one on the wrong side of the entry', () => {
    const { world, state, draft } = desk();
    const order = { side: 'buy', type: 'market', quantity: 3 } as const;
    const levels = [{ tag: 'TP2', value: 20, unit: 'points' } as const];
    state.stage(draft({ order, price: 100, levels, contract, explicit: true }));
    // Reads the staged bracket anew at each call, so a second placement builds on the result of
    // the first.
    const place = (tag: string, price: number) =>
      placeChartEntryTarget(state, state.draft()!.bracket!, tag, price);
    // A stop exactly at the entry is refused too: for a buy it must lie strictly below 100.
    place('SL1', 100);
    expect(world.said).toBe('SL1 doit être au-dessous du prix de l’entrée.');
    place('TP1', 110);
    // 110 - 100 is 10 points, and 10 / 0.25 = 40 ticks. TP1 comes before TP2 although it was
    // placed later.
    expect(state.draft()?.bracket?.levels[0]).toEqual({ tag: 'TP1', value: 40, unit: 'ticks' });
    // Three contracts over two targets give 2 and 1, the odd one going to the first. TP2 keeps its
    // 20 points: 100 + 20 = 120.
    expect(chartEntryTargetLevels(state.draft()!.bracket!)).toEqual([
      { tag: 'TP1', price: 110, quantity: 2 },
      { tag: 'TP2', price: 120, quantity: 1 },
    ]);
  });
});

const members = { label: '', placeholder: '', choices: [] };

it.each([
  ['nothing beyond eight pixels', [level('a', 109)], undefined],
  ['the later of two orders', [level('a', 104), level('b', 96)], 'b'],
  ['an order before a target', [level('a', 104), level('b', 96, { role: 'local' })], 'a'],
  ['a nearer target', [level('a', 104), level('b', 97, { role: 'local' })], 'b'],
  ['past a line that cannot move', [level('a', 104), level('b', 100, { drag: undefined })], 'a'],
  ['nothing behind several orders on one line', [level('a', 104), level('b', 100, { members })], undefined],
])('grabs %s', (_name, levels, id) => {
  // One unit of price counts as one pixel here, so 109 is nine pixels away and out of reach, while
  // 104 and 96 tie at four.
  expect(nearestDrag(levels, { price: 100, distanceFrom: price => Math.abs(price - 100) })?.lineId).toBe(id);
});

it('stacks rows inside the plot, each pointing at its price', () => {
  const rows = [99, 98].map(y => ({ y, height: 20 }));
  // The first row ends at the plot's bottom, 80 + 20 = 100; the next sits 4 pixels above it, at 80
  // - 4 - 20 = 56. Each leader starts at mid-row and reaches the price: 80 + 10 + 9 = 99 and 56 +
  // 10 + 32 = 98.
  expect(layoutOrderLineControls(rows, { top: 0, bottom: 100 })).toEqual([
    { top: 80, leaderTop: 10, leaderHeight: 9 },
    { top: 56, leaderTop: 10, leaderHeight: 32 },
  ]);
  const inLowPlot = layoutOrderLineControls(rows, { top: 10, bottom: 30 });
  // Only one row fits between 10 and 30. The stack then starts at the plot's top and runs over its
  // bottom: 10 + 20 + 4 = 34.
  expect(inLowPlot.map(({ top }) => top)).toEqual([34, 10]);
});

it('estimates only the contracts that a line closes', () => {
  const exit = { quantity: 2, position: { quantity: -2, average: 100 }, contract, since: 'average' } as const;
  // The line holds 3 contracts but closes 2 of a short from 100: 10 points × 2 dollars × 2 = 40,
  // where counting all 3 would give 60.
  const line = level('a', 90, { contracts: { count: 3 }, exit });
  expect(lineEstimate(line)).toMatchObject({
    text: '2 ct fermés · +40,00 $ US brut · +10,00 pts · +10,00 %',
    tone: 'positive',
  });
  // At the average price only the costs remain: (0.5 + 0.72) × 2 contracts = 2.44. The tone
  // follows that net loss, not the zero points.
  const costs = { commission: 0.5, fee: 0.72 };
  expect(lineEstimate(level('a', 100, { exit: { ...exit, costs } }))).toMatchObject({
    text: '-2,44 $ US · 0,00 pts · 0,00 %',
    tone: 'negative',
  });
});
