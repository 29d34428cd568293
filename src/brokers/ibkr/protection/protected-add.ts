/*
 * Decides whether one more contract may join a protected IBKR position, and takes that add to the
 * send. The chart's context supplies the relay's coverage, any running recalculation and the
 * quote; `ibkrProtectedAddPlan` turns them into a full plan or the first reason against it.
 * `startIbkrProtectedAdd` makes that plan before the question and once more inside `desk.run`,
 * with `planHolds` comparing the present state to what the trader saw. Ticket orders pass through
 * `routeTicketAdd` first, which settles whether they belong here at all.
 */
import { ibkrRelayOutdated, relayVersions } from '../../../feeds/relays/relay-versions';
import { number } from '../../../shell/formats';
import { refused, unsent } from '../../../trading/action-result';
import { ibkrProtectionPrice } from '../../venue/quotes';
import { contextOf, type RelayDesk } from '../../venue/relay-desk';
import { modeLabel } from '../../venue/scope';
import { sentence } from '../../venue/sentence';
import type { Active, BrokerChartContext, Planned, ProtectedAddPlan, RelayScope } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { ibkrProtectedAddCapability, ibkrProtectedAddLevelsValid } from '../account/readiness';
import type { IbkrRelaySnapshot } from '../snapshot';
import type { OrderBody, PlainOrder } from '../types';

type Context = BrokerChartContext | undefined;

/**
 * Keeps the rows of the chart's own account and contract. A flat or missing position, or an
 * equity, gives an empty list, so the callbacks of the two finders below run only when there is a
 * position to compare with.
 */
function rowsOf<Row extends { account: string; conId: number }>(
  context: Context,
  rows: Row[] | undefined,
): Row[] {
  if (!context?.position?.quantity || context.equity) return [];
  return rows?.filter(row => row.account === context.id && row.conId === context.scope?.contract.conId) ?? [];
}

/** The relay's word that its protections cover exactly this position. */
export const ibkrProtectedAddCoverage = (context: Context) =>
  rowsOf(context, context?.snapshot?.protectedPositions).find(
    row => row.quantity === context?.position?.quantity && row.entryPrice === context.position.entryPrice,
  );

/** The recalculation of TP and SL after an add, while it runs or is about the present size. */
export const ibkrProtectedAddAdjustment = (context: Context) =>
  rowsOf(context, context?.snapshot?.protectedAddAdjustments).find(
    row => row.state !== 'confirmed' || Math.abs(row.quantity) === Math.abs(context!.position!.quantity),
  );

/** A market or limit order in the direction of the position. */
const addsTo = (quantity: number | undefined, { side, type }: PlainOrder): boolean =>
  (type === 'MKT' || type === 'LMT') && (side === 'BUY' ? quantity! > 0 : quantity! < 0);

/** Nothing unless the order adds to a protected IBKR position: that goes one contract at a time. */
export function ibkrProtectedAddRoute(context: Context, entry: PlainOrder): { error?: string } | undefined {
  // Undefined and `{}` mean different things to a caller: the first says that the order is no
  // protected add, the second that it may go ahead as one.
  if (context?.provider !== 'IBKR' || context.equity || !addsTo(context.position?.quantity, entry))
    return undefined;
  // One order marked as protection is enough to claim the entry, even without coverage of the
  // whole position. The plan is stricter and refuses when that coverage is missing.
  if (!context.orders.some(({ protection }) => protection) && !ibkrProtectedAddCoverage(context))
    return undefined;
  if (entry.quantity === 1) return {};
  return {
    error:
      entry.type === 'LMT'
        ? 'Avec une protection active, passe des ordres limite de 1 contrat chacun.'
        : 'Avec une protection active, ajoute un contrat à la fois au marché.',
  };
}

const isOld = (snapshot: IbkrRelaySnapshot | undefined) =>
  ibkrRelayOutdated(snapshot?.relayVersion, relayVersions.protectedAdd);

function missingCapability({ snapshot, id }: BrokerChartContext, isLimit: boolean): string | undefined {
  const capability = ibkrProtectedAddCapability(snapshot, id);
  // A limit add needs both the `rebase` capability and the relay's flag for protected limits,
  // while a market add passes with any capability the relay reports.
  if (isLimit && (capability !== 'rebase' || !snapshot?.protectedLimitAdd))
    return 'Les ordres limite protégés requièrent la mise à jour du relais IBKR. Consulte Comptes IBKR.';
  if (capability) return undefined;
  // The version changes only the wording. The plan marks both answers with `update`.
  return isOld(snapshot)
    ? 'L’ajout protégé nécessite un relais IBKR plus récent. Consulte l’état de la mise à jour dans Comptes IBKR.'
    : 'Le relais IBKR n’a pas confirmé la disponibilité de l’ajout protégé.';
}

/**
 * Whether the position has a TP or an SL alone and the relay doesn't say that it can add to such a
 * one. Coverage decides when there is some: a stop at 20990 with a null target gives true.
 */
function lacksSingleLeg(context: BrokerChartContext): boolean {
  const { snapshot, orders } = context;
  if (snapshot?.protectedAddSingleLeg) return false;
  const coverage = ibkrProtectedAddCoverage(context);
  if (coverage) return coverage.stop === null || coverage.target === null;
  // Without coverage the levels aren't known, so a lone protective order on an outdated relay
  // counts as a single leg. The trader then hears of the update rather than of the missing
  // coverage further down.
  return orders.length === 1 && Boolean(orders[0].protection) && isOld(snapshot);
}

/** Plans one more contract, at market unless `entry` is a limit. `update` says that a newer relay could add it. */
export function ibkrProtectedAddPlan(
  context: Context,
  desk: RelayDesk,
  entry?: PlainOrder,
): Planned<ProtectedAddPlan> & { update?: boolean } {
  // The checks run in order and the first that fails gives the text, so the state of the desk and
  // the relay's abilities are settled before the position's own levels are looked at.
  if (desk.paused()) return { error: 'Reviens au graphique actuel pour renforcer la position.' };
  if (!context?.canSend || desk.grouped()) return { error: 'Attends la synchronisation de ton compte IBKR.' };
  const isLimit = entry?.type === 'LMT';
  const missing = missingCapability(context, isLimit);
  if (missing) return { error: missing, update: true };
  // Only the two running states stop the plan here. In another state the row's message can still
  // explain missing coverage below.
  const adjustment = ibkrProtectedAddAdjustment(context);
  if (adjustment?.state === 'pending' || adjustment?.state === 'adjusting')
    return { error: 'Attends la confirmation du nouveau TP et du nouveau SL par TWS.' };
  if (lacksSingleLeg(context))
    return {
      error: 'L’ajout avec un seul TP ou SL requiert la mise à jour du relais. Consulte Comptes IBKR.',
      update: true,
    };
  const coverage = ibkrProtectedAddCoverage(context);
  if (!coverage)
    return {
      error:
        adjustment?.message ||
        'TWS doit confirmer des protections du relais couvrant toute la position. Vérifie leur quantité et les autres ordres de cette échéance.',
    };
  // Working limits hold back a market add alone; another limit add may join them.
  if (!isLimit && coverage.workingLimits)
    return { error: 'Le recalcul au marché est en attente de la fin des ordres limite protégés.' };

  const { quantity, entryPrice, stop, target } = coverage;
  // The sign of the quantity gives the direction, so one test serves long and short, for the quote
  // as well as for a limit price.
  const isBetween = (price: number) => ibkrProtectedAddLevelsValid(stop, target, price, Math.sign(quantity));
  const reference = ibkrProtectionPrice(context) ?? Number.NaN;
  if (!isBetween(reference))
    return {
      error:
        stop !== null && target !== null
          ? 'Le cours IBKR doit se trouver entre le TP et le SL.'
          : 'Une cotation récente du bon côté du niveau de protection IBKR est requise.',
    };
  // The quantity can't be zero here: `rowsOf` gives nothing for a flat position, and coverage must
  // equal the position's quantity.
  const side = quantity > 0 ? 'BUY' : 'SELL';
  const plan = { positionQuantity: quantity, entryPrice, stop, target, reference, side } as const;
  // For a market add the relay's capability decides whether TP and SL are recalculated, which in
  // turn sets the wording of the question and whether it can be skipped.
  if (!isLimit)
    return {
      ...plan,
      type: 'MKT',
      rebase: ibkrProtectedAddCapability(context.snapshot, context.id) === 'rebase',
    };
  // A limit without a price becomes NaN, which `Number.isInteger` rejects, so it ends in the error
  // below.
  const price = entry.price ?? Number.NaN;
  // Prices lie on a grid of quarters: 21000.25 * 4 = 84001 passes, 21000.1 * 4 = 84000.4 doesn't.
  // The limit has to lie within the levels in addition to the quote, which was tested above.
  return Number.isInteger(price * 4) && isBetween(price)
    ? { ...plan, type: 'LMT', price, rebase: false }
    : { error: 'Place le prix limite du côté valide du TP et du SL existants, au tick près.' };
}

/** Where a protected add comes from. */
export interface AddRequest {
  /** Without it, one contract at market. */
  entry?: PlainOrder;
  /**
   * Part of `stands`, so it is asked again after the question; when absent, the add counts as
   * still wanted.
   */
  active?: Active;
  /** "Envoi direct" counts for it. */
  direct?: boolean;
  /** A relay that is too old has its update shown. */
  openUpdate?: boolean;
  /** It is about to leave. */
  sending?(): void;
}

/** TP 21 010,00 · SL 20 990,00. */
export const levelsText = ({ target, stop }: Pick<ProtectedAddPlan, 'target' | 'stop'>): string =>
  sentence(target !== null && `TP ${number(target)}`, stop !== null && `SL ${number(stop)}`);

/**
 * Tells what becomes of TP and SL. The limit case must come first: its plan has `rebase: false`
 * too, and would otherwise get the text of a market add at unchanged levels.
 */
function effectLines(plan: ProtectedAddPlan): string[] {
  const levels = levelsText(plan);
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

/** The position and its protections are those of the plan, and the price is still between them. */
function planHolds(desk: RelayDesk, scope: RelayScope, plan: ProtectedAddPlan): boolean {
  // Without a context there is no coverage, and undefined never equals the planned quantity, so a
  // paused or grouped desk fails the check.
  const context = desk.paused() || desk.grouped() ? undefined : contextOf(desk, scope);
  // Size, average entry price, stop and target must all be the ones planned: a fill or a moved
  // level in the meantime ends the add. The quote may move, as long as it stays on the valid side
  // of both levels.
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
  // Reads the chart and the desk afresh at each call, which lets the same function serve before
  // and after the question.
  const planNow = () => ibkrProtectedAddPlan(desk.context(), desk, entry);
  const scope = desk.context()?.scope;
  const plan = planNow();
  if (plan.error !== undefined) {
    desk.report(refused(plan.error, { technical: plan.update }));
    if (plan.update && request.openUpdate && scope) desk.ibkr().openRelayUpdate(scope.id);
    return;
  }
  // Direct sending skips the question only for a limit or a recalculating market add. With
  // `rebase` false at market, the trader has to confirm that the levels stay as they are.
  const direct = request.direct && (plan.rebase || plan.type === 'LMT') && desk.sendsDirectly();
  // A declined question ends the add without a report.
  if (!scope || (!direct && !(await desk.ask(addQuestion(scope, plan))))) return;
  await desk.run('entry', async wanted => {
    // Passed on to `addProtected` as a function, so the conditions can be tested again after this
    // point. An add that skipped the question also depends on direct sending remaining on.
    const stands = () =>
      wanted() && active() && (!direct || desk.sendsDirectly()) && planHolds(desk, scope, plan);
    if (!stands())
      return unsent('La position, la protection, le cours ou l’autorisation d’envoi IBKR a changé.');
    // `planHolds` compares only the position, its levels and the quote. A new plan also catches a
    // lost capability or a recalculation that has begun, and its fresh reference price is what
    // gets sent.
    const again = planNow();
    if (again.error !== undefined) return refused(again.error, { technical: again.update });
    if (again.rebase !== plan.rebase)
      return unsent('Le relais IBKR a changé. Reprends l’ajout pour vérifier le mode de protection.');
    // Comes after the last refusal here, so a caller isn't told of an add that stops at these
    // checks.
    request.sending?.();
    return desk.ibkr().addProtected(scope, again, stands);
  });
}

/** Takes over an order of the IBKR ticket that adds to a protected position; false leaves it to the ticket. */
export function routeTicketAdd(desk: RelayDesk, entry: OrderBody): boolean {
  const { account, conId } = entry;
  const snapshot = desk.ibkr().snapshot();
  const { position, orders } = holdingIn(snapshot, account, conId);
  // Looks at the order's own account and contract, not the chart's, since the two may differ.
  const isProtected =
    orders.some(({ protection }) => protection) ||
    snapshot?.protectedPositions?.some(row => row.account === account && row.conId === conId);
  if (entry.secType === 'STK' || !addsTo(position?.quantity, entry) || !isProtected) return false;

  const context = desk.context();
  // The add is planned from the chart, so the chart must show the order's account and contract.
  // The fallback after `??` covers a snapshot that shows protection while the chart's context
  // yields no route.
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
  // The order is claimed even when it was refused; false would hand it back to the ticket.
  return true;
}
