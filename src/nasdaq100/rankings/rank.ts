import type { NasdaqRow } from '../../market-time/nasdaq-roster';
import { sessionClock } from '../../market-time/time/clock';
import { type PeriodKey, rollingMinutes } from '../periods';
import type { NasdaqQuote, NasdaqQuotes, PeriodCandle } from '../quotes/quote';

/** The four lists. */
export const rankingGroups = [
  ['advance', 'Hausses'],
  ['decline', 'Baisses'],
  ['high', 'Nouveaux hauts'],
  ['low', 'Nouveaux bas'],
] as const;

/** One of the lists. */
export type RankingGroup = (typeof rankingGroups)[number][0];

/** A company in a list. */
export interface RankedLeader {
  symbol: string;
  name: string;
  weight: number;
  /** The change, or how far a new high or low lies beyond the one before, in per cent. */
  variation: number;
  /** The price of a new high or low. */
  level?: number;
  /** Points of per cent that the variation adds to the index. */
  impact: number;
}

/** Which companies move the index in a period. */
export interface NasdaqRankings {
  /** At most ten companies a list. */
  rankings: Record<RankingGroup, RankedLeader[]>;
  /** All companies of each list. */
  counts: Record<RankingGroup, number>;
  /** The weight that goes up, and that which goes down. */
  breadth: { advance: number; decline: number };
  /** Companies with a fresh change, and with a fresh range to compare with the one before. */
  changes: number;
  extremes: number;
}

const mostShown = 10;
const tolerance = 120_000;

const isRange = (range: { h: number; l: number } | undefined) =>
  range !== undefined && range.l > 0 && range.h >= range.l && range.h < Infinity;

function changeOf({ percent, time }: NasdaqQuote, candle: PeriodCandle | undefined, period: PeriodKey) {
  const change =
    period === 'regular' ? { percent, end: time } : { percent: candle?.percent, end: candle?.end };
  return Number.isFinite(change.percent) && Number.isFinite(change.end)
    ? { percent: change.percent!, end: change.end! }
    : undefined;
}

/** Ranks the companies of the index by what they do to it, or by their weight. */
export function rankNasdaqLeaders(
  rows: readonly NasdaqRow[],
  quotes: NasdaqQuotes,
  period: PeriodKey,
  order: 'impact' | 'weight',
): NasdaqRankings {
  const candidates = rows.flatMap(row => {
    const quote = quotes.get(row[0]);
    if (!quote || !(row[2] >= 0 && row[2] < Infinity)) return [];
    const candle = quote.candles?.[period === 'regular' ? 'day' : period];
    const isCompared = isRange(candle) && isRange(candle?.reference);
    return [{ row, change: changeOf(quote, candle, period), range: isCompared ? candle : undefined }];
  });
  const isRolling = rollingMinutes(period) !== undefined;
  const freshness = (times: readonly number[]) => {
    const freshest = Math.max(...times);
    const today = times.length ? sessionClock(freshest).date : '';
    return (time: number) => (isRolling ? freshest - time <= tolerance : sessionClock(time).date === today);
  };
  const isFreshChange = freshness(candidates.flatMap(({ change }) => change?.end ?? []));
  const isFreshRange = freshness(candidates.flatMap(({ range }) => range?.end ?? []));

  const rankings: NasdaqRankings['rankings'] = { advance: [], decline: [], high: [], low: [] };
  const breadth = { advance: 0, decline: 0 };
  let changes = 0;
  let extremes = 0;
  for (const { row, change, range } of candidates) {
    const [symbol, name, weight] = row;
    const add = (group: RankingGroup, variation: number, level?: number) =>
      rankings[group].push({ symbol, name, weight, variation, level, impact: (weight * variation) / 100 });
    if (change && isFreshChange(change.end)) {
      changes++;
      const group = change.percent > 0 ? 'advance' : 'decline';
      if (change.percent) {
        breadth[group] += weight;
        add(group, change.percent);
      }
    }
    if (range && isFreshRange(range.end)) {
      extremes++;
      const { h, l } = range.reference!;
      if (range.h > h) add('high', ((range.h - h) / h) * 100, range.h);
      if (range.l < l) add('low', ((range.l - l) / l) * 100, range.l);
    }
  }

  const impact = (leader: RankedLeader) => Math.abs(leader.impact);
  const counts = { advance: 0, decline: 0, high: 0, low: 0 };
  for (const [group] of rankingGroups) {
    const ranked = rankings[group].sort(
      (a, b) =>
        (order === 'impact' ? impact(b) - impact(a) : 0) ||
        b.weight - a.weight ||
        impact(b) - impact(a) ||
        a.symbol.localeCompare(b.symbol),
    );
    counts[group] = ranked.length;
    rankings[group] = ranked.slice(0, mostShown);
  }
  return { rankings, counts, breadth, changes, extremes };
}
