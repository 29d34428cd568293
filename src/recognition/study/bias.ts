/*
 * Shifts the score behind a plan's bias by a few hundredths when one confirmed event has enough
 * counted cases. It picks the event, finds the score the plan stands on, moves it and grades it
 * again. The given plan is never modified: it comes back as it is when nothing qualifies,
 * otherwise as a copy with the evidence noted.
 */
import { biasLabel } from '../../journal/adjustments/bias-label';
import { biasFromOutlookScore } from '../../journal/analysis/bias-score';
import type { JournalPlan } from '../../journal/types';
import { clamp } from '../../shell/values/clamp';
import type { NqStudyEvidence, StudyFollowUp, StudyReading } from './types';
import { isConfirmation } from './words';

const centres = { weak: 0.33, normal: 0.6, strong: 0.85 };

function isBackedReversal(
  { setup, state, raw, recent, atrPts, level }: StudyReading,
  price: number,
  tick: number,
) {
  if (setup === 'Repli' || state === 'held' || !raw || raw.n < 100 || (recent.raw?.n ?? 0) < 50) return false;
  // The price may be off by the ATR, or by the 90th percentile when there is no ATR, but four
  // ticks are allowed at least: 1 point at a tick of 0.25.
  return Math.abs(price - level) <= Math.max(4 * tick, atrPts ?? raw.p90Pts ?? 0);
}

function beatsControl(forward: StudyFollowUp | undefined): boolean {
  if (!forward?.control) return false;
  const { valid, tp, grossLowR, control } = forward;
  if (valid < 150 || control.valid < 150) return false;
  // Both must hold: a low estimate above zero and above the control's, and a higher share of
  // targets, such as 110 / 200 against 90 / 200.
  return grossLowR > Math.max(0, control.grossLowR) && tp / valid > control.tp / control.valid;
}

/** Lets one well-counted event move the bias: a reversal by 4 points against it, a pullback by 3 with it. */
export function applyNqStudyBias(
  plan: JournalPlan,
  evidence: NqStudyEvidence | undefined,
  minutes: number,
  price = NaN,
  tickSize = 0.25,
): JournalPlan {
  const { direction, strength = 'weak' } = plan;
  // NaN minutes fail the comparison too, and a caller without a price gets NaN, so both leave the
  // plan unchanged.
  if (!evidence || !direction || !(minutes > 0 && minutes <= 60) || !Number.isFinite(price)) return plan;
  // The price must lie beyond the level in the event's own direction; a price exactly at the level
  // gives 0 and doesn't count.
  const confirmed = evidence.patterns.filter(
    one => isConfirmation(one) && (price - one.level) * one.direction > 0,
  );
  const reversal = confirmed.find(
    one => one.direction === -direction && isBackedReversal(one, price, tickSize),
  );
  const pullback = confirmed.find(
    one =>
      one.setup === 'Repli' &&
      one.direction === direction &&
      beatsControl(one.forward) &&
      beatsControl(one.recent.forward),
  );
  // One event at most has an effect: the first reversal goes before any pullback, and impacts
  // aren't added up.
  const chosen = reversal ?? pullback;
  if (!chosen) return plan;
  const biasImpact = (reversal ? 4 : 3) * chosen.direction;
  const isOwnBias = (score = NaN) => {
    const graded = biasFromOutlookScore(score);
    return graded.direction === direction && graded.strength === strength;
  };
  const scores = [plan.marketIndexBias?.score, plan.sessionBias?.score, plan.technicalAgreement];
  // Takes the first score that grades to the plan's own direction and strength, so the shift
  // starts from a number that agrees with what the plan says.
  const reference = scores.find(isOwnBias) ?? centres[strength] * direction;
  const score = clamp(reference + biasImpact / 100, -1, 1);
  const noted = { ...plan, nqStudy: { ...evidence, biasImpact, biasPattern: chosen.title } };
  // Within the same grade only the note is added; label, levels and stored scores stay.
  if (isOwnBias(score)) return noted;
  const bias = biasFromOutlookScore(score);
  const moved = { ...noted, ...bias, label: biasLabel(bias, plan.recap !== undefined) };
  if (bias.direction === direction) return moved;
  // Range, stop, targets and entries were set for the former direction, so they are dropped once
  // it changes.
  const { range, sl, tp, entryLevels, ...turned } = moved;
  return turned;
}
