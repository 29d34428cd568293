/*
 * Turns a chosen idea into a number of contracts, or into a French reason for none. Checks of the
 * account, its funds, an addition and the margin run first, and the first reason found ends the
 * work. The smaller of an equity budget and a cushion budget is then scaled by the lead over
 * break-even. What the held position already risks comes off it, and the rest is divided by the
 * loss of one contract.
 */
import { contractCost } from '../../../journal/sizing/contract-cost';
import { maximumAccountRiskPercent } from '../../../journal/sizing/settings';
import type { ProbabilityAssessment, SizedContract } from '../../../journal/sizing/types';
import type { TradeIdea } from '../../../journal/trade/types';
import type { HeldPosition } from '../../accounts/types';
import { accountEligibilityReason, type ProposalScope } from './scope';
import type { AutomationSettings } from './settings';

/** The contracts of a proposal. Amounts are in US dollars. */
export interface CalibratedSizing {
  quantity: number;
  action: 'entry' | 'reinforce';
  budget: number;
  /** Most risk of a trade on this account, and that in per cent of its equity. */
  accountRiskLimit: number;
  riskPercent: number;
  /** Lost at the stop, costs included: by one contract, and by the whole position. */
  perContract: number;
  combinedRisk: number;
  /** What it was sized for. */
  scope: ProposalScope;
}

type Terms = Pick<TradeIdea, 'side' | 'entry' | 'stop'>;

/** The control's lower bound must lead break-even by this much to earn the whole budget. */
const fullLead = 0.2;

function missingFunds({ equity = 0, cushion, simulated, propFirm }: ProposalScope, perContract: number) {
  const hasCushion = Number.isFinite(cushion);
  // Negated so that a NaN cost or equity is refused as well. A simulation may go on without a
  // cushion, an account may not.
  if (!(perContract > 0 && equity > 0 && equity < Infinity) || (!simulated && !hasCushion))
    return 'Solde et marge de perte du compte requis pour proposer la quantité.';
  if (propFirm && !hasCushion)
    return 'Simulation prop firm : drawdown disponible requis, sans le déduire du capital nominal.';
  return cushion === 0 ? 'Drawdown disponible nul : aucune quantité supplémentaire proposée.' : undefined;
}

function refusedAddition({ side, entry }: Terms, position: HeldPosition, isWanted: boolean) {
  // An unknown average becomes NaN, which fails the test for a winning position, and an unknown
  // stop becomes 0, which fails the next one: missing data refuses the addition.
  const { quantity, average = Number.NaN, stop = 0 } = position;
  if (!quantity) return undefined;
  if (Math.sign(quantity) !== side)
    return 'Position opposée : proposition de fermeture avant toute nouvelle entrée.';
  if (!isWanted) return 'Pyramide désactivée.';
  if (!((entry - average) * side > 0)) return 'Renfort bloqué : la position doit déjà être gagnante.';
  if (!(stop > 0)) return 'Renfort bloqué : SL actuel couvrant la position non vérifié.';
  return (entry - stop) * side > 0 ? undefined : 'Renfort bloqué : stop actuel déjà atteint ou invalide.';
}

function missingMargin({ propFirm, availableMargin, simulated }: ProposalScope) {
  // An unknown margin passes; exactly 0 refuses.
  if (propFirm || availableMargin !== 0) return undefined;
  return simulated
    ? 'Marge manuelle disponible nulle : quantité simulée 0.'
    : 'Marge initiale disponible nulle : quantité 0.';
}

/** How many contracts fit the risk budget, which shrinks with a thin control; else why none does, in French. */
export function sizeCalibratedTrade(
  idea: Terms,
  contract: SizedContract,
  scope: ProposalScope,
  validation: Pick<ProbabilityAssessment, 'interval' | 'breakEven'>,
  position: HeldPosition,
  settings: AutomationSettings,
): CalibratedSizing | { quantity: 0; reason: string } {
  const { riskPercent, cushionPercent, maxContracts, commission, slippage } = settings;
  const lossTo = (stop: number) =>
    contractCost(contract, Math.abs(idea.entry - stop), { commission, slippageTicks: slippage });
  const perContract = lossTo(idea.stop);
  const reason =
    accountEligibilityReason(scope, position) ??
    missingFunds(scope, perContract) ??
    refusedAddition(idea, position, settings.reinforce) ??
    missingMargin(scope);
  if (reason) return { quantity: 0, reason };

  const accountRiskLimit = (scope.equity! * Math.min(riskPercent, maximumAccountRiskPercent)) / 100;
  // Without a cushion this is infinite, so the equity budget decides alone.
  const drawdownBudget = ((scope.cushion ?? Infinity) * cushionPercent) / 100;
  const lead = (validation.interval?.low ?? 0) - validation.breakEven;
  // A low bound of 0.5 over a break-even of 0.4 leads by 0.1 and earns half the budget. A missing
  // interval counts as 0, and a thin or negative lead still keeps a quarter.
  const scale = Math.min(1, Math.max(0.25, lead / fullLead));
  const budget = Math.max(0, Math.min(accountRiskLimit, drawdownBudget)) * scale;

  const held = Math.abs(position.quantity ?? 0);
  // Measured from the new entry to the current stop, not from the average. When flat, the product
  // is skipped, so the absent stop is not read.
  const existingRisk = held && held * lossTo(position.stop!);
  const room = Math.min(maxContracts, scope.contracts ?? Infinity) - held;
  // An addition is one contract at most. With a budget of 250, 60 lost per contract and room for
  // 3, a flat account gets min(3, floor(4.17)) = 3.
  const quantity = Math.min(held ? 1 : room, room, Math.floor((budget - existingRisk) / perContract));
  // Also catches a negative room or remainder, and NaN.
  if (!(quantity > 0))
    return {
      quantity: 0,
      reason: 'Budget du risque combiné, de marge initiale ou limite de contrats insuffisants.',
    };
  const action = held ? 'reinforce' : 'entry';
  const combinedRisk = existingRisk + quantity * perContract;
  return { quantity, action, budget, accountRiskLimit, riskPercent, perContract, combinedRisk, scope };
}
