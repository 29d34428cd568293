/*
 * Pins the French wording, spoken and shown, and the tones that go with it. Many expected strings
 * are exact, in places down to the non-breaking space before a percent sign, so a change in a
 * shared number format shows up here. The readings are small literals that hold little more than
 * the tested case needs.
 */
import { expect, test } from 'vitest';
import type { PriceImpulse } from '../readings/price-impulse';
import { spokenCandle, spokenDuration, spokenMove, voiceLevels } from './spoken-forms';
import { activity, extremesText, formatRatio, journalConfluenceDetail, journalPriceImpulse } from './texts';
import { extremesTone } from './tones';
import { timeframeConfluence } from './unit-confluence';
import { barVolatilityLabel } from './volatility-label';

// The first percentage is 100 × 12.5 / 20,000 = 0.0625, spoken as 0,06. A base of 0 or none drops
// the second half, a zero move has no side word, and the plural starts above 1.
test.each([
  [-12.5, 20_000, true, 'moins 12,5 points, soit moins 0,06 pour cent'],
  [1, 0, false, '1 point'],
  [1.25, undefined, true, 'plus 1,25 points'],
  [0, 100, true, '0 point, soit 0,00 pour cent'],
])('a move of %s on %s is spoken', (points, base, signed, spoken) => {
  expect(spokenMove(points, base, signed)).toBe(spoken);
});

// 90,061 seconds are one day, hour, minute and second, of which the first two parts are kept.
// Empty parts don't use up a place: 86,460 seconds go from the day straight to the minute.
test.each([
  [90_061_000, '1 jour et 1 heure'],
  [86_460_000, '1 jour et 1 minute'],
  [7_200_000, '2 heures'],
  [999, ''],
  [Number.NaN, ''],
])('%s ms are spoken', (ms, spoken) => expect(spokenDuration(ms)).toBe(spoken));

test('a gain is "plus" on both sides of the market', () => {
  const levels = [
    { tag: 'TP 1', price: 19_975 },
    { tag: 'SL 1', price: 20_010 },
  ];
  // With direction -1 the target gives (19,975 − 20,000) × -1 = 25 points, or 0.125 % of the
  // entry; the stop gives -10.
  expect(voiceLevels(levels, 20_000, -1)).toMatchObject([
    { distance: 'plus 25 points, soit plus 0,13 pour cent', distanceLabel: '+25 pts (+0,13\u00a0%)' },
    { distance: 'moins 10 points, soit moins 0,05 pour cent' },
  ]);
  // Asks for the same array, not an equal copy: without an entry above zero nothing is added.
  expect(voiceLevels(levels, 0, 1)).toBe(levels);
});

test('a candle is told against its trend', () => {
  const candle = { side: -1, body: -4, trend: 1, forming: false, divergent: true, retracement: 0.25 };
  const bar = { time: 0, o: 100, h: 101, l: 95, c: 96 };
  expect(spokenCandle(candle, bar)).toBe(
    'La dernière bougie clôturée. Variation moins 4 points, soit moins 4,00 pour cent. Volatilité haut-bas 6 points, soit 6,00 pour cent. Elle va à contre-courant de la tendance haussière. Retrait d’environ 25,00 pour cent du mouvement récent.',
  );
  expect(spokenCandle({ side: 0, body: 0, forming: true, divergent: false })).toBe(
    'La bougie en cours est neutre.',
  );
  expect(barVolatilityLabel(bar)).toBe('Volatilité H–L · 6,00 pts · 6,00\u00a0%');
  expect(barVolatilityLabel(bar, true)).toMatch(/, soit 6,00 pour cent\.$/);
  expect(barVolatilityLabel({ ...bar, o: 0 })).toBe('');
});

test('only what is unusual is told, and what is missing is not zero', () => {
  // The bound itself counts as unusual: 2 is told, 1.99 isn't.
  expect(activity({ label: '5 min', rangeRatio: 1.99, volumeRatio: 2 })).toBe(
    '5 min · Le volume atteint 2,0× sa moyenne.',
  );
  expect(activity({ label: '5 min' })).toBeUndefined();
  expect(formatRatio(undefined)).toBe('—');
  expect(extremesText({ oscillator: null, bands: null })).toBe('RSI — · Bollinger —');
  const stretched = { oscillator: 75, rsiSide: 1, bands: { lower: 1, upper: 2, middle: 1.5 }, bandSide: 1 };
  expect(extremesText(stretched)).toMatch(/concordants$/);
  expect(extremesTone(stretched)).toBe('bull-strong');
  expect(extremesTone({ rsiSide: 1, bandSide: -1 })).toBe('neutral');
  expect(extremesTone({ rsiSide: 0, bandSide: -1 })).toBe('bear-normal');
});

test('an impulse that began between two minutes is told as about so long', () => {
  const to = Date.UTC(2025, 2, 3, 15);
  const impulse: PriceImpulse = {
    direction: -1,
    strength: 'strong',
    points: -80.5,
    percent: -0.004,
    multiple: 3.21,
    from: to - 870_000,
    to,
    durationMs: 870_000,
    reference: 20_000,
    high: 20_000,
    low: 19_900,
    provisional: true,
  };
  // 870,000 ms are 14.5 minutes, which round to 15 and get "≈" or "environ" because they aren't
  // whole. The percentage comes in as a fraction, so -0.004 shows as -0,40.
  expect(journalPriceImpulse(impulse)).toMatchObject({
    reading: 'Impulsion baissière forte · -80,5 pts en ≈ 15 min (-0,40\u00a0%) · en cours',
    speech: 'Impulsion baissière forte, 80,5 points en environ 15 minutes, mouvement en cours.',
    tone: 'bear-strong',
  });
});

test('the units that carry an entry leave out its own', () => {
  const confluence = { key: 'last-2h', label: '2 h', direction: 1, aligned: 1, total: 3, required: 2 };
  const timeframes = [
    { key: 'last-1h', label: '1 h', direction: 1 },
    { key: '1d', label: 'Daily', direction: 0 },
  ];
  // The 4 h unit is absent from the timeframes and reads as "indisponible", unlike the daily one,
  // whose 0 is neutral. The counts 1/3 and 2/3 are taken over from the confluence.
  expect(journalConfluenceDetail(confluence, timeframes)).toBe(
    '1 h LONG · 4 h indisponible · 1 J neutre. Appuis LONG 1/3. Seuil 2/3.',
  );
  expect(journalConfluenceDetail({ ...confluence, direction: 0 }, timeframes)).toBe('');
});

test.each([
  [
    '5m',
    { '5m': 1, '1m': 1, '15m': 0 },
    'Confluence partielle · 5 min haussier · 1 min haussier · 15 min neutre',
  ],
  ['5m', { '5m': 1, '1m': 1, '15m': -1 }, 'Divergence · 5 min haussier · 1 min haussier · 15 min baissier'],
  ['5s', { '5s': -1, '10s': -1 }, 'Confluence confirmée · 5 s baissier · 10 s baissier'],
  [
    'last-24h',
    {},
    'Biais de référence sans direction confirmée · 1 J continu indisponible · 4 h continu indisponible · 2 J continu indisponible',
  ],
  ['tick', { tick: 1 }, undefined],
])('%s stands against its neighbours', (key, directions: Record<string, number>, text) => {
  const reading = timeframeConfluence(key, unit => directions[unit]);
  expect(reading?.text).toBe(text);
  // Rows with fewer than two known directions must have nothing to speak, even where a text is
  // shown, as for "last-24h".
  if (Object.keys(directions).length < 2) expect(reading?.spoken).toBeUndefined();
});
