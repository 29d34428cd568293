import type { MarketState } from '../../feeds/types';
import { firstBarFrom, mergeBars } from '../../market-time/candles/bars';
import { candleBounds, minute } from '../../market-time/time/clock';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import { isNqHistoryContract } from '../archive/nq-contract';
import { gridPhase } from '../search/shape';
import { liveRecognitionReference } from '../search/trend';
import type { PatternCandle, RecognitionSnapshot } from '../search/types';

/** What the main chart shows; without candles while something else stands in its place. */
export interface RecognitionView {
  state?: MarketState;
  unitKey: string;
  unit?: Frame;
  /** The end of what the chart knows: scrolled back, that of its last candle. */
  now: number;
  bars?: readonly Bar[];
  source?: BarSeries;
  /** `error`: its last load failed. */
  minuteSource?: BarSeries & { error?: boolean };
}

/** The shape on the chart, or why it can't be compared (French). */
export type ChartShape =
  { snapshot: RecognitionSnapshot; refusal?: never } | { snapshot?: never; refusal: string };

const fewestCandles = 12;
const mostCandles = 120;
const mostMinutes = 5000;
/** In ms: without a trade that follows, an ended candle counts as closed after this. */
const settleTime = 5000;
const minuteUnit = { key: '1m', minutes: 1 };
const incompleteNote =
  'Bougie en cours exclue : historique 1 minute incomplet. Comparaison des bougies clôturées uniquement.';

/** Whether a candle that the snapshot needs has just ended, so that its last trade may still be on its way. */
export function isSettling({ state, unit, now, source, minuteSource }: RecognitionView): boolean {
  // A replay closes its candles on time.
  if (!unit || state?.replayTime !== undefined) return false;
  const hasJustEnded = (frame: Pick<Frame, 'key' | 'minutes'>, bar: Bar | undefined) => {
    const age = bar ? now - candleBounds(frame, bar).end : -1;
    return age >= 0 && age < settleTime;
  };
  return hasJustEnded(unit, source?.current) || hasJustEnded(minuteUnit, minuteSource?.current);
}

/** The forming candle as it stood at the cutoff, from whole minutes only; nothing when one of them is missing. */
function rebuildForming(
  series: BarSeries | undefined,
  start: number,
  cutoff: number,
): PatternCandle | undefined {
  if (!series) return undefined;
  const { indicatorHistory = [], sessionMinutes = [], closed, current } = series;
  // A day has 1,380 of them. The running minute is among them once it has ended.
  const minutes = [indicatorHistory, sessionMinutes, closed, current ? [current] : []]
    .map(bars => bars.slice(firstBarFrom(bars, start), firstBarFrom(bars, cutoff)))
    .reduce((known, bars) => mergeBars(known, bars, mostMinutes));
  const last = minutes.at(-1);
  if (
    minutes.length * minute !== cutoff - start ||
    minutes[0].time !== start ||
    last?.time !== cutoff - minute
  )
    return undefined;
  const h = Math.max(...minutes.map(bar => bar.h));
  return { time: start, o: minutes[0].o, h, l: Math.min(...minutes.map(bar => bar.l)), c: last.c };
}

/** The last candles of a view as a search compares them; `length` 0 takes all that are on screen. */
export function recognitionSnapshot(view: RecognitionView, length = 0): ChartShape {
  const { state, unit, bars } = view;
  if (!bars?.length)
    return { refusal: 'Graphique principal indisponible : connecte un flux ou lance le replay.' };
  const minutes = unit?.key === '1d' ? 1440 : (unit?.minutes ?? 0);
  if (!unit || !Number.isInteger(minutes) || minutes < 1)
    return {
      refusal:
        'L’archive intégrée commence à 1 minute. Les graphiques en ticks ou secondes nécessitent une archive de cette résolution.',
    };
  if (!isNqHistoryContract(state?.contract)) return { refusal: 'L’archive intégrée concerne le NQ/MNQ.' };

  const cutoff = Math.floor(view.now / minute) * minute;
  const candidates = bars.filter(bar => bar.time <= cutoff && !bar.rithmicDailyArchive);
  if (!candidates.length) return { refusal: 'Aucune bougie disponible.' };
  const closed = candidates.filter(bar => candleBounds(unit, bar).end <= cutoff);
  const { start, end } = candleBounds(unit, candidates[candidates.length - 1]);
  const isForming = end > cutoff && cutoff - start >= minute;
  const partial = isForming ? rebuildForming(view.minuteSource, start, cutoff) : undefined;
  const pattern = [...closed, ...(partial ? [partial] : [])]
    .slice(-(length || mostCandles))
    .map(({ time, o, h, l, c }) => ({ time, o, h, l, c }));
  if (pattern.length < fewestCandles)
    return { refusal: 'Affiche au moins 12 bougies comparables sur le graphique principal.' };

  const asOf = partial ? cutoff : candleBounds(unit, closed[closed.length - 1]).end;
  const { direction, reference } = liveRecognitionReference(pattern, { minutes, asOf });
  return {
    snapshot: {
      pattern,
      minutes,
      asOf,
      frameKey: unit.key,
      partialMinutes: partial ? (cutoff - start) / minute : 0,
      phase: gridPhase(pattern[0].time, minutes),
      snapshotNote: isForming && !partial ? incompleteNote : undefined,
      referenceDirection: direction,
      trendReference: reference,
    },
  };
}

const priceSum = ({ o, h, l, c }: Bar) => o + h + l + c;

/** What the snapshot of a view depends on. Trades in the forming minute change none of it. */
export function snapshotInputs(view: RecognitionView, length: number): unknown[] {
  const { state, unitKey, unit, now, bars = [], source, minuteSource } = view;
  const running = source?.current;
  const closedSum = bars.reduce((sum, bar) => (bar.time === running?.time ? sum : sum + priceSum(bar)), 0);
  const endedSum = (frame: Pick<Frame, 'key' | 'minutes'> | undefined, bar: Bar | undefined) =>
    frame && bar && candleBounds(frame, bar).end <= now ? priceSum(bar) : 0;
  return [
    ...[state, unitKey, length, Math.floor(now / minute)],
    ...[bars.length, bars[0]?.time, running?.time, closedSum, endedSum(unit, running)],
    ...[minuteSource?.revision, minuteSource?.closed.length, minuteSource?.sessionMinutes?.length],
    ...[minuteSource?.current?.time, endedSum(minuteUnit, minuteSource?.current)],
  ];
}
