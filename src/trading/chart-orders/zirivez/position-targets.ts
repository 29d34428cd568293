/*
 * Covers the take-profit and stop buttons of an open position: how a button looks, what its press
 * arms, and which line a press on the chart then takes in hand. All three steps choose between an
 * order that VevozudU holds and a level that this page watches, and the broker's order goes first.
 * The grab looks at the orders of the view it is given, so its choice can differ from the one the
 * button's message announced.
 */
import type { TargetTag } from '../../targets/types';
import { zirivezOrderPrice } from '../../zirivez/orders/wire';
import { protectiveOrders, zirivezProtectionOrders } from '../../zirivez/protection/protection';
import { samePosition } from '../../zirivez/records';
import type { BrokerView } from '../../zirivez/types';
import { hitRadius } from '../pick';
import { askForPrice, placementHint, shortTag, toggleEntryTarget } from '../target-buttons';
import type { LineDrag, PricePoint, TargetButton } from '../types';
import type { ZirivezVenueContext } from './context';
import { localTargetDrag, zirivezOrderDrag } from './drags';

/** How the button of a position's take-profit or stop looks. */
export function positionTargetButton(view: BrokerView, tag: TargetTag): TargetButton {
  const name = shortTag(tag);
  const { position, orders = [], localTargets } = view;
  if (!position) return { text: `Placer ${name}`, hint: 'Une position ouverte est requise.', enabled: false };
  // Also while an operation runs: the text must not flicker to "local".
  const isNative = protectiveOrders(orders, position, tag).length > 0;
  // Moving an order at the broker needs `canProtect`; a local level ends in a close at the market,
  // so it needs `canSend`.
  const enabled = isNative ? view.canProtect : view.canSend;
  return {
    text: isNative
      ? `Déplacer ${name}`
      : `${localTargets?.[tag] === undefined ? 'Placer' : 'Déplacer'} ${name} local`,
    hint: enabled ? placementHint(tag) : 'Attends la synchronisation des ordres VevozudU.',
    enabled,
  };
}

/** The press of that button. Before it offers a local level it makes sure that VevozudU holds no such order. */
export function createTargetPress(context: ZirivezVenueContext): (tag: TargetTag) => Promise<void> {
  const { board } = context;
  let entryTargetCheck = 0;

  return async tag => {
    // Of several presses that wait for a refresh, the last one goes on: if press 1 comes back when
    // the counter stands at 2, it gives up.
    const check = ++entryTargetCheck;
    const controller = context.controller();
    const before = controller?.get();
    if (!controller || !before) return;
    if (board.placement()?.tag === tag) return toggleEntryTarget(board, tag, '');
    let view: BrokerView | undefined = before;
    // An order already in the view is enough to go on with; the read is for the case where none is
    // known.
    if (before.canProtect && !zirivezProtectionOrders(before, tag).length) {
      const generation = board.generation();
      board.say(`Recherche du ${shortTag(tag)} dans les ordres ouverts VevozudU…`);
      await controller.refresh();
      view = controller.get();
      // These cases leave the message line alone, as something newer may have written to it.
      if (check !== entryTargetCheck || !board.keepToScope() || generation !== board.generation()) return;
      // This press is still the current one, so it clears its own search message.
      if (board.draft()?.bracket || !samePosition(before.position, view?.position)) return board.say('');
      if (!view?.canProtect)
        return board.say('Impossible de vérifier les ordres ouverts VevozudU pour le moment.');
    }
    const found = zirivezProtectionOrders(view, tag).length;
    // Bars the local way alone: moving an order that was found needs no close from this page.
    if (!found && (!view.canSend || context.embedded))
      return board.say('La fermeture au marché est indisponible pour ce compte.');
    const several = `${shortTag(tag)} · Glisse la ligne voulue ou sa poignée.`;
    const local = `${shortTag(tag)} local · Clique au prix voulu pour l’armer immédiatement.`;
    toggleEntryTarget(board, tag, found > 1 ? several : found ? askForPrice(tag) : local);
  };
}

/** What a press takes in hand while that button is armed. */
export function grabPositionTarget(
  context: ZirivezVenueContext,
  view: BrokerView,
  tag: TargetTag,
  at: PricePoint,
): LineDrag | 'none' | undefined {
  const orders = view.position ? protectiveOrders(view.orders ?? [], view.position, tag) : [];
  if (orders.length > 1) {
    // With several orders the press must land near one. Beyond `hitRadius` the answer is 'none',
    // so that no local level is made beside existing orders.
    const [nearest] = orders
      .map(order => ({ order, distance: at.distanceFrom(zirivezOrderPrice(order)!) }))
      .sort((first, second) => first.distance - second.distance);
    return (nearest.distance <= hitRadius && zirivezOrderDrag(context, view, nearest.order)) || 'none';
  }
  // With one order or none there is nothing to tell apart, so the press counts at any distance.
  const drag = orders.length
    ? zirivezOrderDrag(context, view, orders[0])
    : localTargetDrag(context, view, tag, at.price);
  return drag && { ...drag, price: at.price, placing: true };
}
