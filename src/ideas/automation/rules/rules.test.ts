/*
 * Checks the rules with plain numbers: settings, calibration, sizing, the account to size for, and
 * news against the bias. The shared `idea` risks 10 points to win 15; with `mnq` at 0.5 per tick
 * of 0.25, a contract risks 20 before costs. Calibration, sizing and scope use the default
 * settings, so a changed default can move the expected results.
 */
import { expect, test } from 'vitest';
import { positionSizingDefaults } from '../../../journal/sizing/settings';
import { minute } from '../../../market-time/time/clock';
import type { HeldPosition } from '../../accounts/types';
import { mnq, sampleOf } from '../market.fixture';
import { selectCalibratedTrade } from './calibration';
import { majorNews, potentialNewsShift } from './news-shift';
import { type ProposalScope, resolveAutomationScope } from './scope';
import { automationDefaults, automationSettings, typedHorizons } from './settings';
import { sizeCalibratedTrade } from './sizing';

const idea = { side: 1 as const, entry: 100, stop: 90, target: 115, durationMs: minute };
const account = { key: 'a', label: 'A', equity: 50_000, cushion: 2000 };

test('settings keep only what is within their bounds', () => {
  // The repeated 5 and the 300 drop out and the rest is sorted, 2.9 is cut to 2, while the text
  // '45' and the ratio 9 fall back to their defaults.
  const read = automationSettings({ horizons: [240, 5, 5, 300], interval: '45', maxContracts: 2.9, rr: 9 });
  expect(read).toEqual({ ...automationDefaults, horizons: [5, 240], maxContracts: 2 });
  // Typed text is stricter than stored settings: one wrong part refuses the whole list.
  expect(['5;10 15', '0', '5, x', ''].map(typedHorizons)).toEqual([
    [5, 10, 15],
    undefined,
    undefined,
    undefined,
  ]);
});

// The counts are tested apart from the results: 49 of 49 and 29 of 29 are perfect but too few. For
// the advantage, 70 of 120 isn't enough, while 78 of 120 gets as far as the control.
test.each<[string, [number, number], [number, number]]>([
  ['Calibrage : au moins 50', [49, 49], [80, 100]],
  ['Aucun avantage suffisant', [70, 120], [80, 100]],
  ['Contrôle depuis 2024 : au moins 30', [78, 120], [29, 29]],
])('calibration refuses: %s', (text, training, control) => {
  const result = selectCalibratedTrade(
    [{ idea, sample: sampleOf(training, control) }],
    mnq,
    automationDefaults,
  );
  expect(result).toEqual({ reason: expect.stringContaining(text) });
});

test('the control never chooses another pair', () => {
  const second = { idea, sample: sampleOf([78, 120], [80, 100]) };
  // Better on the older cases (100 of 120 against 78) but weak on the newer ones (40 of 100). It
  // wins the choice and is then refused, and `second`, which passes alone, must not take its
  // place.
  const best = { idea, sample: sampleOf([100, 120], [40, 100]) };
  expect(selectCalibratedTrade([second], mnq, automationDefaults)).toHaveProperty('validation');
  expect(selectCalibratedTrade([second, best], mnq, automationDefaults)).toHaveProperty('reason');
});

const winning = { quantity: 1, average: 95, stop: 92 };
const occupied = { error: 'Occupé', errorKind: 'occupied' as const };

// Three quarters of 5 % of 2000 is 75, enough for three contracts at 20 before costs; half the
// cushion leaves 37.5, enough for one. A working order stops a first entry but not an addition to
// a winner, whereas a blocked account stops both.
test.each<[string, Partial<ProposalScope>, HeldPosition, number]>([
  ['three quarters of 5 % of the cushion', {}, {}, 3],
  ['a smaller cushion', { cushion: 1000 }, {}, 1],
  ['a smaller equity', { equity: 24_000 }, {}, 2],
  ['the cap of the account', { contracts: 2 }, {}, 2],
  ['an unknown cushion', { cushion: undefined }, {}, 0],
  ['an unknown equity', { equity: undefined }, {}, 0],
  ['no margin', { availableMargin: 0 }, {}, 0],
  ['a working order', occupied, {}, 0],
  ['one more on a protected winner', occupied, winning, 1],
  ['a blocked account with a winner', { error: 'Limite', errorKind: 'blocked' }, winning, 0],
  ['a winner whose stop takes the budget', {}, { ...winning, stop: 70 }, 0],
  ['a winner without a stop', {}, { ...winning, stop: undefined }, 0],
  ['a loser', {}, { ...winning, average: 101 }, 0],
  ['a full position', {}, { quantity: 3, average: 95, stop: 99 }, 0],
])('sizes %s', (_, scope, position, quantity) => {
  // The low end lies well above break-even and is the same for each row, so only account and
  // position make the difference.
  const control = { interval: { low: 0.6, high: 1 }, breakEven: 0.45 };
  const sizing = sizeCalibratedTrade(
    idea,
    mnq,
    { ...account, ...scope },
    control,
    position,
    automationDefaults,
  );
  expect(sizing.quantity).toBe(quantity);
});

// A typed drawdown of 1500 replaces a cushion of 2000, one of 9000 doesn't. The typed size of
// 80,000 counts only where no account is given, and the result is then marked as simulated.
test.each([
  [account, 1500, { cushion: 1500, drawdownConditional: false }],
  [account, 9000, { cushion: 2000, manualDrawdownUsed: false }],
  [{ ...account, cushion: undefined }, 1500, { equity: 50_000, drawdownConditional: true }],
  [undefined, 1500, { equity: 80_000, simulated: true }],
])('typed figures only tighten an account (%#)', (given, manualAvailableDrawdown, expected) => {
  const typed = { mode: 'custom' as const, accountSize: 80_000, manualAvailableDrawdown };
  const { scope } = resolveAutomationScope(
    given,
    { ...positionSizingDefaults, ...typed },
    automationDefaults,
  );
  expect(scope).toMatchObject(expected);
});

test('a news shift is confirmed by the closes after it, and followed once the bias has turned', () => {
  const bar = (at: number, o: number, c: number) => ({ time: at * minute, o, c, h: o, l: c });
  const item = { key: 'cpi', title: 'CPI', time: 5 * minute, direction: -1, points: -6 };
  // Six points are too few for an unverified item, which needs 8, but enough for a verified one,
  // which needs 5.
  expect(majorNews([item], [], 10 * minute)).toEqual([]);
  const news = majorNews([{ ...item, verified: true }], [], 10 * minute);
  // The bar of minute 4 ends just as the news arrive at minute 5, so its close of 100 is the
  // reference. The fall to 97 is 3 points: exactly half an ATR of 6, but less than half of 7.
  const bars = [bar(4, 101, 100), bar(8, 99, 98), bar(9, 98, 97)];
  const market = { planDirection: 1, bars, fiveBars: [bar(5, 100, 97)], atr: () => 6 };
  const shift = potentialNewsShift(news, market);
  expect(shift).toMatchObject({ confirmed: true, reference: 100 });
  expect(potentialNewsShift(news, { ...market, atr: () => 7 })?.confirmed).toBe(false);
  // This five-minute bar falls too, but it began before the news and so proves no reaction.
  expect(potentialNewsShift(news, { ...market, fiveBars: [bar(0, 105, 100)] })?.confirmed).toBe(false);
  expect(potentialNewsShift(news, { ...market, planDirection: -1 })).toBeUndefined();
  // The bias now agrees with the news, so only the same time and title as in `shift` keep them
  // followed.
  expect(potentialNewsShift(news, { ...market, planDirection: -1 }, shift)).toEqual(shift);
});
