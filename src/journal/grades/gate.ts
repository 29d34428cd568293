import type { VoiceDecision } from '../trade/types';
import { joinSentences } from './accessible-label';
import { proposedOrder, waitingLabel } from './consensus-verdict';
import { matchingSizingAccount } from './sizing-account';
import type { PositionSizing, ScenarioCard, TechnicalRiskVerdict, TradeCall } from './types';

/** A trade call after a check, with the French reason where it was withdrawn. */
export interface CheckedCall {
  decision?: TradeCall;
  message?: string;
}

/** Gives a call the size that its account allows, and as many targets and stops as there are contracts. */
export function sizeTradeCall(decision: VoiceDecision, report: PositionSizing): CheckedCall {
  const { sizing, levels } = decision;
  if (sizing?.key === undefined) return { decision };
  const { accounts, probability, grade } = report;
  const account = matchingSizingAccount(accounts, sizing);
  if (!account)
    return {
      message:
        'Quantité sur compte réel indisponible. Le scénario reste à vérifier avec le compte sélectionné.',
    };
  const { label, constraints, propFirm } = account;
  const conditional = sizing.conditional || account.conditional;
  const isAllowed = account.simulated || (probability.allowed && probability.favorable);
  const suggested = isAllowed ? Math.min(sizing.suggested ?? 0, account.quantity) : 0;
  if (!(suggested > 0)) return { message: `Taille proposée nulle pour ${label}. ${constraints.join(' ')}` };
  const isSized = ({ tag }: { tag: string }) => Number(/\d+/.exec(tag)?.[0] ?? 0) <= suggested;
  return {
    decision: {
      ...decision,
      sizing: { ...sizing, suggested, label, conditional, propFirm, grade },
      levels: levels.filter(isSized),
    },
  };
}

/** Withdraws a call that the account's own rule forbids. */
export function filterTradeCall(call: CheckedCall, risk: TechnicalRiskVerdict | undefined): CheckedCall {
  return risk?.allowed === false ? { message: `Gestion du risque. ${risk.reason ?? ''}`.trim() } : call;
}

/** Withdraws a call whose own card asks to wait. */
export function judgeTradeCall(call: CheckedCall, card: ScenarioCard | undefined): CheckedCall {
  if (!card) return call;
  const { objective, repositioned, entryDetail } = card;
  const isOpposed = call.decision !== undefined && !proposedOrder(card, call.decision);
  if (!objective && !repositioned && !entryDetail && !isOpposed) return call;
  return { message: joinSentences([entryDetail ?? waitingLabel(card)]) };
}
