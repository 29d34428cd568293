import { displayChartSeries } from '../../chart/series/displayed-series';
import { rollingFourHourJournalSource } from '../../market-time/candles/journal-window';
import { journalVolumeLevels } from '../../market-time/levels/unit-volume-levels';
import type { Bar } from '../../market-time/types';
import type { PanelReading } from '../../tables-alerts/panel-pass';
import { journalSources } from '../../tables-alerts/unit-sources';
import type { JournalReaders } from '../readers';
import { journalLongSource } from '../session/long-units';
import type { JournalSource } from '../types';
import { candleFrameWindow } from '../unit-window';
import type { PassSources } from './record';

interface KnownCut {
  count: number;
  revision?: number;
  bars: readonly Bar[];
}

const cuts = new WeakMap<readonly Bar[], KnownCut>();

/** The bars of a list that had ended by a time: the list itself when none is later, else one that is kept. */
function endedBars(key: string, bars: readonly Bar[], now: number, revision?: number): readonly Bar[] {
  const { endFor } = candleFrameWindow(key, bars);
  if (!bars.length || endFor(bars[bars.length - 1]) <= now) return bars;
  let count = 0;
  let later = bars.length - 1;
  while (count < later) {
    const middle = (count + later) >>> 1;
    if (endFor(bars[middle]) <= now) count = middle + 1;
    else later = middle;
  }
  let known = cuts.get(bars);
  if (known?.count !== count || known.revision !== revision) {
    known = { count, revision, bars: bars.slice(0, count) };
    cuts.set(bars, known);
  }
  return known.bars;
}

const listNames = ['closed', 'sessionMinutes', 'indicatorHistory', 'stretchHistory', 'chartArchive'] as const;

/** A source as it was known at a time of the past: a replay may hold the bars of the whole day. */
export function sourceAt<Source extends JournalSource>(key: string, source: Source, now: number): Source {
  const lists: Partial<Record<(typeof listNames)[number], readonly Bar[]>> = source;
  let past: Source | undefined;
  for (const name of listNames) {
    const bars = lists[name];
    const ended = bars && endedBars(key, bars, now, source.revision);
    if (ended !== bars) past = { ...(past ?? source), [name]: ended };
  }
  if (source.current && source.current.time > now) past = { ...(past ?? source), current: undefined };
  return past ?? source;
}

/** A replay holds days of seconds, where a live unit holds some hundred bars. */
const readBars = 3000;
const recentBars = new WeakMap<readonly Bar[], readonly Bar[]>();

/** A source with no more closed bars than can be read again whenever one closes. */
function recent<Source extends JournalSource>(source: Source | undefined): Source | undefined {
  if (!source || source.closed.length <= readBars) return source;
  let closed = recentBars.get(source.closed);
  if (!closed || closed.at(-1) !== source.closed.at(-1)) {
    closed = source.closed.slice(-readBars);
    recentBars.set(source.closed, closed);
  }
  return { ...source, closed };
}

/** The bars that one pass of the journal may read. `wanted` tells which units it reads itself. */
export function readSources(
  { market, now, replay, equity, readings }: PanelReading,
  readers: JournalReaders,
  wanted: (key: string) => boolean,
): PassSources {
  const known = <Source extends JournalSource>(key: string, source: Source | undefined) =>
    source && replay ? sourceAt(key, source, now) : source;
  const minutes = known('1m', market?.series.get('1m'));
  const daily = known('1d', market?.series.get('1d'));
  const repairedMinutes = readers.repairedMinutes?.() ?? [];
  const own =
    market &&
    journalSources(market, readings, now, {
      wanted,
      longSource: (key, series) => journalLongSource(key, series, daily, now),
      fourHours: () => rollingFourHourJournalSource(minutes, now, { globex: !equity, repairedMinutes }),
    });
  const unit = <Source extends JournalSource>(key: string, source: Source | undefined) =>
    replay ? recent(known(key, source)) : source;
  const chart = (key: string) => unit(key, displayChartSeries(market, key, now));
  const of = (key: string) => unit(key, own?.get(key)) ?? chart(key);
  return {
    of,
    chart,
    execution: key => unit(key, readers.tradeCandles?.(key, now)) ?? chart(key) ?? of(key),
    minutes,
    repairedMinutes,
    daily,
    volumeLevels: (key, includeMode) => journalVolumeLevels(market, key, of(key), now, includeMode),
  };
}
