/*
 * Turns one symbol's row from the group reply into the native entry at series.ib. takeRow checks
 * the row, compares its facts with the stored entry and has snapshotOf trim the bars. The entry's
 * known flag then decides whether the next group request names the revision.
 */
import type { TradingHours } from '../../../market-time/time/equity-bounds';
import type { Bar } from '../../../market-time/types';
import { atSessionDates, cashBars, keptBars, safeBars } from '../bars';
import { miniSources } from '../labels';
import { inReplay, type MiniFeedState, type MiniSeries, regularStock } from '../state';
import { dailyMinutes } from '../symbols';
import { relayText, stockMessage } from '../texts';

/** One symbol in the answer to a group. */
export interface GroupRow {
  symbol: string;
  /** An epoch and a counter, such as "0a1b2c3d-17". */
  revision: string;
  contract?: string;
  /** Absent while the revision that was named as known stands. */
  bars?: Bar[];
  pending?: boolean;
  error?: string;
  delayed?: boolean;
  delayCode?: number;
  hours?: string;
  regularHours?: TradingHours;
}

const epochOf = (revision: string) => revision.slice(0, 8);

function snapshotOf(state: MiniFeedState, series: MiniSeries, rows: Bar[], hours?: TradingHours): Bar[] {
  const bars = safeBars(rows, keptBars(series.minutes, inReplay(state)));
  if (regularStock(state, series)) return cashBars(bars, series.minutes, hours);
  return series.minutes === dailyMinutes ? atSessionDates(bars) : bars;
}

/** Makes a row the native entry of its symbol; false for one that is unsound or brings nothing new. */
export function takeRow(state: MiniFeedState, row: GroupRow | null): boolean {
  const series = row && state.series.get(row.symbol);
  // The form matters beyond this test: epochOf takes the first eight characters as the epoch.
  if (!series || typeof row.revision !== 'string' || !/^[\da-f]{8}-\d+$/.test(row.revision)) return false;
  const { symbol, minutes, ib: prior } = series;
  const { revision } = row;
  const incoming = Array.isArray(row.bars) ? row.bars : undefined;
  const contract = String(row.contract || symbol).slice(0, 30);
  if (regularStock(state, series) && row.hours !== 'regular') return false;
  // A row with bars but no contract name fails as well, since contract then falls back to MNQ,
  // which has no month letter and year.
  if (symbol === 'MNQ' && incoming?.length && !/^MNQ[HMUZ]\d{1,4}$/.test(contract)) return false;

  const delayed = !inReplay(state) && Boolean(row.delayed);
  const facts = {
    revision,
    delayed,
    pending: Boolean(row.pending),
    error: stockMessage(symbol, relayText(row.error)),
    delayCode:
      delayed && Number.isSafeInteger(row.delayCode) && row.delayCode! > 0 ? row.delayCode : undefined,
    hours: row.hours === 'extended' ? ('extended' as const) : undefined,
  };
  const names = Object.keys(facts) as (keyof typeof facts)[];
  // Bars sent again for a revision already known are ignored; if it isn't known yet, they are
  // still taken.
  if (prior && names.every(name => prior[name] === facts[name]) && (!incoming || prior.known)) return false;

  const snapshot = incoming && snapshotOf(state, series, incoming, row.regularHours);
  // An empty list settles nothing while the row is pending. Within one epoch the earlier bars then
  // stay, but known turns false, so the next request doesn't name the revision. From 0000000a-1 to
  // 0000000b-1 the epoch changes, and the card is emptied.
  const isSettled = snapshot !== undefined && (snapshot.length > 0 || !facts.pending);
  const keepsBars = prior && epochOf(prior.revision) === epochOf(revision) && !isSettled;
  series.ib = {
    ...facts,
    symbol,
    minutes,
    contract,
    source: delayed ? miniSources.ibkrDelayed : miniSources.ibkr,
    tickSize: symbol === 'MNQ' ? 0.25 : undefined,
    bars: keepsBars ? prior.bars : (snapshot ?? []),
    known: snapshot ? isSettled : prior?.revision === revision && prior.known,
  };
  return true;
}
