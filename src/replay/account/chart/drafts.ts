/*
 * Decides whether a gesture on the chart acts at once or waits on the board as a draft to confirm.
 * A new order, an order's line dropped at a price and a protection level dropped at a price each
 * have their own entry point. Direct sending passes them straight on, except for a new order with
 * a visual bracket; otherwise a draft is staged whose `send` makes the same call later. Replay
 * time can pass in between, so what `send` relies on is checked again when it runs.
 */
import { number } from '../../../shell/formats';
import type { ChartDraft, ChartOrder, EntryBracket, OrderBoard } from '../../../trading/chart-orders/types';
import { replayOrderLabel } from '../../../trading/simulated/orders';
import type { ReplayOrder } from '../../../trading/simulated/types';
import { allLines, isReplayOrderType, replayOrderTypes, sideAndSize } from '../messages';
import { changeReplayOrderPrice, editablePrice, moveSummary } from '../order-edits';
import { submitReplayOrder } from '../order-entry';
import { usableLevels } from '../protection/brackets';
import { type ActiveLevel, closingSide } from '../protection/plan';
import {
  closeReplayTarget,
  isCrossed,
  placeReplayTarget,
  replayTargetStillActive,
} from '../protection/target-edits';
import { positionAt } from '../quote';
import type { AccountHost, TradedReplay } from '../types';

/** What the account needs to be traded on the chart. */
export interface ChartHost extends AccountHost {
  board: OrderBoard;
  /** "Envoi direct" of the replay's ticket is ticked. */
  sendsDirectly(): boolean;
}

/** What the line of an order is known by. */
export const orderLineId = ({ id }: ReplayOrder): string => `replay:${id}`;

/** What the line of a level of the protection is known by. */
export const levelLineId = (key: string): string => `replay-level:${key}`;

/**
 * A type outside the known ones is shown as its raw text, for both label and tag.
 */
function typeLine(type: string): ChartDraft['line'] {
  const label = isReplayOrderType(type) ? replayOrderTypes[type] : type;
  return { label, tag: label };
}

/**
 * Builds the whole draft from the bracket alone. When the bracket moves, `withBracket` calls this
 * again, so the price, the levels and `send` come from the same bracket object.
 */
function entryDraft(host: ChartHost, bracket: EntryBracket): ChartDraft {
  const { order, price, explicit, changed, levels } = bracket;
  const confirm = order.side === 'buy' ? 'Confirmer l’achat' : 'Confirmer la vente';
  return {
    price,
    side: order.side,
    line: typeLine(order.type),
    confirm: { text: explicit ? 'Envoyer l’ordre' : confirm, enabled: true },
    bracket,
    withBracket: moved => entryDraft(host, moved),
    // A refused order can be tried again.
    staysUntilCleared: true,
    send() {
      // Compares brackets by identity: a draft staged or moved since this one was sent carries
      // another object, and stays on the chart.
      const placed = () => host.board.draft()?.bracket === bracket && host.dropDrafts();
      // Levels go along only when the bracket is marked as changed; otherwise `undefined` leaves
      // them to the submit function.
      host.say(submitReplayOrder(host, order, { levels: changed ? levels : undefined, placed }), ...allLines);
    },
  };
}

/** Sends an order of the chart at once, or puts it on the chart to be confirmed. */
export function routeReplayOrder(host: ChartHost, state: TradedReplay, order: ChartOrder): void {
  const explicit = host.board.visualBracket();
  // A visual bracket has levels to place first, so it is staged even with direct sending.
  if (host.sendsDirectly() && !explicit) {
    host.say(submitReplayOrder(host, order), ...allLines);
    return;
  }
  // The stop comes first: a stop-limit with stop 100 and limit 101 is drawn at 100. An order with
  // neither price takes the last one, and without any quote nothing is staged.
  const price = order.stop ?? order.limit ?? state.last?.price;
  if (price === undefined) return;
  const { contract, costs, bracketSettings: settings } = state;
  const levels = settings.enabled ? usableLevels(settings) : [];
  host.board.stage(entryDraft(host, { order, price, levels, contract, costs, explicit }));
  const placing = settings.average
    ? 'Place les niveaux. Après exécution, les distances suivront le prix moyen.'
    : 'Place les niveaux puis envoie l’ordre.';
  const help = explicit ? placing : 'Confirme ou annule sur la ligne.';
  host.say(`${sideAndSize(order)} · ${replayOrderLabel(order)} · ${help}`, 'chart');
}

/** An order's line was dropped at a price. */
export function prepareReplayOrderMove(host: ChartHost, order: ReplayOrder, price: number): void {
  const send = () => changeReplayOrderPrice(host, order, price);
  if (host.sendsDirectly()) send();
  else if (price !== editablePrice(order)) {
    const confirm = { text: 'Confirmer le nouveau prix', enabled: true };
    host.board.stage({
      price,
      side: order.side,
      line: typeLine(order.type),
      confirm,
      moves: orderLineId(order),
      send,
    });
    host.say(moveSummary(order, price), 'chart');
  }
}

/** A level of the protection was dropped at a price. Beyond the last price it closes its contracts. */
export function prepareReplayTargetMove(
  host: ChartHost,
  state: TradedReplay,
  level: ActiveLevel,
  price: number,
): void {
  const { tag, key, quantity } = level;
  if (!replayTargetStillActive(host, state, level)) {
    host.say(`${tag} a changé pendant le déplacement.`, 'chart');
    return;
  }
  if (price === level.price) return;
  // Decided once, at the drop, so that the button's text and what `send` does agree.
  const closes = isCrossed(state, tag, price);
  // Serves both the direct path and the confirmation. It checks the level again because a draft
  // can wait while the replay goes on.
  function send(): void {
    if (!replayTargetStillActive(host, state, level))
      host.say(`${tag} a changé avant la confirmation.`, 'chart');
    else if (closes) closeReplayTarget(host, state, key);
    else placeReplayTarget(host, state, tag, price, key);
  }
  if (host.sendsDirectly()) {
    send();
    return;
  }
  host.board.stage({
    price,
    side: closingSide(positionAt(state).quantity),
    line: { label: `${tag} à confirmer`, tag },
    confirm: { text: closes ? `Fermer ${quantity} ct au marché` : `Confirmer ${tag}`, enabled: true },
    moves: levelLineId(key),
    send,
  });
  host.say(closes ? `${tag} · Sortie au marché` : `${tag} · Nouveau prix ${number(price)}`, 'chart');
}
