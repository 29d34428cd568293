/*
 * Checks what is said and drawn about a unit: the projection over five bars, the age and move of
 * its trend, and the forming candle. The tests share one steadily rising series and one study
 * built on it, so each expected price, share and count can be worked out by hand. Each test then
 * changes only the sample, the study, the price or the moment that it is about.
 */
import { expect, test } from 'vitest';
import type { Bar } from '../../market-time/types';
import type { JournalRow } from '../types';
import { archiveReading, forecastForVoice, projectionScenarios } from './forecast-cue';
import { minute, start } from './minutes.fixture';
import { shownProjection } from './projection/projection-plan';
import { formingCandleForVoice, trendCue } from './trend-cue';
import type { BiasStudy, ContinuationForecast } from './types';

/**
 * Each bar opens at the close before it and ends 2 points higher. Within five bars of a close the
 * price thus gets 11 points above it, but never more than 1 below, which decides the touch chances
 * further down. The last bar closes at 20,080, 200 minutes after the start.
 */
const bars: Bar[] = Array.from({ length: 40 }, (_, index) => {
  const o = 20_000 + 2 * index;
  return { time: start + 5 * index * minute, o, h: o + 3, l: o - 1, c: o + 2 };
});

/** Five-minute bars that rise; the bias has held for the last three of them. */
const study = (change: Partial<BiasStudy> = {}): BiasStudy => ({
  key: '5m',
  pending: false,
  bars,
  averages: [],
  volatility: bars.map(() => ({ average: 4, ratio: 1, band: 'normal' })),
  directions: bars.map(() => 1),
  potCases: bars.slice(0, -1).map((_, index) => ({ index, direction: 1 })),
  cases: [],
  regime: { direction: 1, age: 3, group: '1–4', alignment: 'absent' },
  ...change,
});

/**
 * Changes are fractions of the price, the same at each of the five bars.
 */
const flatPath = (change: number) => Array(5).fill(change);
const sample: ContinuationForecast = {
  direction: 1,
  total: 25,
  counts: { continuation: 12, correction: 7, reversal: 4, other: 2 },
  paths: [flatPath(-0.00021), flatPath(0), flatPath(0.0005)],
};
/**
 * French number formats contain non-breaking spaces, which would make a comparison with typed text
 * fail.
 */
const plain = (text: string | undefined) => text?.replaceAll(/\s/g, ' ');

// The price lies off the grid on purpose: 20,080.1 must first become the anchor 20,080.
test('a projection tells its shares, its paths on the tick grid and how often they were reached', () => {
  const time = start + 200 * minute;
  const { text, visual, signature } = forecastForVoice(study(), '5 min', 20_080.1, 0.25, { sample, time })!;
  const { forecast } = visual;
  // The counts 12, 7, 4 and 2 out of 25 cases.
  expect(forecast.scenarios!.map(({ frequency }) => frequency)).toEqual([0.48, 0.28, 0.16, 0.08]);
  expect(forecast).toMatchObject({
    anchor: 20_080,
    asOf: time,
    horizonMs: 25 * minute,
    sampleSize: 25,
    title: 'Projection · 5 min · 5 prochaines bougies (25 min)',
  });
  // The low path falls by 4.22 points from the anchor to 20,075.78, and the nearest tick is
  // 20,075.75. Counted from the unrounded 20,080.1 it would end at 20,076, so this also proves
  // that the anchor is rounded first. The high path gives 20,090.04, hence 20,090.
  expect(forecast.paths!.map(path => path[4])).toEqual([20_075.75, 20_080, 20_090]);
  // In a market that always rises the lower end is never touched; an end at the price itself can't be counted.
  expect(forecast.touchProbabilities!.map(({ probability }) => probability)).toEqual([0, undefined, 1]);
  // The 35 cases are not the 25 of the sample: of the 39 in potCases, only those at indexes 0 to
  // 34 have five bars after them.
  expect(plain(forecast.potSummary)).toBe(
    'POT des cibles sur 5 bougies : Bas P10 20 075,75 · 0,00 % | Central P50 20 080,00 · non chiffré | ' +
      'Haut P90 20 090,00 · 100,00 % · historique chargé, 35 cas comparables (minimum 25)',
  );
  expect(plain(text)).toContain(
    'Sur les 5 prochaines bougies, d’après 25 cas comparables de l’historique chargé. Continuation haussière, 48,00 pour cent.',
  );
  // Last bar, total and counts make up the signature, so a new bar or another count changes it.
  expect(signature).toBe(`${bars[39].time}:25:12:7:4:2`);
  // The end is exclusive: exactly 25 minutes after asOf the projection is gone.
  const isShown = (at: number) => shownProjection(undefined, forecast, at) !== undefined;
  expect([isShown(time), shownProjection({ forecast }, undefined, time + 25 * minute)]).toEqual([
    true,
    undefined,
  ]);
});

test('too few cases make no paths, and a missing price no projection', () => {
  // One case below the minimum of 25.
  const few = { ...sample, total: 24, paths: undefined };
  const forecast = (price: number) =>
    forecastForVoice(study(), '5 min', price, 0.25, { sample: few, time: 0 });
  expect(forecast(0)).toBeUndefined();
  expect(forecast(20_080)).toMatchObject({
    text: 'Projection à 5 bougies. Historique comparable insuffisant.',
    visual: { forecast: { summary: 'Historique insuffisant · 24/25 cas comparables', paths: undefined } },
  });
  expect(forecast(20_080)!.visual.forecast).toMatchObject({ scenarios: undefined, potSummary: undefined });
  // In a falling trend the correction and the reversal point up. The adjective follows the gender
  // of its noun, hence "haussière" beside "haussier".
  expect(projectionScenarios(-1).map(({ label }) => label)).toEqual([
    ...['Continuation baissière', 'Correction haussière', 'Retournement haussier', 'Autres cas'],
  ]);
});

test('the trend is told with its age and its move, the next bar only where no projection tells more', () => {
  const row = { label: '5 min' };
  const results = { total: 25, continued: 15 } as Parameters<typeof trendCue>[2];
  const cue = trendCue(study(), row, results, false)!;
  // The third bar from the end opened at 20,074 and the last closed at 20,080: 6 points, or 0.03
  // per cent.
  expect(plain(cue.trendText)).toBe(
    'Biais technique haussier depuis 3 bougies, soit 15 minutes. ' +
      'Variation depuis l’ouverture de sa première bougie, plus 6 points, soit plus 0,03 pour cent.',
  );
  expect(plain(cue.futureText)).toBe(
    'Continuation à la prochaine bougie, 60,00 pour cent sur 25 cas historiques comparables.',
  );
  expect(cue.pieces).toHaveLength(2);
  // The last argument says that a projection is told, which silences the sentence on the next bar.
  // So does a pending study, whereas a finished one without results says that the history is too
  // short.
  expect(trendCue(study(), row, results, true)!.futureText).toBeUndefined();
  expect(trendCue(study({ pending: true }), row, undefined, false)!.futureText).toBeUndefined();
  // A limited age is only a lower bound, which the text must tell with "au moins".
  const old = { direction: -1, age: 31, limited: true, group: '31+', alignment: 'mixed' } as const;
  expect(trendCue(study({ regime: old }), row, undefined, false)).toMatchObject({
    trendText: expect.stringContaining('baissier depuis au moins 31 bougies'),
    futureText: 'Historique insuffisant pour estimer la continuation à la prochaine bougie.',
  });
});

test('the forming candle is read at the price, and only while it is newer than the closed ones', () => {
  const row: JournalRow = { key: '5m', label: '5 min', levels: [], direction: 1 };
  const current = { time: start + 200 * minute, o: 20_080, h: 20_082, l: 20_070, c: 20_081 };
  // The candle's own close of 20,081 is above its open, but the price of 20,072 is below it. The
  // -1 in the signature shows that the price decides.
  const cue = formingCandleForVoice(row, { current }, bars, 20_072)!;
  expect(cue.signature).toBe(`${current.time}:-1:1`);
  expect(cue.visual).toMatchObject({ candle: current, candleAlignment: undefined, fitLevels: true });
  expect(cue.text).toContain('contre-courant de la tendance haussière');
  // The last closed bar, passed as the current one, is not newer than the history and gives no
  // cue.
  expect(formingCandleForVoice(row, { current: bars[39] }, bars, 20_072)).toBeUndefined();
});

test('a live Nasdaq future is projected from now, any other market from its last close', () => {
  // Far beyond the last close, so that the two possible starting times can't be confused.
  const now = start + 100_000 * minute;
  const isFromNow = (nasdaq: boolean, replay: boolean) => {
    const reading = archiveReading({ nasdaq, replay, now }, study());
    return forecastForVoice(study(), '5 min', 20_080, 0.25, reading)!.visual.forecast.asOf === now;
  };
  expect([isFromNow(true, false), isFromNow(true, true), isFromNow(false, false)]).toEqual([
    true,
    false,
    false,
  ]);
});
