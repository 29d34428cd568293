/*
 * Scores how a trade did over several holding times and names the one with the best cautious
 * result per minute after costs. Each sample of an accepted duration becomes a row through the
 * probability evaluation, and the rows with enough cases are then compared. A refusal still
 * carries the rows, the method text and the counts, so a caller can show what was compared even
 * when no duration is given.
 */
import { positionSizingSettings } from '../sizing/settings';
import { evaluateTradeProbability } from '../sizing/trade-probability';
import type { SizedContract, SizingSettings } from '../sizing/types';
import type { OutcomeSample } from '../statistics/types';
import { journalTradeDurations } from '../trade/durations';
import type { TradeIdea } from '../trade/types';
import type { DurationEstimate, DurationRow } from './types';

/** Fewest past entries from which a duration is compared. */
const leastCases = 50;
const method =
  'Borne basse à 95 % du score TP/SL conservateur après frais, par minute ; au moins 50 cas par horizon.';

/** Past trades held for some minutes at most. */
export interface DurationSample {
  minutes: number;
  sample?: OutcomeSample;
  pending: boolean;
}

/** A trade and its past outcomes by duration. */
export interface DurationQuestion {
  idea: TradeIdea;
  contract?: SizedContract;
  policy?: SizingSettings;
  samples: readonly DurationSample[];
  asOf: number;
}

/** What a duration gave by minute. Cases without an end count as losses. */
function assessRow(
  { idea, contract, policy }: DurationQuestion,
  { minutes, sample, pending }: DurationSample,
): DurationRow {
  const { commission, slippageTicks: slippage } = positionSizingSettings(policy);
  // Only the duration changes in this copy, so the rows compare the same levels: 5 minutes becomes
  // 300,000 ms.
  const held = { ...idea, durationMs: minutes * 60_000 };
  const { valid, enough, frequency, interval, reward, risk, cost } = evaluateTradeProbability(
    held,
    contract,
    sample,
    { commission, slippage },
  );
  const n = sample?.entered ?? 0;
  const row = { minutes, n, pending, frequency, enough: valid && enough && n >= leastCases };
  if (!valid || !interval) return row;
  // The low end of the interval is taken as the win rate. With low 0.6, reward 20, risk 10 and
  // cost 1 this gives 12 - 4 - 1 = 7 points, or a score of 1.4 over 5 minutes.
  const lowerPoints = interval.low * reward - (1 - interval.low) * risk - cost;
  return { ...row, lowerPoints, score: lowerPoints / minutes };
}

/** Which duration gave a trade the best cautious result by minute. */
export function assessJournalTradeDuration(question: DurationQuestion): DurationEstimate {
  const rows = question.samples
    .filter(({ minutes }) => journalTradeDurations.includes(minutes))
    .map(sample => assessRow(question, sample));
  const known = rows.filter(({ enough }) => enough);
  const comparison = {
    rows,
    method,
    asOf: question.asOf,
    compared: known.length,
    minimumCases: leastCases,
    calibrated: false,
  } as const;
  const refuse = (reason: string) => ({ ...comparison, available: false, reason });
  // One unfinished row refuses the whole comparison, since its result could still change the
  // winner.
  if (rows.some(({ pending }) => pending)) return refuse('Comparaison des durées en cours');
  if (known.length < 2)
    return refuse('Historique insuffisant pour comparer au moins deux durées (50 cas chacune)');

  // A row without an interval has no lowerPoints and fails this test, which is why the score can
  // be asserted below. On equal scores the shorter duration wins.
  const best = known
    .filter(({ lowerPoints }) => lowerPoints! > 0)
    .toSorted((a, b) => b.score! - a.score! || a.minutes - b.minutes)[0];
  if (!best) return refuse('Aucune durée ne présente un avantage conservateur positif après frais');
  const { minutes, n, lowerPoints } = best;
  return {
    ...comparison,
    minutes,
    n,
    lowerPoints,
    available: true,
    reason: 'Durée idéale estimée sur les horizons comparés, sans garantie de durée optimale.',
  };
}
