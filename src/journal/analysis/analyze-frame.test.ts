/*
 * Checks how one chart unit is read from closed bars and a forming one, and how such readings are
 * ranked, worded and named. The tests share 250 seeded minute bars and one strongly rising forming
 * bar that starts exactly where they end. Many of them compare two routes to the same row, such as
 * a passed and a fresh analysis, so that shortcuts can't drift from the full reading. The rest fix
 * the limits in time at which a forming bar or a warning stops counting.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ReversalContext } from '../readings/reversal-context';
import { journalBiasPresentation } from '../readings/streak';
import { frameDuration } from '../unit-window';
import { frameName, horizonForChartFrame, spokenFrame } from '../units';
import { analyzeCommentaryFrame, judgeAgain } from './analyze-frame';
import { formingCandleVote } from './forming-candle-vote';
import { historyAnalysis } from './history-analysis';
import { recentArgument, strongestRecent } from './recent-argument';

const open = Date.UTC(2025, 2, 3, 15);
/**
 * The random bars get new times one minute apart, so the series has no gap and its last bar closes
 * at "end".
 */
const closed: Bar[] = randomBars(250, { seed: 3 }).map((bar, index) => ({
  ...bar,
  time: open + index * minute,
}));
const end = open + closed.length * minute;
const last = closed[closed.length - 1];
/**
 * Opens at the last close and rises by 38 within a range of 41, so its vote is clearly bullish.
 */
const current: Bar = { time: end, o: last.c, h: last.c + 40, l: last.c - 1, c: last.c + 38, v: 500 };
/**
 * Half a minute into the forming bar.
 */
const options = { time: end + minute / 2, tickSize: 0.25 };

// With a forming bar, that bar is judged against all closed ones. Without it the last closed bar
// is judged and must leave the history, or it would be measured partly against itself.
test('the judged bar is no part of its usual range', () => {
  const live = analyzeCommentaryFrame('1m', { closed, current }, current.c, undefined, options);
  expect(live).toMatchObject({ bar: current, baseline: 50, label: '1 min' });
  expect(live.range).toBe(historyAnalysis(closed).range);
  const done = analyzeCommentaryFrame('1m', { closed }, undefined, undefined, { ...options, time: end });
  expect(done.bar).toBe(last);
  expect(done.range).toBe(historyAnalysis(closed.slice(0, -1)).range);
  expect(done.reference).toBe(last.c);
});

test('the forming bar weighs only where it may', () => {
  const read = (includeProvisional: boolean) =>
    analyzeCommentaryFrame('1m', { closed, current }, current.c, undefined, {
      ...options,
      includeProvisional,
    });
  const { candlePressure, biasVotes } = read(true);
  expect(candlePressure).toMatchObject({ share: 0.25, currentOnly: false });
  // The forming bar gets a quarter of the vote and the closed ones keep the rest.
  expect(biasVotes?.candle).toBeCloseTo(0.75 * candlePressure!.closed + 0.25 * candlePressure!.live);
  const confirmed = read(false);
  expect(confirmed.candlePressure).toBeUndefined();
  // Expecting false also demands that the list exists: for a missing one the expression would give
  // undefined.
  expect(confirmed.averageCrossings?.some(({ provisional }) => provisional)).toBe(false);
  expect(confirmed.swingBreaks?.some(({ provisional }) => provisional)).toBe(false);
});

test('a row whose forming bar had no vote is judged again as if it had been read anew', () => {
  // A missing minute: only the log of the chart reads the forming bar alone.
  const source = { closed, current: { ...current, time: end + minute } };
  // The forming bar now starts a minute late, so this is again half a minute into it.
  const later = { ...options, time: end + 1.5 * minute };
  const row = analyzeCommentaryFrame('1m', source, current.c, undefined, later);
  expect(row.candlePressure).toBeUndefined();
  const log = { ...later, chartBiasLog: true };
  const again = judgeAgain(row, source, log);
  expect(again.candlePressure).toMatchObject({ currentOnly: true });
  // The strings also compare the order of the keys, but leave out properties that are undefined.
  expect(JSON.stringify(again)).toBe(
    JSON.stringify(analyzeCommentaryFrame('1m', source, current.c, undefined, log)),
  );
});

test('a passed analysis gives the same row as a fresh one', () => {
  const analysis = historyAnalysis(closed, closed, 0.25);
  const read = (known?: typeof analysis) =>
    JSON.stringify(analyzeCommentaryFrame('1m', { closed, current }, current.c, known, options));
  expect(read(analysis)).toBe(read());
});

test('what can not be read has no direction', () => {
  // A complete window of 180 minutes: four hours less the 60 minutes of the daily pause. The cases
  // below change one thing at a time.
  const rollingWindow = {
    start: 0,
    end: 0,
    kind: 'observed' as const,
    partial: false,
    formingPartial: false,
    expectedMinutes: 180,
    observedMinutes: 180,
    missingMinutes: 0,
  };
  const read = (source: object) =>
    analyzeCommentaryFrame('last-4h', { closed, ...source }, 1, undefined, options);
  expect(read({ incomplete: true })).toMatchObject({ trend: 'Historique insuffisant', levels: [] });
  expect(read({ closed: [] }).direction).toBeUndefined();
  // The window itself is complete, but without a forming bar the row still counts as partial.
  expect(read({ rollingWindow })).toMatchObject({ partial: true, trend: 'Données récentes en attente' });
  expect(read({ current, rollingWindow: { ...rollingWindow, partial: true } }).trend).toBe(
    'Données partielles',
  );
  // Cut by the daily pause: read at its own close and compared with nothing.
  const cut = read({ current, rollingWindow });
  // The reference is the close of the bar itself, not the price of 1 passed in.
  expect(cut.reference).toBe(current.c);
  expect(cut.rangeRatio).toBeUndefined();
});

test('after the daily pause the forming candle is read alone', () => {
  // 22:00 UTC is 17:00 in New York during winter time. The bars are moved so that the last one
  // ends right there.
  const close = Date.UTC(2025, 2, 4, 22);
  const before = closed.map((bar, index) => ({ ...bar, time: close - (closed.length - index) * minute }));
  const vote = (start: number) => {
    const first = { ...current, time: start };
    return formingCandleVote('1m', { closed: before, current: first }, 5, { time: start + minute / 2 });
  };
  // A gap of exactly 60 minutes is the pause and is accepted; one minute more means that data is
  // missing, and the vote is withheld.
  expect(vote(close + 60 * minute)).toMatchObject({ currentOnly: true, share: 0.25 });
  expect(vote(close + 61 * minute)).toBeUndefined();
});

/**
 * Builds a unit with just the fields that the ranking reads. The kind decides where the context
 * sits in the row: a reversal under formingReversal, an exhausted trend under recentContext. Only
 * an active one is also set on the unit itself.
 */
const unit = (key: string, weight: number, kind: ReversalContext['kind'], isActive = false) => {
  const bar = last;
  const reversal = {
    kind,
    bar,
    direction: -1,
    reversal: 1,
    active: isActive,
    level: 100,
    range: 1,
  } as ReversalContext;
  const row = {
    key,
    label: key,
    levels: [],
    ...(kind === 'reversal' ? { formingReversal: reversal } : { recentContext: reversal }),
  };
  return {
    key,
    label: key,
    baseWeight: weight,
    weight,
    direction: 1,
    row,
    reversal: isActive ? reversal : undefined,
  };
};

test('a reversal is told before an exhausted trend, an active one counts double', () => {
  const exhausted = unit('5m', 30, 'exhausted');
  const forming = unit('1m', 15, 'reversal');
  const active = unit('15m', 10, 'reversal', true);
  // The kind goes before the weight: the forming reversal wins with 15 against 30.
  expect(strongestRecent([exhausted, forming])?.key).toBe('1m');
  // Counted double, the active one reaches 20 and passes the 15 of the forming one.
  expect(strongestRecent([exhausted, forming, active])?.key).toBe('15m');
  // The base weight decides: at 0 the unit is left out although its weight is still 10.
  expect(strongestRecent([{ ...active, baseWeight: 0 }])).toBeUndefined();
  // The text names a bullish reversal, yet the direction stays 0 while the break is unconfirmed.
  expect(recentArgument(forming.row)).toMatchObject({
    direction: 0,
    text: 'Retournement haussier en formation · Cassure à confirmer à 100,00',
  });
});

// The judged bar closed at "end", so the next 15-minute bar forms for 15 minutes: 14 lies within
// it and 20 after it. For the hourly unit, 20 minutes are still within. Once the time is over, the
// label of the bias itself returns.
test('an extreme run warns only while the next bar forms', () => {
  const streak = { direction: 1, count: 5, capped: false, extreme: true };
  const read = (key: string, now: number) =>
    journalBiasPresentation({ direction: 1, strength: 'normal', label: 'Haussier modéré' }, streak, {
      live: true,
      source: { closed },
      bar: { ...last, endTime: end },
      key,
      now,
    });
  expect(read('15m', end + 14 * minute).label).toBe('Haussier extrême · risque de retournement');
  expect(read('15m', end + 20 * minute)).toMatchObject({ currentExtreme: false, label: 'Haussier modéré' });
  expect(read('1h', end + 20 * minute).currentExtreme).toBe(true);
});

test('the names and lengths of units', () => {
  // map also passes the index as a second argument, so an optional second parameter added to one
  // of these functions would receive it.
  expect(['tick', '30m', 'last-24h', 'general'].map(frameName)).toEqual([
    'tick',
    '30 min',
    '1 J continu',
    'general',
  ]);
  expect(['1mo', 'last-4h', '1w', 'tick'].map(horizonForChartFrame)).toEqual([
    'month',
    '4h',
    'week',
    undefined,
  ]);
  // A key that isn't known gives undefined, not a guessed length.
  expect(['last-30m', 'week', '2d'].map(frameDuration)).toEqual([30 * minute, 7 * 1440 * minute, undefined]);
  expect(['Daily', '1 min', '4 h continu', '5 s'].map(spokenFrame)).toEqual([
    ...['Journalier', '1 minute', '4 heures en continu', '5 secondes'],
  ]);
});
