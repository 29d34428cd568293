import type { UnitVolumeLevel } from '../../market-time/levels/unit-volume-levels';
import { closedBiasHistory } from '../candles/closed-history';
import type { JournalPass } from '../pass/record';
import type { JournalRow } from '../types';
import { frameDuration } from '../unit-window';
import { testedLevels } from './entry/entry-readings';
import { fastAverageEntry } from './entry/fast-average-entry';
import type { EntryLevel, RealtimeTrade } from './types';

/** The greatest age of the quote behind what is said of the live market. */
export const realtimeQuoteMaxAge = 15_000;

/** Names the prices of a unit, below and above the quote, that a limit entry may wait for; nothing when it can't tell. */
export type ReadEntryReferences = (
  row: JournalRow,
  volumes: readonly UnitVolumeLevel[],
  price: number,
  tickSize: number,
) => readonly [supports: readonly EntryLevel[], resistances: readonly EntryLevel[]] | undefined;

/** The unit that real-time speech follows: the main one, else that of the chart. */
function realtimeKey({ bias, context, study }: JournalPass): string {
  const { displayedFrame } = context;
  const key = bias.mainKey ?? (displayedFrame === '4h' ? 'last-4h' : displayedFrame);
  return key === 'tick' ? (study?.key ?? key) : key;
}

/** Reads the unit of real-time speech; nothing while nobody listens, the market is closed or its quote is old. */
export function readRealtimeTrade(
  pass: JournalPass,
  readReferences: ReadEntryReferences | undefined,
): RealtimeTrade | undefined {
  const { market, units, bias, session, context, study } = pass;
  const { wanted, quoted, quote, now, tickSize = 0, sources } = market;
  const isOpen = session.cue?.context.isTrading !== false;
  if (!wanted.has('realtime') || !quoted || !quote || !isOpen || now - quote.time > realtimeQuoteMaxAge)
    return undefined;
  const key = realtimeKey(pass);
  const row = units.chartRow(key);
  // A sliding window that lacks data can still be told.
  if (!row.bar)
    return {
      row,
      volumes: [],
      supports: testedLevels(bias.main, 'l'),
      resistances: testedLevels(bias.main, 'h'),
    };

  const { price } = quote;
  const isStudied = key === study?.key;
  const volumes = isStudied ? study.volumeLevels : sources.volumeLevels(key);
  const source = sources.chart(key) ?? sources.of(key);
  const [supports, resistances] = readReferences?.(row, volumes, price, tickSize) ?? [
    testedLevels(row, 'l'),
    testedLevels(row, 'h'),
  ];
  const recent = row.recentContext && { ...row.recentContext, key, label: row.label };
  return {
    row,
    volumes,
    fast: fastAverageEntry(source ? closedBiasHistory(source) : [], {
      side: row.direction,
      strong: row.strength === 'forte',
      price,
      tickSize,
      frameMs: frameDuration(key),
      asOf: now,
    }),
    forecast: isStudied ? study.forecast : study?.forecastFor(row),
    odds: isStudied ? context.odds : context.oddsFor(key, row, recent),
    supports,
    resistances,
  };
}
