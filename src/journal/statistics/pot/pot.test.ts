/*
 * Checks the POT numbers from the price ladder up to the texts of the panel. Most cases run on
 * bars built by `study`, a regular zigzag whose touches can be counted by hand, and `question`
 * wraps such a study into a complete request of which a test changes just the part it is about.
 * The expected strings are the French ones the panel shows.
 */
import { expect, test } from 'vitest';
import { inNewYork } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import { minute } from '../minutes.fixture';
import type { BiasStudy } from '../types';
import { potHorizons } from './horizons';
import { priceLadder, reachedLevels } from './ladder';
import { potLine } from './levels';
import { type PotQuestion, readPot } from './reading';
import { potSessionCases } from './session-cases';
import { parsePotSettings } from './settings';

/**
 * French number formats put no-break spaces before signs such as %. They match `\s`, so turning
 * each into a normal space lets the expectations be typed with ordinary ones.
 */
const plain = (text: string | undefined) => text?.replaceAll(/\s/g, ' ');

test.each([
  ['a fifth of the mean range', 100.1, undefined, 12, [112.5, 102.5, 97.5, 87.5]],
  ['at least one tick', 100, undefined, 0.5, [101.25, 100.25, 99.75, 98.75]],
  ['what the trader asks for', 100, 4, 12, [105, 101, 99, 95]],
] as const)('the ladder has ten steps of %s', (_, price, spacing, average, expected) => {
  // With a tick of 0.25, a fifth of 12 is 2.4, which becomes 2.5, and the price 100.1 moves to
  // 100; five steps up end at 112.5. A fifth of 0.5 is 0.1, less than a tick, so the step is 0.25.
  // A spacing of 4 ticks is 1 point whatever the average.
  const ladder = priceLadder(price, 0.25, spacing, { average, ratio: 1, band: 'normal' });
  expect([ladder.length, ladder[0], ladder[4], ladder[5], ladder[9]]).toEqual([10, ...expected]);
});

test('levels are reached by what was seen since the price was frozen', () => {
  const range = { low: 97, high: 109 };
  const level = { index: 0, price: 106 } as const;
  // The high of 109 lies 9 points from the price and the level 6, hence a progress of 9 / 6 = 1.5
  // and an overshoot of 3. The level at 96 is missing because the low stopped at 97.
  expect(reachedLevels(100, 1, range, [level, { index: 1, price: 96 }], [])).toEqual([
    { ...level, role: 'TP', progress: 1.5, overshoot: 3 },
  ]);
  // Without levels of the trader the farthest ones of the ladder count.
  const ladder = [110, 108, 104, 98, 96];
  // 110 and 96 lie outside the range, and 104 is passed over for 108. With side -1 the roles swap:
  // the level above is the stop.
  expect(reachedLevels(100, -1, range, [], ladder).map(({ price, role }) => [price, role])).toEqual([
    [108, 'SL'],
    [98, 'TP'],
  ]);
});

/** Five-minute bars of some mornings from 09:30 on that alternately rise and fall by 4 points. */
function study(days: number, barsADay = 30): BiasStudy {
  const bars: Bar[] = Array.from({ length: days * barsADay }, (_, index) => {
    // 1440 minutes a day, without leaving out weekends, so a study of 13 days has 13 mornings.
    const date = Date.UTC(2025, 2, 3) + Math.floor(index / barsADay) * 1440 * minute;
    // A close at 104 is followed by a bar down to 99.5, and a close at 100 by one up to 104.5. A
    // move of 3 points within one bar therefore goes one way, never both.
    const [o, c] = index % 2 ? [104, 100] : [100, 104];
    return { time: inNewYork(date, 570 + 5 * (index % barsADay)), o, h: 104.5, l: 99.5, c };
  });
  // The last bar is no case, since nothing follows it: 20 bars give 19 cases.
  return {
    key: '5m',
    pending: false,
    bars,
    averages: [],
    cases: [],
    maximumGap: 7.5 * minute,
    volatility: bars.map(() => ({ average: 5, ratio: 1, band: 'normal' })),
    directions: bars.map(() => 1),
    potCases: bars.slice(0, -1).map((_, index) => ({ index, direction: 1 })),
  };
}

const horizon = (value: string) => potHorizons.find(each => each.value === value)!;
/**
 * The time is NaN by default, which turns the choice by time of day off, so all comparable cases
 * count and the status names no session. The ladder runs from high to low with five levels on each
 * side of the price.
 */
const question = (change: Partial<PotQuestion> = {}): PotQuestion => ({
  study: study(5),
  label: '5 min',
  price: 100,
  frozen: false,
  side: 1,
  horizon: horizon('1'),
  ladder: [108, 106, 104, 102, 101, 99, 98, 96, 94, 92],
  levels: [],
  time: Number.NaN,
  ...change,
});

test('the answer tells both tables, which of two levels came first, and the reference between', () => {
  const levels = [
    { index: 0, price: 103 },
    { index: 1, price: 97 },
  ] as const;
  const { status, ladder, levels: rows, bracket, chances } = readPot(question({ levels }));
  expect(plain(status)).toMatch(
    /^5 min · biais haussier · volatilité clôturée 1× · 1 bougie max\. · \d+ cas · délais sur les touches, estimés/,
  );
  expect(ladder!.map(({ role }) => role)).toEqual([
    ...Array(5).fill('TP'),
    undefined,
    ...Array(5).fill('SL'),
  ]);
  // The reference row stands between the two halves and fills its five touch cells with dashes, so
  // that it is as wide as its neighbours.
  expect(ladder![5].cells).toEqual(['100,00 · Dernier', ...Array(5).fill('—')]);
  const [up, down] = chances!;
  // One of the two levels, 3 points up or 3 down, is touched within one bar in each case, so the
  // shares add up to 1 and both the undecided and the untouched share are 0 %.
  expect(up + down).toBeCloseTo(1);
  expect(rows!.map(({ cells }) => cells[0])).toEqual(['Niveau 1 · 103,00 · TP', 'Niveau 2 · 97,00 · SL']);
  expect(plain(bracket)).toMatch(/^TP avant SL .+ · SL avant TP .+ · Ordre indéterminé .+ 0 % .+touché 0 %/);
  // Two levels above the price make no pair of target and stop, so the text starts with the
  // undecided share.
  const sameSide = [levels[0], { index: 1, price: 104 }] as const;
  expect(readPot(question({ levels: sameSide })).bracket).toMatch(/^Ordre indéterminé/);
});

// In the order of the checks in `readPot`: a pending study, a deadline of 15 minutes on bars of an
// hour, no ladder, and 19 cases where 25 are needed.
test.each([
  [{ study: { ...study(5), pending: true } }, 'Calcul des cas comparables…'],
  [
    { study: { ...study(5), key: '1h' }, horizon: horizon('time:15') },
    'Pour ce délai maximal, sélectionne une unité d’analyse plus courte.',
  ],
  [{ ladder: [] }, 'Historique des prix, du biais et de la volatilité requis.'],
  [{ study: study(1, 20) }, /historique comparable insuffisant \(19\/25\)$/],
] as const)('what it lacks is said: %o', (change, status) => {
  const reading = readPot(question(change));
  expect(reading.status).toMatch(status);
  expect(reading.ladder).toBeUndefined();
});

test('cases of this quarter of an hour go before those of the session', () => {
  // The offset is that of New York in summer time, which began on 9 March 2025.
  const at = (time: string) => Date.parse(`2025-03-10T${time}-04:00`);
  const find = (days: number, time: string) => potSessionCases(study(days), { count: 1 }, at(time));
  // The bars that close at 09:35 and 09:40.
  const soon = find(13, '09:31');
  // Two bars a morning over 13 mornings make 26 cases, just above the minimum of 25. The bar that
  // closes at 09:45 belongs to the next quarter.
  expect([soon!.label, soon!.indices!.size]).toEqual(['après l’ouverture NY de 9 h 30', 26]);
  // Five mornings give 10 cases for the quarter, too few, so the larger group of the session
  // answers.
  expect(find(5, '09:31')!.indices!.size).toBeGreaterThan(25);
  // When neither group is large enough, the count is that of the quarter, and no indices are
  // given.
  expect(find(1, '09:31')).toEqual({ label: 'après l’ouverture NY de 9 h 30', count: 2 });
  expect(find(13, '17:30')).toBeUndefined();
  expect(potSessionCases({ ...study(13), key: '1d' }, { count: 1 }, at('09:31'))).toBeUndefined();
});

test('a level is a target or a stop by its side, and stored choices count only when sound', () => {
  const level = { index: 0, price: 103 } as const;
  expect([1, -1].map(side => plain(potLine(level, 100, side, 0.5).tag))).toEqual([
    'TP POT 50 %',
    'SL POT 50 %',
  ]);
  // A level at the price itself is neither target nor stop, and without a chance the tag is just
  // its name.
  expect(potLine(level, 103, 1, undefined)).toMatchObject({ tag: 'POT 1', label: 'POT 1 · 103,00' });
  const wrong = { frame: 'tick', horizon: 'time:16', side: '1', spacing: '0', enabled: 1, showChart: 0 };
  // Each value fails in its own way: an unknown frame and horizon, a side given as text, a spacing
  // of zero, and numbers where booleans are required.
  expect(parsePotSettings(wrong)).toEqual(parsePotSettings(undefined));
  const sound = { frame: '1h', horizon: 'time:60', side: -1, spacing: '8', enabled: true, showChart: false };
  expect(parsePotSettings(sound)).toEqual(sound);
});
