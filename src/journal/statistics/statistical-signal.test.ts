/*
 * Checks when statisticalSignal gives a BUY or a SELL, with which levels, and which sentence
 * reversalText picks. A rising bias with 100 cases and a bar that has just closed form a base that
 * yields a BUY; each row changes one or two values of it, so a different result comes from those
 * values alone.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import { type SignalMoment, statisticalSignal } from './chart-signal';
import { minute, start } from './minutes.fixture';
import { type ComparedBias, reversalText } from './reversal-potential';
import type { BiasCase } from './types';

/** Bars that went 4 points with the trend; the older ones also 1 against it, which sets the stop. */
const cases = Array.from({ length: 100 }, (_, index) => ({
  up: 4,
  down: index < 60 ? 1 : 0.5,
  change: 3,
})) as unknown as BiasCase[];
/**
 * The frequency is set by hand and must fit 40 of 100, as nothing here derives it.
 */
const rising: ComparedBias = { key: '5m', direction: 1, cases, reversed: 40, frequency: 0.4, pending: false };

const bar: Bar = { time: start, o: 99, h: 101, l: 98, c: 100 };
const end = start + 5 * minute;
/**
 * The moment is the very close of the bar, the first at which a signal may stand, and the price
 * lies between the stop at 99 and the target at 104.
 */
const moment: SignalMoment = {
  direction: 1,
  tired: false,
  history: [bar],
  price: 100.5,
  tickSize: 0.25,
  now: end,
};
const read = (compared: Partial<ComparedBias>, change: Partial<SignalMoment> = {}) =>
  statisticalSignal({ ...rising, ...compared }, { ...moment, ...change });

test('a signal stands at the last close, with the levels that held up and its record', () => {
  const signal = read({})!;
  // The close of 100 is the entry, not the price of 100.5. The 60 older cases went 1 against the
  // trend, hence the stop at 99. The 40 later ones went only 0.5 against it and reached 4, hence
  // 40/40 in validation. The time is the last millisecond of the bar.
  expect(signal).toMatchObject({ side: 'buy', time: end - 1, entry: 100, stop: 99, target: 104 });
  expect(signal.statsDetails.replaceAll(/\s/g, ' ')).toBe(
    'Référence 100,00 · TP 104,00 · SL 99,00 · TP avant SL 100,00 % (40/40 en validation, avant frais)',
  );
});

// The rows sit right at the limits: a signal lives from the close of its bar to one millisecond
// before the next close, touching the stop or the target already ends it, and 0.549 is just below
// the frequency of 0.55 that turns a tired bias.
test.each([
  ['the studied history is incomplete', { pending: true }, {}, undefined],
  ['its bar has not closed', {}, { now: end - 1 }, undefined],
  ['it is one bar old', {}, { now: end + 5 * minute }, undefined],
  ['its last moment', {}, { now: end + 5 * minute - 1 }, 'buy'],
  ['the price is at the stop', {}, { price: 99 }, undefined],
  ['the price is at the target', {}, { price: 104 }, undefined],
  ['the unit leans the other way', { direction: -1 }, {}, undefined],
  ['the unit leans the other way but turns', { direction: -1, turn: 1 }, {}, 'buy'],
  ['a tired bias that seldom turns', { frequency: 0.549, turn: -1 }, { tired: true }, 'buy'],
] as const)('%s', (_, compared, change, side) => {
  expect(read(compared, change)?.side).toBe(side);
});

test('a tired bias that often turns speaks for the other side once a bar does', () => {
  // The cases mirrored: 4 points down and at most 1 up, so a SELL from 100 has its stop at 101 and
  // its target at 96.
  const falling = cases.map(each => ({ ...each, up: each.down, down: 4, change: -3 }));
  const turning = { cases: falling, frequency: 0.55 };
  expect(read({ ...turning, turn: -1 }, { tired: true })).toMatchObject({
    side: 'sell',
    stop: 101,
    target: 96,
  });
  // Without an active turn, a last bar that falls from 100.25 to 100 is enough. The usual bar
  // rises, so the next line expects no signal at all.
  expect(read(turning, { tired: true, history: [{ ...bar, o: 100.25 }] })?.side).toBe('sell');
  expect(read(turning, { tired: true })).toBeUndefined();
});

// The order of the checks matters: a unit that leans the other way is told as such although its
// frequency is known, and a pending count comes before a short history. The last row has one case
// fewer than the minimum of 25.
test.each([
  [{ direction: undefined }, 'Revirement · pas de biais comparable sur 5 min.'],
  [
    { direction: -1 },
    'Potentiel de revirement baissier · biais de l’unité différent du consensus · Prochaine bougie · 5 min',
  ],
  [{}, 'Potentiel de revirement baissier · 40,00 % observé (40/100) · Prochaine bougie · 5 min'],
  [{ frequency: undefined, pending: true }, 'Calcul des cas comparables… · Prochaine bougie · 5 min'],
  [
    { frequency: undefined, cases: cases.slice(0, 24) },
    'Revirement · historique insuffisant (24/25) · Prochaine bougie · 5 min',
  ],
])('the reversal potential of a rising plan: %o', (change, text) => {
  expect(reversalText(1, { ...rising, ...change }).replaceAll(/\s/g, ' ')).toBe(text);
});
