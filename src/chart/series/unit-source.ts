import type { MarketState } from '../../feeds/types';
import { multiDaySnapshot } from '../../market-time/candles/aggregation';
import { rollingWindow } from '../../market-time/indicators/candle-metrics';
import { journalVolumeLevels, type UnitVolumeLevel } from '../../market-time/levels/unit-volume-levels';
import { indicatorFrames, isMultiDay } from '../../market-time/time/frames';
import type { Bar, BarSeries } from '../../market-time/types';
import { derivedSeries } from './displayed-series';

const levelNames = { mode: 'Mode', poc: 'POC', vwap: 'VWAP' } as const;

/** The bars of a unit with what the technical rules ask of them. */
export interface TechnicalSource extends BarSeries {
  tickSize: number;
  /** The price mode, the point of control or the average price of a bar of the unit. */
  indicatorLevel(type: keyof typeof levelNames, bar: Bar): { price: number; estimated: boolean } | undefined;
}

/**
 * The bars of any unit at a time, also of those that have no series of their own. Nothing when the history does not
 * cover the unit's window. Who asks for several units at one time may give `readDays` to share their days.
 */
export function technicalRiskData(
  state: MarketState | undefined,
  key: string,
  now: number,
  readDays = multiDaySnapshot,
): BarSeries | undefined {
  const native = state?.series.get(key);
  if (!state || native) return native;
  const frame = indicatorFrames.find(unit => unit.key === key);
  const minute = state.series.get('1m');
  const daily = state.series.get('1d');
  if (!frame || !minute || !daily) return undefined;
  if (isMultiDay(frame)) {
    const bar = readDays(daily, now).get(key);
    return bar && derivedSeries(state, frame, bar, now);
  }
  const { bar, start } = rollingWindow(minute, frame.minutes!, now);
  const oldest = minute.sessionMinutes?.[0] ?? minute.current;
  if (!bar || !oldest || oldest.time > start) return undefined;
  const source = derivedSeries(state, frame, bar, now);
  return source && { ...source, closed: endedBy(source.closed, start) };
}

const endedLists = new WeakMap<readonly Bar[], { time: number; bars: Bar[] }>();

/** The windows that ended by a time. The same list comes back for the same time, so that studies of it can be kept. */
export function endedBy(closed: readonly Bar[], time: number): Bar[] {
  let known = endedLists.get(closed);
  if (known?.time !== time) {
    known = { time, bars: closed.filter(({ endTime }) => endTime! <= time) };
    endedLists.set(closed, known);
  }
  return known.bars;
}

/** The bars of any unit at a time as the technical rules read them. */
export function technicalRiskSource(
  state: MarketState | undefined,
  key: string,
  now: number = state?.replayTime ?? state?.last?.time ?? Date.now(),
): TechnicalSource | undefined {
  const source = technicalRiskData(state, key, now);
  return state && source && withLevels(state, key, source, now);
}

/** The bars of a unit with the tick size of the contract and the unit's volume levels at a time. */
export function withLevels(state: MarketState, key: string, source: BarSeries, now: number): TechnicalSource {
  let known: { bar: Bar; levels: UnitVolumeLevel[] } | undefined;
  return {
    ...source,
    tickSize: state.contract?.tickSize ?? Number.NaN,
    indicatorLevel(type, bar) {
      if (known?.bar !== bar) {
        const { closed } = source;
        known = { bar, levels: journalVolumeLevels(state, key, { closed, current: bar }, now, true) };
      }
      const found = known.levels.find(({ name }) => name.startsWith(levelNames[type]));
      return found && { price: found.price, estimated: found.name.includes('estimé') };
    },
  };
}
