import { runningEma } from '../../market-time/indicators/averages';
import { type CandleStreak, candleStreak } from '../../market-time/indicators/candle-metrics';
import { mean } from '../../market-time/indicators/means';
import type { Bar } from '../../market-time/types';
import type { JournalPlan, JournalSource } from '../types';
import { candleFrameWindow, frameDuration } from '../unit-window';
import { biasStrengthLabels } from '../words';
import type { ExtremesReading } from './extremes';
import { isKnownBy } from './observed-bar';

/** The latest closed candles of one colour, and whether they have run too far. */
export interface StreakReading extends CandleStreak {
  /** Absent where the run is too short or the price is not stretched. */
  extreme?: boolean;
  emaDistance?: number;
  smaDistance?: number;
  rsi?: number;
}

const leastCount = 5;
const [emaLength, emaHistory, smaLength] = [9, 60, 10];

/** Reads the run of closed candles at a price. */
export function streakExhaustion(
  closed: readonly Bar[],
  price: number | undefined,
  { oscillator, rsiSide, bandSide }: Pick<ExtremesReading, 'oscillator' | 'rsiSide' | 'bandSide'>,
  meanRange: number | undefined,
): StreakReading {
  const streak = candleStreak(closed);
  if (!streak) return { direction: 0, count: 0, capped: false };
  const { direction, count } = streak;
  const isStretched = rsiSide === direction && bandSide === direction;
  if (count < leastCount || !(meanRange! > 0) || !Number.isFinite(price) || !isStretched) return streak;

  const next = runningEma(emaLength);
  let ema: number | undefined;
  for (const { c } of closed.slice(-emaHistory)) ema = next(c);
  const closes = closed.slice(-smaLength).map(({ c }) => c);
  const emaDistance = price! - (ema ?? Number.NaN);
  const smaDistance = price! - (closes.length === smaLength ? mean(closes) : Number.NaN);
  const reaches = (distance: number) => distance * direction >= 1.25 * meanRange!;
  return {
    ...streak,
    extreme: reaches(emaDistance) && reaches(smaDistance),
    emaDistance,
    smaDistance,
    rsi: oscillator ?? undefined,
  };
}

/** How the journal words a plan whose unit may have run too far. */
export interface BiasPresentation {
  /** The run has just closed: the next bar still forms. */
  currentExtreme: boolean;
  label?: string;
  tone?: string;
}

export interface BiasPresentationOptions {
  live: boolean;
  source?: JournalSource;
  /** The last closed bar of the run. */
  bar?: Bar;
  key: string;
  now: number;
}

/** Whether the bar that follows the run is forming now. */
function isCurrent({ live, source, bar, key, now }: BiasPresentationOptions): boolean {
  if (!live || !source || !bar || source.incomplete || source.partial) return false;
  if (!Number.isFinite(now + bar.time) || bar.closed === false) return false;
  const { current } = source;
  if (current && (current.time > now || !isKnownBy(current, now))) return false;
  const end = candleFrameWindow(key, source).endFor(bar);
  const duration = frameDuration(key) ?? end - bar.time;
  return end > bar.time && end <= now && now - end < duration;
}

/** The label and the tone of a directional plan, with a warning while a run in its direction is extreme. */
export function journalBiasPresentation(
  { direction, strength, label }: JournalPlan,
  streak: StreakReading,
  options: BiasPresentationOptions,
): BiasPresentation {
  const currentExtreme = streak.extreme === true && isCurrent(options);
  if ((direction !== 1 && direction !== -1) || !strength || !(strength in biasStrengthLabels))
    return { currentExtreme };
  const side = direction > 0 ? 'Haussier' : 'Baissier';
  const tone = direction > 0 ? 'bull' : 'bear';
  if (currentExtreme && streak.direction === direction)
    return { currentExtreme, label: `${side} extrême · risque de retournement`, tone: `${tone}-strong` };
  const summary = `${side} ${biasStrengthLabels[strength].toLowerCase()}`;
  const isTold = label?.toLowerCase().includes(summary.toLowerCase());
  return {
    currentExtreme,
    label: isTold ? label : [summary, label].filter(Boolean).join(' · '),
    tone: `${tone}-${strength}`,
  };
}
