import { displayPriceMode } from '../candles/bars';
import { candleBounds, globexSession } from '../time/clock';
import { indicatorFrames, isMultiDay } from '../time/frames';
import type { Bar, BarSeries } from '../types';
import type { SessionVolume } from './session-volume';
import type { PocReading, VwapPoint } from './volume-levels';
import {
  aggregatePriceMode,
  estimateSessionPoc,
  sessionVwap,
  timeframePoc,
  timeframeVwap,
} from './volume-levels';

/** A price of a unit's bar that its volume or its trades single out. */
export interface UnitVolumeLevel {
  /** Begins with "POC", "VWAP" or "Mode"; says "estimé" when it was not counted from trades. */
  name: string;
  price: number;
  /** The curve whose last point is the price (VWAP only). */
  points?: readonly VwapPoint[];
}

/** What the levels are read from. */
interface LevelMarket {
  contract?: { tickSize: number };
  series: ReadonlyMap<string, BarSeries>;
  /** A replay has no profile of the day that its clock can trust. */
  replayTime?: number;
  sessionVolume?: Pick<SessionVolume, 'read'>;
}

/** The POC, the VWAP and, when asked, the price mode of the shown bar of a unit, in that order. */
export function journalVolumeLevels(
  state: LevelMarket | undefined,
  key: string,
  source: { closed: readonly Bar[]; current?: Bar } | undefined,
  now: number,
  includeMode = false,
): UnitVolumeLevel[] {
  const bar = source?.current ?? source?.closed.at(-1);
  const frame = indicatorFrames.find(unit => unit.key === key);
  if (!state || !bar || !frame) return [];
  const { series } = state;
  const minute = series.get('1m');
  const daily = series.get('1d');
  const seconds = frame.minutes !== undefined && frame.minutes < 1;
  const tickSize = state.contract?.tickSize ?? Number.NaN;
  const isDay = key === '1d';

  const end = isDay ? candleBounds(frame, bar).end : bar.endTime;
  const reference = Math.min(now, bar.lastTime ?? (end === undefined ? now : end - 1));

  let [samples, sampleMinutes] = [minute, 1];
  if (seconds)
    [samples, sampleMinutes] = series.has('1s') ? [series.get('1s'), 1 / 60] : [series.get('5s'), 5 / 60];
  else if (isMultiDay(frame)) [samples, sampleMinutes] = [daily, 1440];

  const poc = isDay
    ? (dayProfile(state, reference, now) ??
      (minute && estimateSessionPoc(minute, reference, reference + 1, tickSize)))
    : timeframePoc(frame, bar, seconds ? samples : minute, daily, now, tickSize);
  const points = isDay
    ? sessionVwap(minute, reference)
    : timeframeVwap(frame, bar, samples, now, sampleMinutes);
  const vwap = points.at(-1);
  const mode = includeMode
    ? (displayPriceMode(bar, frame, minute) ?? aggregatePriceMode(frame, bar, minute, daily, reference))
    : undefined;

  const levels: UnitVolumeLevel[] = [];
  if (poc) levels.push({ name: poc.estimated ? 'POC estimé' : 'POC', price: poc.price });
  if (vwap) levels.push({ name: isDay ? 'VWAP Globex' : 'VWAP', price: vwap.price, points });
  if (mode) levels.push({ name: mode.estimated ? 'Mode estimé' : 'Mode', price: mode.price });
  return levels;
}

/** The live profile knows only the trading day of `now`. */
function dayProfile(
  { replayTime, sessionVolume }: LevelMarket,
  reference: number,
  now: number,
): Pick<PocReading, 'price' | 'estimated'> | undefined {
  if (replayTime !== undefined || globexSession(reference).date !== globexSession(now).date) return undefined;
  return sessionVolume?.read(now);
}
