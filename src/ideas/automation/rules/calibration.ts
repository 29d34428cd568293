import { evaluateTradeProbability } from '../../../journal/sizing/trade-probability';
import type { ProbabilityAssessment, SizedContract } from '../../../journal/sizing/types';
import type { OutcomeSample } from '../../../recognition/archive/types';
import type { Candidate } from './grid';
import type { AutomationSettings } from './settings';

/** A candidate with its past cases in the archive. */
export interface SampledCandidate {
  idea: Candidate;
  sample: OutcomeSample;
}

/** The chosen candidate, judged on the cases before 2024 and on those since. */
export interface CalibratedTrade extends SampledCandidate {
  training: ProbabilityAssessment;
  validation: ProbabilityAssessment;
}

const fewestTraining = 50;
const fewestControl = 30;

/** What a trade gave after costs on the older cases, in units of its risk. */
export const calibrationScore = ({ training }: Pick<CalibratedTrade, 'training'>): number =>
  training.conservativePoints! / training.risk;

/**
 * Chooses a pair on the older cases; the newer ones can only accept or refuse it. Trying the next pair after a refusal
 * would make the control part of the choice.
 */
export function selectCalibratedTrade(
  candidates: readonly SampledCandidate[],
  contract: SizedContract,
  { minimum, edge, commission, slippage }: AutomationSettings,
): CalibratedTrade | { reason: string } {
  const policy = { minimum, edge, commission, slippage, mode: 'adaptive', strict: true };
  const [winner] = candidates
    .filter(({ sample }) => (sample.training?.entered ?? 0) >= fewestTraining)
    .map(({ idea, sample }) => ({
      idea,
      sample,
      training: evaluateTradeProbability(idea, contract, sample.training, policy),
    }))
    .filter(({ training }) => training.valid)
    .sort((a, b) => calibrationScore(b) - calibrationScore(a));
  if (!winner) return { reason: 'Calibrage : au moins 50 entrées comparables avant 2024 requises.' };
  if (!winner.training.allowed)
    return { reason: 'Aucun avantage suffisant sur le calibrage 2008–2023 après frais.' };
  const control = winner.sample.validation;
  if ((control?.entered ?? 0) < fewestControl)
    return { reason: 'Contrôle depuis 2024 : au moins 30 entrées comparables requises.' };
  const validation = evaluateTradeProbability(winner.idea, contract, control, policy);
  if (!validation.allowed)
    return { reason: 'Le meilleur calibrage ne passe pas le contrôle historique depuis 2024.' };
  return { ...winner, validation };
}
