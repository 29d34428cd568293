/*
 * Turns the findings on an idea and the conditions of an account into a sized order with its
 * French texts. draftOrder first settles whether the order is allowed, passes that to
 * assessTradeIdeaSizing as eligibility, then derives permission, margin request and texts from the
 * resulting sizing. The status is the first reason that applies: statusOf checks the order as a
 * whole, then hands over to sizingStatus, which ends in constraintsLine when the checks leave no
 * quantity. The module keeps no state between calls.
 */
import { meetsRewardRisk } from '../../journal/sizing/reward-risk';
import { probabilitySummary } from '../../journal/sizing/trade-probability';
import type { ProbabilityPolicy, SizingAccount, SizingSettings } from '../../journal/sizing/types';
import { number } from '../../shell/formats';
import { counted } from '../../shell/french';
import type { TradeIdeaScope } from '../accounts/types';
import { joinParts, usd } from '../model/formats';
import { assessTradeIdeaSizing, type IdeaSizingInput } from '../model/idea-sizing';
import { ideaEntryRestriction, reversalOpinion, technicalBlock } from '../model/opinion';
import { marketQuality, typedIdeaQuality } from '../model/quality';
import type { TradeIdeaSizing } from '../model/types';
import type { MarginReading } from '../sending/margin-preview';
import { alreadySent } from '../sending/sender';
import type { Findings } from './findings';

/** The account and the trader's choices under which an idea is sized. */
export interface OrderConditions {
  /**
   * Absent when no account is selected; the draft line then asks for one.
   */
  scope?: TradeIdeaScope;
  /** The idea was analysed on this very account. */
  isSameScope: boolean;
  accounts: readonly SizingAccount[];
  policy: SizingSettings;
  probabilityPolicy: ProbabilityPolicy;
  /**
   * Absent until a reading has been started. A pending reading is present too, which keeps
   * wantsMargin from asking again.
   */
  margin?: MarginReading;
  manualSize?: number;
  /**
   * Blocks sending and a new margin request, but the idea is still sized and its texts are still
   * written.
   */
  isSent: boolean;
  /** The first count has taken too long: it holds nothing back any more. */
  isLate?: boolean;
}

/** An idea as an order for an account, with its French texts. */
export interface OrderDraft {
  input: IdeaSizingInput;
  sizing: TradeIdeaSizing;
  /**
   * Needs a positive quantity besides the permission, and a drawdown that doesn't rest on a typed
   * value alone.
   */
  canSend: boolean;
  /** The broker must be asked for the margin. */
  wantsMargin: boolean;
  /** Why the trader is asked before it leaves; empty when the past speaks for it. */
  probabilityWarning: string;
  /**
   * An empty string means that there is nothing to say.
   */
  texts: { draft: string; budget: string; warning: string; status: string };
}

/** Whether a real account's drawdown is only the typed one. */
export const hasUnconfirmedDrawdown = ({ row }: TradeIdeaSizing): boolean =>
  Boolean(row?.drawdownConditional && !row.simulated);

/** Too few cases so far would allow the one contract that the whole count may forbid. */
const awaitsCount = ({ pending, unit, qualification }: Findings, { isLate }: OrderConditions) =>
  !isLate && pending && !unit.retained && !qualification.enough;

/**
 * The quantity is named only when positive, so an order without contracts still shows its side and
 * its prices.
 */
function draftLine({ idea }: Findings, scope: TradeIdeaScope | undefined, quantity: number): string {
  if (!scope) return 'Sélectionne un compte de trading sur le graphique.';
  const kind = idea.orderType === 'market' ? 'au marché · confirmation immédiate à revalider' : 'limite';
  return joinParts(' · ', [
    scope.label,
    `${idea.side > 0 ? 'Achat' : 'Vente'} ${kind}`,
    quantity > 0 && counted(quantity, 'contrat'),
    `${number(idea.entry)} · TP ${number(idea.target)} · SL ${number(idea.stop)}`,
  ]);
}

/**
 * A missing cost per contract becomes NaN, which fails the isFinite test and drops that part. With
 * 2 contracts at 150 each, the estimated risk is 300.
 */
function budgetLine({
  budget,
  assessment,
  row,
  perContract = NaN,
  suggested,
  quantity,
}: TradeIdeaSizing): string {
  // Only a missing budget empties the line; a budget of 0 is still shown.
  if (budget === undefined) return '';
  return joinParts(' · ', [
    `Budget de référence · ${usd(budget)}`,
    `Qualité ${assessment.grade} · budget modulé ${row?.budget === undefined ? 'indisponible' : usd(row.budget)}`,
    Number.isFinite(perContract) && `${usd(perContract)} / contrat, frais et glissement inclus`,
    `Quantité suggérée ${suggested}`,
    row?.conditional && 'conditionnelle',
    quantity > 0 && `Risque estimé ${usd(quantity * perContract)}`,
  ]);
}

/** The constraints are many: those that alone leave no quantity come first. */
function constraintsLine({ idea, plan, snapshot }: Findings, { row }: TradeIdeaSizing): string {
  const restriction = ideaEntryRestriction(idea, plan, snapshot.now);
  // A Set keeps the order of insertion and drops repeats, so a reason that the row also lists
  // appears once, at its first place. A row with no risk quantity but an existing reserve doesn't
  // get the budget message.
  const reasons = new Set([
    !restriction.allowed && restriction.reason,
    (!row || (row.riskQuantity === 0 && row.existingReserve === 0)) &&
      'Budget modulé insuffisant pour un contrat.',
    ...(row?.constraints ?? []),
  ]);
  return joinParts(' ', [...reasons]);
}

/**
 * The order of the tests matters. Missing budget and a zero maximum come before the wait for the
 * count, since neither depends on it, and the margin is discussed only once the count no longer
 * holds the order back.
 */
function sizingStatus(found: Findings, conditions: OrderConditions, sizing: TradeIdeaSizing): string {
  const { scope, margin } = conditions;
  const { budget, maximum, needsMargin, max, row } = sizing;
  if (budget === undefined)
    return scope?.marginMessage || 'Marge disponible ou valeur du compte indisponible.';
  if (!maximum) return 'Le budget au SL est insuffisant pour un contrat.';
  if (awaitsCount(found, conditions)) return 'Calcul statistique en cours : l’envoi attend son résultat.';
  // While a margin is needed this branch always returns, so the later texts are for accounts that
  // need none. A finished reading without error gives an empty status as long as max is positive.
  if (needsMargin) {
    if (!margin || margin.pending) return 'Calcul de la marge initiale IBKR…';
    return margin.error || (max ? '' : 'Quantité nulle après les contrôles de risque et de marge.');
  }
  // Here the budget allowed at least one contract, yet the final max is zero, so the other
  // constraints have to explain it.
  if (!max) return constraintsLine(found, sizing);
  return row?.conditional
    ? 'Quantité conditionnelle : vérification finale du ticket et du courtier requise.'
    : '';
}

/**
 * The first reason that applies wins. The typed drawdown comes first, so its notice is shown even
 * when the Reward/Risk is too low or the order was already sent.
 */
function statusOf(found: Findings, conditions: OrderConditions, sizing: TradeIdeaSizing): string {
  const { idea, plan, snapshot } = found;
  const { scope, isSameScope, isSent } = conditions;
  if (hasUnconfirmedDrawdown(sizing))
    return 'Quantité indicative : confirme le drawdown réel du compte auprès du courtier avant tout envoi.';
  if (!meetsRewardRisk(idea, snapshot.minimumRewardRisk))
    return `Ajuste le TP ou le SL pour respecter le Reward/Risk minimal de ${number(snapshot.minimumRewardRisk)}.`;
  if (isSent) return alreadySent;
  if (scope && !isSameScope)
    return 'Le compte a changé. Relance l’analyse pour préparer l’ordre sur ce compte.';
  // An error of the account hides a technical block, because the account must work before the idea
  // matters.
  const block = scope?.error || technicalBlock(idea, plan)?.reason;
  if (block) return block;
  // Reached without the same scope only when no account is selected, which the draft line already
  // says. Without a live quote the status stays empty too.
  if (!isSameScope || !snapshot.live) return '';
  return plan ? sizingStatus(found, conditions, sizing) : (found.unit.error ?? '');
}

/** Sizes an analysed idea for the chart's account, and tells whether it may be sent. */
export function draftOrder(found: Findings, conditions: OrderConditions): OrderDraft {
  const { idea, snapshot, profile, plan, sample, qualification, obstacle, signals } = found;
  const { scope, isSameScope, accounts, policy, probabilityPolicy, margin, manualSize, isSent } = conditions;
  // Says nothing about the idea itself: the account must be the analysed one, free of errors, and
  // the quote live.
  const isFree = isSameScope && !scope?.error && snapshot.live;
  // Without a plan none of the journal's guards has been asked.
  const allowed =
    isFree &&
    plan !== undefined &&
    meetsRewardRisk(idea, snapshot.minimumRewardRisk) &&
    !awaitsCount(found, conditions);
  const source = snapshot.live ? snapshot.sourceFor(profile.resolution) : undefined;
  // The scope is left out after a change of account, so that the idea isn't sized with the figures
  // of an account it wasn't analysed on.
  const input: IdeaSizingInput = {
    scope: isSameScope ? scope : undefined,
    accounts,
    contract: snapshot.contract,
    idea,
    plan,
    sample,
    breakEven: qualification.breakEven,
    obstacle,
    policy,
    probabilityPolicy,
    sourceFor: snapshot.sourceFor,
    asOf: snapshot.now,
    marginMaximum: margin?.maximum,
    manualSize,
    quality: { ...typedIdeaQuality(plan, idea), ...marketQuality(signals, source) },
    eligibility: { allowed },
  };
  // Runs even when sending isn't allowed, so that the budget and quantity texts can still be
  // written.
  const sizing = assessTradeIdeaSizing(input);
  // Doubt needs enough cases. With enough cases, allowed true and favorable false, the text is
  // "Idée exploratoire."; with allowed false it is "Seuil choisi non atteint."; with too few cases
  // there is no warning.
  const isDoubtful = qualification.enough && !(qualification.favorable && qualification.allowed);
  const doubt = qualification.allowed ? 'Idée exploratoire.' : 'Seuil choisi non atteint.';
  const probabilityWarning = isDoubtful ? `${doubt} ${probabilitySummary(qualification)}` : '';
  // True only for a bias of the opposite sign: side 1 against direction -1. A direction of 0 or a
  // missing plan opposes nothing.
  const opposition =
    plan?.direction === -idea.side && `${plan.label} · Le biais du Journal s’oppose à cet ordre.`;
  // The reversal opinion only accompanies the other two. On its own it leaves the warning text
  // empty.
  const warnings = [opposition, reversalOpinion(idea, plan)?.text, probabilityWarning];
  // isSent and the typed drawdown are tested here and not in allowed, because allowed also feeds
  // the sizing: they stop the sending without changing the eligibility that the quantities are
  // computed under.
  return {
    input,
    sizing,
    canSend: allowed && sizing.quantity > 0 && !isSent && !hasUnconfirmedDrawdown(sizing),
    wantsMargin: Boolean(
      sizing.needsMargin && sizing.maximum && !margin && !isSent && !technicalBlock(idea, plan),
    ),
    probabilityWarning,
    texts: {
      draft: draftLine(found, scope, sizing.quantity),
      budget: budgetLine(sizing),
      warning: opposition || isDoubtful ? joinParts(' ', warnings) : '',
      status: statusOf(found, conditions, sizing),
    },
  };
}
