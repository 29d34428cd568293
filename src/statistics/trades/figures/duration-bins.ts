import type { Closing, RoundTrip } from '../types';
import { resultOf } from './result';

/** The classes of held time; each ends just before its limit, in seconds. */
export const durationBins = [
  { limit: 15, label: '< 15 s' },
  { limit: 45, label: '15–45 s' },
  { limit: 60, label: '45 s – 1 min' },
  { limit: 120, label: '1–2 min' },
  { limit: 300, label: '2–5 min' },
  { limit: 600, label: '5–10 min' },
  { limit: 1800, label: '10–30 min' },
  { limit: 3600, label: '30 min – 1 h' },
  { limit: 7200, label: '1–2 h' },
  { limit: 14_400, label: '2–4 h' },
  { limit: Infinity, label: '4 h et plus' },
] as const;

/** The closings of one class of held time. */
export interface DurationBin {
  label: string;
  count: number;
  wins: number;
}

/** The held time in ms; not a number without an entry. */
export const tradeDuration = ({ entry, exit }: RoundTrip): number => exit.time - (entry.time ?? Number.NaN);

/** The class of a trade's held time, −1 without an entry. */
export function durationIndex(trade: RoundTrip): number {
  const held = tradeDuration(trade);
  return durationBins.findIndex(({ limit }) => held < limit * 1000);
}

/** Counts the closings and the wins of every class. */
export function replayDurationStats(closings: readonly Closing[]): DurationBin[] {
  const bins = durationBins.map(({ label }): DurationBin => ({ label, count: 0, wins: 0 }));
  for (const closing of closings) {
    const bin = bins[durationIndex(closing)];
    if (!bin) continue;
    bin.count++;
    if (resultOf(closing) > 0) bin.wins++;
  }
  return bins;
}

/** Sorts by held time for "shortest" and "longest", trades without one last. Any other order is kept. */
export function sortByDuration<Trade extends RoundTrip>(trades: readonly Trade[], order: string): Trade[] {
  if (order !== 'shortest' && order !== 'longest') return [...trades];
  const sign = order === 'shortest' ? 1 : -1;
  const timed = (trade: Trade) => Number.isFinite(tradeDuration(trade));
  return trades
    .filter(timed)
    .sort((a, b) => sign * (tradeDuration(a) - tradeDuration(b)))
    .concat(trades.filter(trade => !timed(trade)));
}
