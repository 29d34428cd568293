import { firstBarFrom } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';
import { minuteClock } from '../../shell/formats';
import { average, rangeOf, reachOf } from '../measures';
import { mixesContracts } from '../readings/observed-bar';
import { isCompleteMinute, minuteLength } from './minutes';
import type { SessionWindow, SessionWindowHistory, SessionWindowReading } from './types';

/** Fewest minutes that say something. */
const leastMinutes = 3;
const openingMinutes = 5;
const usualMinutes = 20;
const recentMinutes = 3;
const leastUsualMinutes = 12;

/**
 * The complete minutes of [start, end). Nothing when the first or the last one is missing, when more than a tenth of
 * them are, or when the contract changed.
 */
export function coveredBars(bars: readonly Bar[], start: number, end: number): readonly Bar[] {
  const expected = (end - start) / minuteLength;
  const found = bars.slice(firstBarFrom(bars, start), firstBarFrom(bars, end)).filter(isCompleteMinute);
  const isCovered =
    found.length > 0 &&
    found.length >= 0.9 * expected &&
    found[0].time === start &&
    found.at(-1)!.time === end - minuteLength &&
    !mixesContracts(found);
  return isCovered ? found : [];
}

/** The mean volume of the last three minutes as a multiple of the twenty before them. */
function recentVolume(bars: readonly Bar[], latest: Bar): number | undefined {
  const recentStart = latest.time - (recentMinutes - 1) * minuteLength;
  const start = recentStart - usualMinutes * minuteLength;
  const counted = bars
    .slice(firstBarFrom(bars, start), firstBarFrom(bars, latest.time + 1))
    .filter(bar => bar.v! >= 0 && isCompleteMinute(bar));
  const recent = counted.filter(({ time }) => time >= recentStart);
  const usual = counted.slice(0, -recent.length);
  if (recent.length < recentMinutes || usual.length < leastUsualMinutes) return undefined;
  const base = average(usual, ({ v }) => v);
  const volume = average(recent, ({ v }) => v);
  return base! > 0 && volume !== undefined ? volume / base! : undefined;
}

function activityOf(volumeRatio = 1): number {
  if (volumeRatio >= 1.25) return 1.1;
  return volumeRatio < 0.75 ? 0.75 : 0.9;
}

/** Reads the move of a window from its complete minutes. */
function readMove(
  candles: readonly Bar[],
  bars: readonly Bar[],
  tickSize: number,
  minuteRange: number,
): Partial<SessionWindowReading> {
  const [{ time: start, o: open }] = candles;
  const latest = candles.at(-1)!;
  const previous = candles.at(-2)!;
  const change = latest.c - open;
  const size = Math.abs(change);
  const high = candles.reduce((best, bar) => (bar.h > best.h ? bar : best));
  const low = candles.reduce((best, bar) => (bar.l < best.l ? bar : best));
  const usualRange = average(candles.slice(-usualMinutes), rangeOf)!;
  const typical = Math.max(tickSize, (minuteRange * Math.abs(open)) / 100, usualRange);

  const isMove = size >= Math.max(2 * reachOf(tickSize), 0.65 * typical) && (previous.c - open) * change > 0;
  const side = isMove ? Math.sign(change) : 0;
  const first = candles.slice(0, openingMinutes);
  const isOpeningKnown = first.at(-1)!.time === start + (openingMinutes - 1) * minuteLength;
  const band =
    first.length === openingMinutes && isOpeningKnown
      ? { high: Math.max(...first.map(bar => bar.h)), low: Math.min(...first.map(bar => bar.l)) }
      : undefined;
  const isBeyond = ({ c }: Bar) => (side > 0 ? c - band!.high : band!.low - c) >= reachOf(tickSize);
  const holding =
    side !== 0 &&
    band !== undefined &&
    previous.time >= start + openingMinutes * minuteLength &&
    isBeyond(previous) &&
    isBeyond(latest);

  const excursion = side > 0 ? high.h - open : open - low.l;
  const retained = side ? Math.min(1, size / Math.max(tickSize, excursion)) : 0;
  const fading = side !== 0 && (latest.c - candles.at(-3)!.c) * side <= -typical;
  const volumeRatio = recentVolume(bars, latest);
  const force =
    Math.min(1, size / (3 * typical)) *
    (holding ? 1 : 0.78) *
    (0.65 + 0.35 * retained) *
    (fading ? 0.55 : 1) *
    activityOf(volumeRatio);
  // Lively trading strengthens a move, but no vote counts more than a whole one.
  const vote = side * Math.min(1, force);
  return { open, change, high, low, latest, band, vote, holding, fading, volumeRatio };
}

/** How the price has moved since a session window began, up to the start of the minute `cutoff`. */
export function readSessionWindow(
  window: SessionWindow,
  bars: readonly Bar[],
  cutoff: number,
  tickSize: number,
  limit: number,
  history: SessionWindowHistory | undefined,
): SessionWindowReading {
  const candles = coveredBars(bars, window.start, cutoff);
  const hours = `${minuteClock(window.start)}–${minuteClock(window.scheduledEnd)} NY`;
  return {
    ...window,
    window: hours,
    limit,
    history,
    sample: candles.length,
    ...(candles.length >= leastMinutes && readMove(candles, bars, tickSize, history?.minuteRange ?? 0)),
  };
}
