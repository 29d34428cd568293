/*
 * Takes one more contract for a chart's protected IBKR position from the first plan to the send.
 * `startIbkrProtectedAdd` plans, asks the trader unless direct sending applies, then checks and
 * plans again inside `desk.run`, because the position, the quote or the relay may change while the
 * question is open. Orders from the ticket come in through `routeTicketAdd`, which leaves them
 * alone or claims them for the same add. The text helpers turn a plan into the question, and
 * nothing is kept here between calls.
 */
import { number } from '../../../shell/formats';
import { refused, unsent } from '../../../trading/action-result';
import { ibkrProtectionPrice } from '../../venue/quotes';
import { contextOf, type RelayDesk } from '../../venue/relay-desk';
import { modeLabel } from '../../venue/scope';
import { sentence } from '../../venue/sentence';
import type { Active, ProtectedAddPlan, RelayResult, RelayScope } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { ibkrProtectedAddLevelsValid } from '../account/readiness';
import {
  type AddEntry,
  type AddRefusal,
  addsTo,
  ibkrProtectedAddCoverage,
  ibkrProtectedAddPlan,
  ibkrProtectedAddRoute,
} from './protected-add';

/** Where a protected add comes from. */
export interface AddRequest {
  /** Without it, one contract at market. */
  entry?: AddEntry;
  /**
   * Asked again at each check before the send, so a caller can withdraw the add while the question
   * is still open.
   */
  active?: Active;
  /** "Envoi direct" counts for it. */
  direct?: boolean;
  /** A relay that is too old has its update shown. */
  openUpdate?: boolean;
  /** It is about to leave. */
  sending?(): void;
}

/** An order of the IBKR ticket. */
export interface TicketEntry extends AddEntry {
  account: string;
  conId: number;
  /**
   * `STK` makes `routeTicketAdd` leave the order to the ticket.
   */
  secType?: string;
}

/** TP 21 010,00 · SL 20 990,00. */
export const levelsText = ({ target, stop }: Pick<ProtectedAddPlan, 'target' | 'stop'>): string =>
  sentence(target !== null && `TP ${number(target)}`, stop !== null && `SL ${number(stop)}`);

function effectLines(plan: ProtectedAddPlan): string[] {
  const levels = levelsText(plan);
  // A short position has a negative quantity: -2 gives `Math.abs(-2) + 1`, so 3 contracts.
  const after = `Après exécution · ${Math.abs(plan.positionQuantity) + 1} contrats`;
  if (plan.type === 'LMT')
    return [
      `Protection attachée à cet ordre à son exécution · ${levels}.`,
      'L’ordre limite peut rester actif après la clôture de la position actuelle.',
    ];
  if (!plan.rebase)
    return [
      `${after} couverts aux prix actuels · ${levels}.`,
      'Confirmer l’ajout Paper sans recalcul du TP/SL ?',
    ];
  const label = plan.stop === null ? 'TP' : plan.target === null ? 'SL' : 'TP/SL';
  return [
    `${levels} pendant l’ajout.`,
    `${after} · recalcul ${label} en gardant la distance au nouveau prix moyen d’entrée.`,
  ];
}

function addQuestion(scope: RelayScope, plan: ProtectedAddPlan) {
  const price = plan.type === 'LMT' ? `à cours limite ${number(plan.price)}` : 'au marché';
  return {
    title: 'Ajouter un contrat protégé',
    lines: [
      `IBKR ${modeLabel(scope.mode)} · ${scope.id} · ${scope.contract.symbol}`,
      `Ajouter 1 contrat ${plan.side === 'BUY' ? 'Long' : 'Short'} ${price} ?`,
      ...effectLines(plan),
    ],
    yes: 'Confirmer l’ordre',
  };
}

/**
 * `technical` takes over `update`, which sets a refusal that calls for a newer relay apart from
 * the others.
 */
const refusal = ({ error, update }: AddRefusal): RelayResult => ({ ...refused(error), technical: update });

/** The position and its protections are those of the plan, and the price is still between them. */
function planHolds(desk: RelayDesk, scope: RelayScope, plan: ProtectedAddPlan): boolean {
  // A paused or grouped chart gives no context, so there is no coverage and the first comparison
  // below fails.
  const context = desk.paused() || desk.grouped() ? undefined : contextOf(desk, scope);
  const coverage = ibkrProtectedAddCoverage(context);
  return (
    coverage?.quantity === plan.positionQuantity &&
    coverage.entryPrice === plan.entryPrice &&
    coverage.stop === plan.stop &&
    coverage.target === plan.target &&
    !(plan.type === 'MKT' && coverage.workingLimits) &&
    ibkrProtectedAddLevelsValid(
      plan.stop,
      plan.target,
      ibkrProtectionPrice(context),
      Math.sign(coverage.quantity),
    )
  );
}

/** Adds one contract to the chart's protected position, once the trader knows what becomes of its TP and SL. */
export async function startIbkrProtectedAdd(desk: RelayDesk, request: AddRequest): Promise<void> {
  const { entry, active = () => true } = request;
  const planNow = () =>
    ibkrProtectedAddPlan(desk.context(), { paused: desk.paused(), grouped: desk.grouped() }, entry);
  // Taken before any wait: the question, `planHolds` and the send all use this one scope.
  const scope = desk.context()?.scope;
  const plan = planNow();
  if (plan.error !== undefined) {
    desk.report(refusal(plan));
    if (plan.update && request.openUpdate && scope) desk.ibkr().openRelayUpdate(scope.id);
    return;
  }
  // A market add that leaves TP and SL where they are is put to the trader even when direct
  // sending is on.
  const direct = request.direct && (plan.rebase || plan.type === 'LMT') && desk.sendsDirectly();
  if (!scope || (!direct && !(await desk.ask(addQuestion(scope, plan))))) return;
  await desk.run('entry', async wanted => {
    const stands = () =>
      wanted() && active() && (!direct || desk.sendsDirectly()) && planHolds(desk, scope, plan);
    if (!stands())
      return unsent('La position, la protection, le cours ou l’autorisation d’envoi IBKR a changé.');
    // The second plan takes the present quote and repeats the checks that `planHolds` doesn't
    // make, such as a recalculation that is still running.
    const again = planNow();
    if (again.error !== undefined) return refusal(again);
    // The trader agreed either to levels that move or to levels that stay, so a switch between the
    // two needs a new question.
    if (again.rebase !== plan.rebase)
      return unsent('Le relais IBKR a changé. Reprends l’ajout pour vérifier le mode de protection.');
    request.sending?.();
    return desk.ibkr().addProtected(scope, again, stands);
  });
}

/** Takes over an order of the IBKR ticket that adds to a protected position; false leaves it to the ticket. */
export function routeTicketAdd(desk: RelayDesk, entry: TicketEntry): boolean {
  const { account, conId } = entry;
  // The ticket can hold an order for an account or contract that the chart doesn't show, so the
  // position is looked up by the order's own account and contract.
  const snapshot = desk.ibkr().snapshot();
  const { position, orders } = holdingIn(snapshot, account, conId);
  const isProtected =
    orders.some(({ protection }) => protection) ||
    snapshot?.protectedPositions?.some(row => row.account === account && row.conId === conId);
  if (entry.secType === 'STK' || !addsTo(position?.quantity, entry) || !isProtected) return false;

  const context = desk.context();
  const route =
    context?.canSend && context.id === account && context.scope?.contract.conId === conId
      ? (ibkrProtectedAddRoute(context, entry) ?? {
          error: 'La position ou la protection IBKR a changé. Vérifie le graphique avant l’ajout.',
        })
      : {
          error:
            'Sélectionne le compte et l’échéance de cet ordre sur le graphique pour ajouter le contrat avec sa protection.',
        };
  if (route.error) desk.report(refused(route.error));
  else void startIbkrProtectedAdd(desk, { entry });
  // True after a refusal too, or the ticket would go on with the order that was just refused.
  return true;
}
