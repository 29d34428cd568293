/*
 * Sends TP and SL changes for an open position to the broker of its relay, from typed distances or
 * from typed prices. Both submit functions first check that the position and its orders are still
 * what the trader saw, then keep only the prices that differ. Changes to working orders go through
 * `runSeries`, which awaits one move at a time and places an addition last. The broker also
 * receives a check that reads the desk anew, so it can judge the state again after a wait.
 */
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import type { BracketLevel } from '../../../trading/targets/types';
import { canMoveIbkrOrder, findUnchanged, holds } from '../order-rules';
import { ibkrEntryReference, ibkrProtectionPrice } from '../quotes';
import { contextOf, ibkrScopeMatches, pauseOf, type RelayDesk } from '../relay-desk';
import { sentence } from '../sentence';
import type { Active, ProtectionContext, ProtectionLevels, RelayScope, VenueOrder } from '../types';
import {
  type Field,
  fields,
  ibkrChartProtectionActions,
  ibkrManualProtectionPlan,
  ibkrProtectionContext,
  type ManualPlan,
  validIbkrProtectionLevel,
} from './fields';
import { type BracketPlan, ibkrPositionBracketPrices, type PricedLevel } from './position-brackets';

/** Why a protection no longer leaves. */
export const movedOnText = 'Le compte ou la position a changé ou une action est en cours.';

/** Why a Rithmic protection would be executed at once. */
export const wrongSideText = 'Place la protection du bon côté du dernier prix.';

/** Rithmic takes one protection at a time, and a second price for the same field moves it. */
async function sendToRithmic(
  desk: RelayDesk,
  position: ProtectionContext,
  levels: ProtectionLevels,
  active: Active,
) {
  // Fields without a finite price don't count. Two finite prices fill `another` and are refused,
  // as is a request with none.
  const [field, another] = fields.filter(field => Number.isFinite(levels[field]));
  if (!field || another) return refused('Sélectionne une seule protection pour la position ouverte.');
  const price = levels[field]!;
  if (!validIbkrProtectionLevel(position, field, price)) return refused(wrongSideText);
  // The caller has just read this context and nothing was awaited since, so it is still there. An
  // action with an order moves that order; one without places a new protection.
  const action = ibkrChartProtectionActions(desk.context()!)[field];
  if (!action) return refused('Vérifie les ordres du contrat avant de placer la protection Rithmic.');
  const broker = desk.broker('Rithmic');
  const reference = () => ibkrProtectionPrice(desk.context());
  return action.order
    ? broker.move(position.scope, action.order, price, active, reference)
    : broker.protect(position, { [field]: price }, active, reference);
}

/** Sends new protections for the position that the trader saw. It runs inside an operation of the desk. */
export async function sendIbkrProtection(
  desk: RelayDesk,
  { scope, quantity, average }: ProtectionContext,
  levels: ProtectionLevels,
  verify: Active,
): Promise<ActionResult> {
  const pause = pauseOf(desk);
  if (pause) return unsent(pause);
  const context = contextOf(desk, scope);
  if (!context || !verify()) return unsent(movedOnText);
  const position = ibkrProtectionContext(context);
  if (!position || !holds(context, quantity, average))
    return unsent(`La position ${scope.provider} ou la cotation a changé.`);
  // Reads the context at each call, so a fill that changes the quantity or the average also stops
  // an operation already under way.
  const active = () => verify() && holds(contextOf(desk, scope), quantity, average);
  if (scope.provider === 'Rithmic') return sendToRithmic(desk, position, levels, active);
  return desk.broker('IBKR').protect(position, levels, active, () => ibkrProtectionPrice(desk.context()));
}

const reopenText = 'La position ou une protection a changé. Rouvre Régler TP/SL.';

/** Orders to move one after the other, and what is to be placed after them. */
interface Series {
  scope: RelayScope;
  /**
   * `active` is handed to the broker with its move; `done` runs once the move was accepted and the
   * series may go on.
   */
  moves: { order: VenueOrder; price: number; active: Active; done?(): void }[];
  add?(): Promise<ActionResult>;
  reference(): number | undefined;
  /** Ends a series whose last move TWS has not confirmed. */
  unconfirmedText: string;
}

/** The result names all that was done, also when a later step fails. */
async function runSeries(desk: RelayDesk, series: Series): Promise<ActionResult> {
  const { scope, moves, add } = series;
  const done: string[] = [];
  // Puts the finished moves before the last text: after "#1 déplacé", a refusal "X" reads "#1
  // déplacé · X". `completed` is then true although the outcome is a refusal, because something
  // did change at the broker.
  const ending = (result: ActionResult): ActionResult => ({
    ...result,
    text: sentence(...done, result.text),
    completed: result.completed || done.length > 0,
  });
  for (const move of moves) {
    const { order, price, active } = move;
    const result = await desk.broker(scope.provider).move(scope, order, price, active, series.reference);
    if (result.outcome !== 'accepted') return ending(result);
    done.push(result.text);
    // An accepted but unconfirmed move may only end the series. With another move or an addition
    // to follow, the rest stays unsent, since it would build on a state that TWS has not
    // confirmed.
    if (!result.confirmed && (add || move !== moves.at(-1))) return ending(unsent(series.unconfirmedText));
    move.done?.();
  }
  return add ? ending(await add()) : accepted(sentence(...done));
}

/** Brings the protections of an IBKR position to the typed distances. */
export async function submitIbkrPositionBrackets(
  desk: RelayDesk,
  plan: BracketPlan,
  typed: readonly BracketLevel[],
  wanted: Active,
): Promise<ActionResult> {
  const { scope, existing } = plan;
  // The orders as this operation expects to find them, by id. It starts with what the trader saw
  // and follows the operation's own moves.
  const expected = new Map(
    [...existing.values()].flatMap(({ orders }) => orders.map(order => [order.id, order])),
  );
  function isCurrent(): boolean {
    const context = contextOf(desk, scope);
    if (!context || !wanted() || !holds(context, plan.quantity, plan.average)) return false;
    const fresh = [...expected.values()].map(order => findUnchanged(context, order));
    // The count catches an order that has appeared since, even one that is no protection of this
    // plan. The lookup catches one that has gone or no longer matches.
    return (
      context.orders.length === expected.size &&
      fresh.every(order => order && canMoveIbkrOrder(context, order))
    );
  }
  const quote = () => ibkrEntryReference(desk.context());
  // Reads the quote at each call, so a price that was on the right side at the start can fail
  // later. Without a recent quote the reference is NaN rather than an old price.
  const isValid = ({ field, price }: PricedLevel) =>
    validIbkrProtectionLevel({ ...plan, reference: quote()?.price ?? Number.NaN }, field, price);

  if (!isCurrent()) return unsent(reopenText);
  if (!typed.length) return refused('Indique une distance TP ou SL.');
  const priced = ibkrPositionBracketPrices(plan, typed);
  if (priced.error !== undefined) return refused(priced.error);
  // A tag without a working order compares with undefined, so a new level counts as changed.
  const changed = priced.levels.filter(({ tag, price }) => price !== existing.get(tag)?.price);
  if (!changed.length) return refused('Indique un nouveau niveau TP ou SL à transmettre.');
  if (!quote()) return refused('Attends une cotation récente de cette échéance IBKR.');
  if (!changed.every(isValid))
    return refused('Place les TP du côté favorable du cours et les SL du côté défavorable.');

  if (!existing.size) {
    // Nothing is working yet, so all levels can leave together. Several groups need
    // `setPositionBrackets`; a single group uses it only if the relay offers it, and otherwise
    // leaves as a plain TP and SL, with null turned into undefined for an absent side.
    const [{ target, stop }, another] = priced.groups;
    return another || desk.context()?.snapshot?.positionBrackets
      ? desk.ibkr().setPositionBrackets(plan, priced.groups, isCurrent, quote)
      : sendIbkrProtection(desk, plan, { target: target ?? undefined, stop: stop ?? undefined }, isCurrent);
  }
  // Beside working protections only the plan's `addable` tag can be new; it is placed after the
  // moves.
  const added = changed.find(({ tag }) => tag === plan.addable);
  return runSeries(desk, {
    scope,
    moves: changed.flatMap(level =>
      level.orders.map(order => ({
        order,
        price: level.price,
        // Each move is judged by the quote of its own moment, not by the one that passed the first
        // check.
        active: () => isCurrent() && isValid(level),
        // If an SL goes from 20,950 to 20,960, the next `isCurrent` must expect 20,960. Without
        // this update the series would look for its own order at the old price.
        done: () => expected.set(order.id, { ...order, displayPrice: level.price }),
      })),
    ),
    add:
      added &&
      (async () =>
        isCurrent() && isValid(added)
          ? sendIbkrProtection(desk, plan, { [added.field]: added.price }, isCurrent)
          : unsent(reopenText)),
    reference: () => quote()?.price,
    unconfirmedText: 'Attends la confirmation TWS pour reprendre les autres modifications.',
  });
}

/** Moves and places a position's one TP and one SL at the typed prices. */
export async function submitIbkrManualProtection(
  desk: RelayDesk,
  plan: ManualPlan,
  prices: ProtectionLevels,
  wanted: Active,
): Promise<ActionResult> {
  const { scope, actions } = plan;
  if (!ibkrScopeMatches(desk, scope)) return unsent(movedOnText);
  const orderOf = (field: Field) => actions[field]?.order;
  // A field counts when the plan has an action for it and its price is finite and new. With no
  // order yet, any finite price is new.
  const changed = fields.filter(
    field =>
      actions[field] && Number.isFinite(prices[field]) && prices[field] !== orderOf(field)?.displayPrice,
  );
  if (!changed.length) return refused('Indique un nouveau prix de TP ou de SL à transmettre.');

  /** The field's plan of the moment, when it is about what the trader saw. */
  function unchangedPlan(field: Field): ManualPlan | undefined {
    const context = contextOf(desk, scope);
    // Plans this one field alone, so an earlier move of the TP in the same series doesn't make the
    // check of the SL fail.
    const fresh = ibkrManualProtectionPlan(context, [field]);
    if (fresh.error !== undefined || !holds(context, plan.quantity, plan.average)) return undefined;
    // Two absent orders also match: the field is still free. An order that has appeared there
    // since makes the ids differ.
    const [now, seen] = [fresh.actions[field]?.order, orderOf(field)];
    return now?.id === seen?.id && now?.displayPrice === seen?.displayPrice ? fresh : undefined;
  }
  function stands(field: Field): boolean {
    const fresh = unchangedPlan(field);
    return wanted() && fresh !== undefined && validIbkrProtectionLevel(fresh, field, prices[field]!);
  }
  // This comes before the price check, so a changed position is reported as such and not as a
  // price on the wrong side.
  if (!changed.every(unchangedPlan)) return unsent(reopenText);
  if (!changed.every(stands))
    return refused(
      'Le TP doit être du côté favorable du cours et le SL du côté défavorable, à un prix valide pour le contrat.',
    );

  const additions = changed.filter(field => !orderOf(field));
  const levels = Object.fromEntries(additions.map(field => [field, prices[field]]));
  // Checked again here because the moves before it were awaited. One addition that no longer
  // stands holds back all of them.
  const add = async () =>
    additions.every(stands)
      ? sendIbkrProtection(desk, plan, levels, wanted)
      : unsent('Le niveau à ajouter doit être revérifié.');
  return runSeries(desk, {
    scope,
    moves: changed
      .filter(orderOf)
      .map(field => ({ order: orderOf(field)!, price: prices[field]!, active: () => stands(field) })),
    add: additions.length ? add : undefined,
    reference: () => ibkrProtectionPrice(desk.context()),
    unconfirmedText: 'Attends la confirmation de TWS avant d’appliquer les autres niveaux.',
  });
}
