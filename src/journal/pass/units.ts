/*
 * Turns the enabled units into rows and draws from them the levels that the confluence is computed
 * on. A pass first reads its rows, then links them to their higher units, then compares their RSI
 * sides with those of the pass before, and last collects the levels. Rows are kept by key for the
 * length of a pass, whereas the RSI memory outlives it until `forget` is called. prepareUnits runs
 * the same analysis ahead of a pass and drops the rows.
 */
import type { Bar } from '../../market-time/types';
import type { AnalysisOptions } from '../analysis/analyze-frame';
import { commentaryConfluence } from '../outlook/level-confluence';
import { supplementalCandle } from '../outlook/supplemental-candle';
import { marketStretch } from '../readings/stretch';
import type { JournalLevel, JournalRow, JournalSource } from '../types';
import { commentaryFrames, frameName } from '../units';
import type { PassMarket, PassSession, PassUnits } from './record';
import type { AnalyzeUnit } from './unit-analysis';

/** Long sliding windows that are read as one candle. */
const singleCandles: readonly string[] = ['last-168h', 'last-48h', 'last-24h', 'last-month'];

/** On which side of the RSI's extreme zones a unit was, and the zone that it left while the same bar lasts. */
interface RsiMemory {
  /**
   * Time of the bar on which the side was last seen; an exit is carried on while it stays the
   * same.
   */
  time?: number;
  /**
   * 0 stands for neither zone: leaving it is not recorded as an exit.
   */
  side?: number;
  exit?: number;
}

/**
 * A high or low that isn't a finite number is dropped, so the list may hold two levels, one or
 * none.
 */
function dayLevels({ h, l }: Bar): readonly JournalLevel[] {
  const common = { family: 'Extrême', key: '1d', frame: 'Daily' };
  return [
    { ...common, label: 'High of Day', price: h },
    { ...common, label: 'Low of Day', price: l },
  ].filter(({ price }) => Number.isFinite(price));
}

function withStretch(row: JournalRow, source: JournalSource): JournalRow {
  // Writes into the row it was given. A row without a bar, or one read from partial or incomplete
  // data, keeps its stretch unset.
  if (row.bar && !row.partial && !source.partial && !source.incomplete) row.stretch = marketStretch(source);
  return row;
}

/** Reads one of so many shares of the units for nothing but their caches: at the hour most of them close at once. */
export function prepareUnits(analyze: AnalyzeUnit, market: PassMarket, share: number, shares: number): void {
  const { state, now, live, equity, tickSize, quote, choices, sources } = market;
  const options = {
    time: now,
    tickSize,
    equity,
    regularHours: state?.regularHours,
    includeProvisional: live,
  };
  for (const [place, { key }] of commentaryFrames.entries()) {
    // Places are dealt out in turn: with 4 shares, share 1 takes places 1, 5, 9 and so on.
    // Disabled units keep their place, so switching one off doesn't move the others to another
    // share. Single candles are skipped because they don't go through `analyze`.
    if (place % shares !== share || !choices.enabled(key) || singleCandles.includes(key)) continue;
    const source = sources.of(key);
    if (source) withStretch(analyze(key, source, quote?.price, options), source);
  }
}

/** The step that reads the units. It remembers from pass to pass where the RSI of each unit stood. */
export interface UnitsStep {
  read(market: PassMarket, session: PassSession): PassUnits;
  forget(): void;
}

/** The units step over a reader of units. */
export function createUnitsStep(analyze: AnalyzeUnit): UnitsStep {
  const memory = new Map<string, RsiMemory>();

  // Compares the side with that of the last pass. Going from 1 to 0 sets the exit to 1; further
  // passes on the same bar at 0 keep it, and the next bar clears it. Going from 0 to 1 gives no
  // exit.
  function followRsi({ key, bar, extremes }: JournalRow): void {
    const side = extremes?.rsiSide;
    const before = memory.get(key);
    if (extremes && side !== undefined && before?.side !== undefined) {
      if (side !== before.side) extremes.rsiExit = before.side || undefined;
      else extremes.rsiExit = before.time === bar?.time ? before.exit : undefined;
    }
    // Stored even when the side is unknown, so after such a pass the next one has nothing to
    // compare with and finds no exit.
    memory.set(key, { time: bar?.time, side, exit: extremes?.rsiExit });
  }

  return {
    forget: () => memory.clear(),
    read(market, { vwap }) {
      const { state, now, live, equity, tickSize, quote, choices, sources, day } = market;
      const options: AnalysisOptions = {
        time: now,
        tickSize,
        equity,
        regularHours: state?.regularHours,
        sessionVwap: vwap,
        includeProvisional: live,
      };

      function readRow(key: string, source: JournalSource | undefined): JournalRow {
        // A unit without a source still gets a row, with an empty list of levels that the
        // collecting below can flatten.
        if (!source) return { key, label: frameName(key), levels: [] };
        if (singleCandles.includes(key)) return supplementalCandle(key, source, now, tickSize, live);
        return withStretch(analyze(key, source, quote?.price, options), source);
      }

      const known = new Map<string, JournalRow>();
      const keep = (key: string, source: JournalSource | undefined) => {
        const row = readRow(key, source);
        known.set(key, row);
        return row;
      };
      // Reads a unit on first demand, even a disabled one: the confluence asks for the 5m range
      // whether or not that unit is among the rows.
      const row = (key: string) => known.get(key) ?? keep(key, sources.of(key));
      const rows = commentaryFrames.filter(({ key }) => choices.enabled(key)).map(({ key }) => row(key));
      // Runs after the rows have been read, since a higher unit must already be known to be
      // linked. A higher unit that wasn't read leaves the link undefined.
      for (const { key, higher } of commentaryFrames) {
        const read = known.get(key);
        if (read && higher) read.stretchHigher = known.get(higher);
      }
      // Passes without live data or a quote leave the RSI memory as it was.
      if (live && quote) rows.forEach(followRsi);

      const extremes = rows.length && day ? dayLevels(day) : [];
      const levels = [...extremes, ...rows.flatMap(({ levels }) => levels)];
      return {
        rows,
        row,
        // When the row has no bar, the source of the chart is tried instead. Its row replaces the
        // known one, so later calls of `row` return it too, while the `rows` list keeps the
        // earlier object.
        chartRow(key) {
          const read = row(key);
          const source = read.bar ? undefined : sources.chart(key);
          return source ? keep(key, source) : read;
        },
        dayLevels: extremes,
        confluence: commentaryConfluence(levels, quote?.price, tickSize, row('5m').range),
      };
    },
  };
}
