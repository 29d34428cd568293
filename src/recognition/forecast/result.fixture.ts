/*
 * Builds a recognition result from counts per category, with the real summary computed over
 * made-up analogs. The analogs of a category share their first and last close and differ only in
 * the middle, so means and targets can be worked out by hand.
 */
import { summarizeRecognition } from '../search/summary';
import type {
  RecognitionCategory,
  RecognitionMatch,
  RecognitionQuery,
  RecognitionResult,
} from '../search/types';

/**
 * Points from 100 to the last close. 10.1 is off the 0.25 grid, so a rounded target differs from
 * the mean close.
 */
const moves = { continuation: 10.1, correction: -5, reversal: -20, neutral: 0 };

/** The answer to a query about a rising chart: so many analogs of each category, each in two steps from 100. */
export function resultOf(
  query: Pick<RecognitionQuery, 'asOf' | 'horizon'>,
  counts: Partial<Record<RecognitionCategory, number>> = {
    continuation: 25,
    correction: 15,
    reversal: 5,
    neutral: 5,
  },
): RecognitionResult {
  const { asOf, horizon } = query;
  const matches = Object.entries(counts).flatMap(([key, count]) =>
    Array.from({ length: count }, (_, index): RecognitionMatch => {
      const category = key as RecognitionCategory;
      // The middle close runs from 100 to 106, which gives the analogs different swings.
      const closes = [100, 100 + (index % 7), 100 + moves[category]];
      const future = [1, 2].map(step => {
        // Step 1 takes the first two closes, step 2 the last two, so each candle opens on the
        // close before it.
        const [o, c] = closes.slice(step - 1);
        const offset = (horizon * step) / 2;
        return { o, c, h: Math.max(o, c) + 30, l: Math.min(o, c) - 10, offset, partial: false, time: 0 };
      });
      const projectedChange = moves[category];
      return {
        rank: index,
        start: 0,
        cut: 0,
        futureEnd: 0,
        mse: 0,
        history: [],
        future,
        category,
        projectedChange,
      };
    }),
  );
  // `futureEnd` of 0 and the empty pattern let every analog count as observed for a query after
  // time 0.
  return {
    ...summarizeRecognition(matches, 1, 100, 10),
    asOf,
    horizon,
    matches,
    anchor: 100,
    atr: 10,
    minutes: 5,
    partialMinutes: 0,
    pattern: [],
    scanned: 900,
    coverage: { start: '2024-01-02T00:00:00Z', end: '2026-01-02T00:00:00Z' },
  };
}
