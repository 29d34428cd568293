/*
 * Turns an answer keyed by ticker into one index-weighted score for a single day. `recentEntries`
 * flattens the answer into usable rows of known symbols; `parseEodhdSentiments` then keeps the
 * latest day among them, one row per symbol, and averages. A payload of the wrong shape throws,
 * whereas one without usable rows gives undefined.
 */
import { calendarDay, sessionClock } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import { ndxNewsWeights } from '../../../news/nasdaq-scope';
import type { IndexWeights, SentimentSnapshot } from '../../../news/types';
import { ServiceError } from '../../../shell/net/service-error';
import { usTicker, utcDay } from './articles';

type Entry = SentimentSnapshot['entries'][number];

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);

/**
 * Both ends of the window count: on 6 March at 15:00 UTC it runs from 27 February to 6 March.
 * Dates are compared as text, which follows time order only in the year-month-day form.
 */
function recentEntries(payload: object, now: number, weights: IndexWeights): Entry[] {
  const first = utcDay(now - 7 * calendarDay);
  const last = sessionClock(now).date;
  return Object.entries(payload).flatMap(([name, rows]) => {
    const symbol = usTicker(name);
    if (!symbol || !weights.has(symbol) || !Array.isArray(rows)) return [];
    return rows.flatMap(row => {
      const { date, normalized: score, count } = row ?? {};
      const isRecent =
        typeof date === 'string' && calendarDate(date) !== undefined && date >= first && date <= last;
      // `Number.isFinite` converts nothing, so a score sent as text is dropped too.
      const isScored = Number.isFinite(score) && Math.abs(score) <= 1 && Number.isInteger(count) && count > 0;
      return isRecent && isScored
        ? { symbol, date, score, count, weight: Math.max(0, weights.get(symbol)!) }
        : [];
    });
  });
}

/** The sentiment of the latest day of an answer of EODHD, weighted like the index; nothing without a usable row. */
export function parseEodhdSentiments(
  payload: unknown,
  now = Date.now(),
  weights: IndexWeights = ndxNewsWeights,
): SentimentSnapshot | undefined {
  if (typeof payload !== 'object' || !payload || Array.isArray(payload))
    throw new ServiceError('invalid', 'EODHD Sentiments : format de réponse incompatible.');
  const recent = recentEntries(payload, now, weights);
  const date =
    recent
      .map(entry => entry.date)
      .sort()
      .at(-1) ?? '';
  // The map keeps the last row when two names lead to the same symbol, so no weight counts twice.
  const entries = [
    ...new Map(recent.filter(entry => entry.date === date).map(entry => [entry.symbol, entry])).values(),
  ];
  const coveredWeight = sum(entries.map(({ weight }) => weight));
  // The whole universe counts here, answered or not. With weights 6 and 2 out of 10 and scores 0.5
  // and -0.1, coverage is 0.8 and the score (3 - 0.2) / 8 = 0.35.
  const totalWeight = sum([...weights.values()].map(weight => Math.max(0, weight)));
  if (!coveredWeight) return undefined;
  return {
    source: 'EODHD',
    basis: 'daily',
    date,
    fetchedAt: now,
    entries,
    coverage: coveredWeight / totalWeight,
    score: sum(entries.map(({ score, weight }) => score * weight)) / coveredWeight,
    coveredWeight,
    observations: sum(entries.map(({ count }) => count)),
    universe: weights.size,
  };
}
