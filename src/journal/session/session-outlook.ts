/*
 * Turns the window votes into points for the length of a horizon, adds them to the score of the
 * plan and derives the bias again from the sum. The plan passed in is never changed: the result is
 * the same object without a reading, otherwise a copy that carries sessionBias.
 */
import { hour } from '../../market-time/time/clock';
import { biasLabel } from '../adjustments/bias-label';
import { biasFromOutlookScore, outlookBiasScore } from '../analysis/bias-score';
import type { JournalPlan } from '../types';
import { frameDuration } from '../unit-window';
import type { SessionBiasReading } from './types';
import { sessionBiasContribution } from './window-bias';

const week = 168 * hour;

/** Adds the points of the active session windows to the bias of a horizon, which they may strengthen, weaken or turn. */
export function applySessionOutlook(
  plan: JournalPlan,
  context: SessionBiasReading | undefined,
  { horizon = 'general', durationMs }: { horizon?: string; durationMs?: number } = {},
): JournalPlan {
  const duration = durationMs ?? frameDuration(horizon) ?? (horizon === 'general' ? hour : week);
  const reading = sessionBiasContribution(context, duration / 60_000);
  if (!reading) return plan;
  // Points need a bias to act on, so the rows stay for display with their points set to zero.
  if (!Number.isFinite(plan.direction)) {
    const rows = reading.rows.map(row => ({ ...row, points: 0 }));
    return { ...plan, sessionBias: { ...reading, rows, active: false, points: 0 } };
  }

  // Points are hundredths of the score: 20 points add 0.2.
  const score = outlookBiasScore(plan) + reading.points / 100;
  const read: JournalPlan = { ...plan, sessionBias: { ...reading, score } };
  if (!reading.points) return read;
  const bias = biasFromOutlookScore(score);
  const isTurned = bias.direction !== plan.direction;
  // With direction and strength unchanged, the plan keeps its own label and tone.
  if (!isTurned && (!bias.direction || bias.strength === plan.strength)) return read;
  const amended = { ...read, ...bias, label: biasLabel(bias, plan.recap !== undefined) };
  if (!isTurned) return amended;
  // The levels belonged to the other side.
  const { range, sl, tp, entryLevels, ...rest } = amended;
  return rest;
}
