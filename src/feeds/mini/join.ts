import { mergeBars } from '../../market-time/candles/bars';
import { barLimit } from './bars';
import { miniSources } from './labels';
import type { JoinMemo } from './state';
import type { MiniChartEntry } from './types';

/** How two entries are joined. */
export interface JoinRules {
  memo: JoinMemo;
  /** The label names both sides where both have given bars. */
  namesBoth: boolean;
  /** The most bars that stay; those of a card by default. */
  limit?: number;
}

/** Whether an entry is there and has candles. */
export const hasBars = (entry: MiniChartEntry | undefined): entry is MiniChartEntry =>
  entry !== undefined && entry.bars.length > 0;

const startsAtIbkr = ({ source }: MiniChartEntry) => source.startsWith(miniSources.ibkr);

function jointLabel(recent: MiniChartEntry, history: MiniChartEntry): string {
  if (!startsAtIbkr(recent)) return `${recent.source} + ${history.source}`;
  return `IBKR + ${history.source}${recent.source.includes('différé') ? ' · IBKR différé' : ''}`;
}

function join(recent: MiniChartEntry, history: MiniChartEntry, rules: JoinRules): MiniChartEntry {
  // A provider may lengthen the broker's history, but never replaces its last candle or hides its delay.
  const olderOnly = !recent.stale && startsAtIbkr(recent) && !startsAtIbkr(history);
  const first = recent.bars[0]?.time ?? Number.POSITIVE_INFINITY;
  const added = olderOnly ? history.bars.filter(({ time }) => time < first) : history.bars;
  if (!added.length) return recent;
  // The candle that was forming when the connection broke is only a part of one.
  const broken = recent.stale ? recent.bars.at(-1)?.time : undefined;
  const isOutlived = added.slice(0, -1).some(({ time }) => time === broken);
  const kept = isOutlived ? recent.bars.slice(0, -1) : recent.bars;
  const bars = mergeBars(added, kept, rules.limit ?? barLimit(recent.minutes));
  const own = new Set(kept.map(({ time }) => time));
  const fromRecent = bars.filter(({ time }) => own.has(time)).length;
  const isMixed = recent.source !== history.source && fromRecent > 0 && fromRecent < bars.length;
  const later = added.at(-1)!.time > (recent.bars.at(-1)?.time ?? 0) ? history : recent;
  return { ...recent, bars, source: rules.namesBoth && isMixed ? jointLabel(recent, history) : later.source };
}

/** An entry with what a history of the same unit and hours has beside it; the entry wins where both have a bar. */
export function withArchiveBars(
  recent: MiniChartEntry,
  history: MiniChartEntry | undefined,
  rules: JoinRules,
): MiniChartEntry {
  if (!hasBars(history) || history.minutes !== recent.minutes || history.hours !== recent.hours)
    return recent;
  const { memo } = rules;
  if (memo.last?.recent !== recent || memo.last.history !== history)
    memo.last = { recent, history, entry: join(recent, history, rules) };
  return memo.last.entry;
}

/** The better of two entries for a card, or both joined. The asked unit outranks a preview in days. */
export function chooseCandles(
  preferred: MiniChartEntry | undefined,
  other: MiniChartEntry | undefined,
  { width, count, memo, limit }: { width: number; count: number } & Omit<JoinRules, 'namesBoth'>,
): MiniChartEntry | undefined {
  if (!hasBars(other)) return preferred;
  if (!hasBars(preferred)) return other;
  if (preferred.minutes !== other.minutes) return other.minutes === width ? other : preferred;
  if (!preferred.stale && preferred.bars.length >= count) return preferred;
  // Bars of other hours can't be joined, and frozen ones must not hide those that go on.
  if (
    preferred.stale &&
    preferred.hours !== other.hours &&
    other.bars.at(-1)!.time > preferred.bars.at(-1)!.time
  )
    return other;
  return withArchiveBars(preferred, other, { memo, limit, namesBoth: true });
}
