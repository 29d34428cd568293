/*
 * Collects, for one drawing, the levels and VWAP points of the units whose overlays are chosen.
 * The market's series are first joined with derived or rebuilt ones; when the chart is scrolled
 * back, that set is then cut at the end of the bars on screen. Each chosen unit finds its bar in
 * the result and has its studies computed from sample bars, with the slow ones kept in the
 * caller's memo. The cut has to come before the studies, or they would show prices from after the
 * last visible bar.
 */
import { rollingHistoryTime } from '../../feeds/shown-bounds';
import { multiDaySnapshot } from '../../market-time/candles/aggregation';
import { rollingWindow } from '../../market-time/indicators/candle-metrics';
import {
  aggregatePriceMode,
  timeframePoc,
  timeframeVwap,
  type VwapPoint,
} from '../../market-time/levels/volume-levels';
import { indicatorFrames, isMultiDay } from '../../market-time/time/frames';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { type ChartMoment, chartUnit, type Memo } from '../chart-input';
import type { LevelSource, OverlayChoice, VwapSource } from '../types';
import { displayChartSeries } from './displayed-series';
import { technicalRiskData } from './unit-source';
import { type Samples, seriesAt } from './viewed-series';
import { studyPulse } from './viewed-time';

/**
 * Kinds that need a `LevelSource`. VWAP is not among them because its points go into a list of
 * their own.
 */
const levelKinds = ['Mode', 'Open', 'High / Low', 'Fibo', 'POC'];
const dayKey = '1d';

/** What the units beside the chart's own bring to one drawing. */
export interface UnitStudies {
  /** All series as they stood at the end of the bars on screen. */
  series: ReadonlyMap<string, BarSeries>;
  levelSources: LevelSource[];
  vwapSources: VwapSource[];
}

/** Reads the units whose overlays are chosen, at the end of what the chart shows. */
export function unitStudies(moment: ChartMoment, overlays: OverlayChoice, memo: Memo): UnitStudies {
  const { market, now, cutoff, endTime } = moment;
  const studies: UnitStudies = { series: new Map(), levelSources: [], vwapSources: [] };
  if (!market) return studies;
  const isPast = endTime !== undefined;
  const minuteNow = market.series.get('1m');
  const liveClock = moment.live && minuteNow ? rollingHistoryTime(minuteNow, now) : now;
  const series = knownSeries(moment, overlays, liveClock);
  studies.series = isPast ? pastSeries(moment, series, memo) : series;

  let days: ReadonlyMap<string, Bar | undefined> | undefined;
  const reading: Reading = {
    moment,
    memo,
    series: studies.series,
    // A window that ends with the bars on screen must not take the minute that begins there.
    clock: isPast ? cutoff - 1 : liveClock,
    multiDayBar(key) {
      const daily = studies.series.get(dayKey);
      // Made on the first request and then shared by the units of several days. With a cutoff of
      // 11:00 it is read for 10:59:59.999, so that nothing beginning at the cutoff is taken for
      // current.
      days ??= daily ? multiDaySnapshot(daily, isPast ? cutoff - 1 : now) : new Map();
      return days.get(key);
    },
  };
  for (const frame of indicatorFrames) {
    const kinds = overlays[frame.key];
    if (kinds?.length && frame.key !== dayKey)
      guard('unit study', () => {
        // The lists are filled after the study has returned, so a unit that throws leaves no
        // half-made entry.
        const { level, vwap } = studyUnit(reading, frame, kinds);
        if (level) studies.levelSources.push(level);
        if (vwap) studies.vwapSources.push(vwap);
      });
  }
  return studies;
}

/** The market's series and the derived ones; a unit with overlays shows what the chart would show for it. */
function knownSeries(
  { market, now }: ChartMoment,
  overlays: OverlayChoice,
  clock: number,
): Map<string, BarSeries> {
  // A new map, so that the entries set below do not replace the market's own. Where both sources
  // hold a key, the derived series wins.
  const known = new Map<string, BarSeries>([...market!.series, ...market!.derived]);
  let days: ReturnType<typeof multiDaySnapshot> | undefined;
  // After the first call the arguments are ignored. This works because the multi-day units all ask
  // with the same daily series and with `now`; a call for another time would get the days of the
  // first.
  const readDays: typeof multiDaySnapshot = (daily, time) => (days ??= multiDaySnapshot(daily, time));
  for (const frame of indicatorFrames) {
    const { key } = frame;
    if (!overlays[key]?.length) continue;
    const source = frame.rolling
      ? technicalRiskData(market, key, isMultiDay(frame) ? now : clock, readDays)
      : displayChartSeries(market, key, now);
    // Without a result, an entry copied from the market stays as it is.
    if (source) known.set(key, source);
  }
  return known;
}

/** The same series without anything that came after the bars on screen. */
function pastSeries(
  { source, cutoff, unitKey }: ChartMoment,
  series: ReadonlyMap<string, BarSeries>,
  memo: Memo,
): Map<string, BarSeries> {
  const minute = series.get('1m');
  const lists: [string, readonly Bar[] | undefined][] = [
    ['1m', minute?.indicatorHistory ?? minute?.sessionMinutes ?? minute?.closed],
    // The bars on screen come last: they end exactly there.
    [unitKey, source.chartArchive],
    [unitKey, source.closed],
  ];
  const samples: Samples[] = [];
  for (const [key, bars] of lists) {
    const frame = chartUnit(key);
    if (frame && bars) samples.push({ frame, bars });
  }
  const past = new Map<string, BarSeries>();
  for (const [key, held] of series) {
    const frame = indicatorFrames.find(unit => unit.key === key) ?? chartUnit(key);
    if (!frame) continue;
    // Only the chart's own bars may reach further back than the market holds.
    const known = key === unitKey ? source : held;
    const { closed, revision, chartArchive, indicatorHistory, current } = known;
    // The forming bar counts by its opening time, not its price, so a trade inside it alone asks
    // for no new reading. Scrolling by one candle does, through `cutoff`.
    const deps = [closed, revision, chartArchive, indicatorHistory, current?.time, cutoff, minute?.revision];
    const read = () => seriesAt(frame, known, cutoff, samples);
    past.set(key, memo(`past ${key}`, deps, read));
  }
  return past;
}

/**
 * Shared by the units of one drawing, so that they work from one set of series and one end time.
 */
interface Reading {
  moment: ChartMoment;
  memo: Memo;
  series: ReadonlyMap<string, BarSeries>;
  /** End of the rolling windows. */
  clock: number;
  multiDayBar(key: string): Bar | undefined;
}

function studyUnit(
  reading: Reading,
  frame: Frame,
  kinds: string[],
): { level?: LevelSource; vwap?: VwapSource } {
  const { moment, memo, series, clock } = reading;
  const { market, cutoff } = moment;
  const bar = unitBar(reading, frame);
  if (!bar) return {};
  const chosen = kinds.filter(kind => levelKinds.includes(kind));
  if (!chosen.length && !kinds.includes('VWAP')) return {};

  const minute = series.get('1m');
  const daily = series.get(dayKey);
  // Candles shorter than a minute need samples finer than minutes. A unit without `minutes` counts
  // as 0 here.
  const isFast = !frame.rolling && (frame.minutes ?? 0) < 1;
  const second = market!.series.has('1s') ? 1 : 5;
  const fast = series.get(`${second}s`);
  const pulse = studyPulse(moment);
  // The unit's key is part of the name, so two units do not share a result. A new price or volume
  // of `bar` alone does not renew it; that takes a change of pulse, bar time or revision.
  const slow = <T>(kind: string, read: () => T) =>
    memo(`${kind} ${frame.key}`, [market, pulse, bar.time, minute?.revision, daily?.revision], read);

  const level: LevelSource = { frame, bar, kinds: chosen };
  // Other units get no `mode` from here, although the kind stays in their `kinds`.
  if (frame.rolling && chosen.includes('Mode'))
    level.mode = slow('mode', () => aggregatePriceMode(frame, bar, minute, daily, clock));
  if (chosen.includes('POC')) {
    const tickSize = market!.contract?.tickSize ?? Number.NaN;
    const poc = slow('poc', () => timeframePoc(frame, bar, isFast ? fast : minute, daily, cutoff, tickSize));
    // The label is changed on a copy, because `poc` is the object that the memo holds.
    level.poc = poc && isFast && poc.sampleUnit ? { ...poc, sampleUnit: `${second} s` } : poc;
  }
  // Without VWAP at least one level kind is chosen at this point; the check above has returned
  // otherwise.
  if (!kinds.includes('VWAP')) return { level };
  const points = slow('vwap', (): VwapPoint[] => {
    // The last argument is the length of a sample bar in minutes: 5 / 60 for five-second bars,
    // 1440 for days and 1 for minutes.
    if (isFast) return timeframeVwap(frame, bar, fast, cutoff, second / 60);
    if (isMultiDay(frame)) return timeframeVwap(frame, bar, daily, cutoff, 1440);
    return timeframeVwap(frame, bar, minute, cutoff, 1);
  });
  // With VWAP alone the level is dropped, so that no entry without kinds reaches `levelSources`.
  return { level: chosen.length ? level : undefined, vwap: { frame, points } };
}

/** The bar of the period that holds the end of what the chart shows. */
function unitBar({ series, clock, multiDayBar }: Reading, frame: Frame): Bar | undefined {
  // Has to come before the test for rolling units: a unit of days can be rolling too, and the next
  // branch relies on `minutes`.
  if (isMultiDay(frame)) return multiDayBar(frame.key);
  if (frame.rolling) return rollingWindow(series.get('1m') ?? {}, frame.minutes!, clock).bar;
  const source = series.get(frame.key);
  // When no candle is forming, the one that closed last gives the levels.
  return source?.current ?? source?.closed.at(-1);
}
