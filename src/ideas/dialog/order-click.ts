/*
 * Guards an order between the click and its departure. `reviewOf` builds the question for an order
 * that goes against the plan's bias or carries a probability warning. `isStillCurrent` later
 * repeats the decisive checks on fresh data and sizes the order again. Both use `opposition`, so
 * they agree on what counts as against the bias.
 */
import type { TradeBiasPlan, TradeIdeaSnapshot } from '../../journal/review/types';
import { meetsRewardRisk } from '../../journal/sizing/reward-risk';
import { formatElapsed } from '../../journal/statistics/elapsed';
import type { BiasReview } from '../../trading/risk/types';
import { joinParts } from '../model/formats';
import { sideWord } from '../model/idea';
import { assessTradeIdeaSizing } from '../model/idea-sizing';
import { typedIdeaQuality } from '../model/quality';
import type { TypedIdea } from '../model/types';
import type { Findings } from './findings';
import { hasUnconfirmedDrawdown, type OrderConditions, type OrderDraft } from './order-draft';

/** How things stand when a click on the send button is checked again. */
export interface PresentConditions
  extends Pick<OrderConditions, 'scope' | 'accounts' | 'policy' | 'probabilityPolicy'> {
  /** Absent once the dialog is closed. */
  idea?: TypedIdea;
  unit?: string;
  snapshot?: TradeIdeaSnapshot;
}

/**
 * A plan against the side but without a label gives an empty string, so callers must compare with
 * undefined and not test for truth. For a long, side 1, only a direction of -1 opposes.
 */
const opposition = (plan: TradeBiasPlan | undefined, side: number) =>
  plan?.direction === -side ? (plan.label ?? '') : undefined;

/** The question before an order against the bias or with a doubtful past; nothing for any other. */
export function reviewOf(
  { idea, plan, signals }: Findings,
  { probabilityWarning, texts }: OrderDraft,
): BiasReview | undefined {
  const opposed = opposition(plan, idea.side);
  if (opposed === undefined && !probabilityWarning) return undefined;
  const reasons = signals.flatMap(({ text, direction }) => (text ? [{ text, direction }] : []));
  const bias = { label: opposed, context: plan?.context, arguments: reasons };
  return {
    mode: 'warn',
    order: texts.draft,
    ...(probabilityWarning && {
      title: 'Revue de l’idée de trade',
      question: 'Confirmer cet ordre malgré les réserves indiquées ?',
    }),
    message: joinParts(' ', [
      opposed !== undefined &&
        `Le biais ${opposed.toLowerCase()} s’oppose au ${sideWord(idea.side)} proposé.`,
      probabilityWarning,
    ]),
    horizons: opposed === undefined ? [] : [{ label: formatElapsed(idea.durationMs), conflict: true, bias }],
  };
}

/** Whether the order that the trader saw at his click would still be prepared, with at least its quantity. */
export function isStillCurrent(
  { idea, profile, plan: clicked }: Findings,
  { input, sizing: { quantity } }: OrderDraft,
  { snapshot, idea: analysed, unit, ...present }: PresentConditions,
): boolean {
  // Ideas are compared by identity: analysing the same values again makes a new object and voids
  // the click. A closed dialog passes no idea and fails here too.
  if (analysed !== idea || unit !== profile.biasKey || !snapshot?.live) return false;
  // Compares the policies by content, so equal rules in a newly built object still match.
  const rules = ({ policy, probabilityPolicy }: Pick<typeof input, 'policy' | 'probabilityPolicy'>) =>
    JSON.stringify([policy, probabilityPolicy]);
  if (rules(present) !== rules(input) || !meetsRewardRisk(idea, snapshot.minimumRewardRisk)) return false;
  const { plan } = snapshot.analysisFor(profile);
  const opposed = opposition(plan, idea.side);
  // An opposing bias is accepted only if it opposed at the click under the same label, since that
  // is what the trader was shown. One that has since vanished does not block.
  if (opposed !== undefined && opposed !== opposition(clicked, idea.side)) return false;
  // Later spreads win: present account and policies replace those of the draft, and the clicked
  // quantity is requested as the manual size.
  const sizing = assessTradeIdeaSizing({
    ...input,
    ...present,
    plan,
    manualSize: quantity,
    asOf: snapshot.now,
    quality: { ...input.quality, ...typedIdeaQuality(plan, idea) },
  });
  // After a click on 3, a new sizing of 2 refuses the order, while 3 lets it pass unless the
  // drawdown is unconfirmed.
  return sizing.quantity >= quantity && !hasUnconfirmedDrawdown(sizing);
}
