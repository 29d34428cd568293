/*
 * Places a take profit or a stop loss for a relay position by a click, a drag or a menu entry on
 * the chart. Pressing a button records the position, the field and its existing order, and arms
 * the board; a grab then turns the armed pick into a line that follows the pointer. The drop
 * compares the recorded state with the current one before it acts. It ends in a move of the
 * existing order, a dialog with the price filled in, or a direct send. The menu path needs no
 * arming and goes through the dialog.
 */
import { roundToTick } from '../../../market-time/levels/price-grid';
import { number } from '../../../shell/formats';
import { unsent } from '../../../trading/action-result';
import { tagColor } from '../../../trading/chart-orders/colors';
import type { LineDrag, MenuOffer, OrderLevel } from '../../../trading/chart-orders/types';
import { holds } from '../order-rules';
import type { OpenProtection } from '../protection/dialog';
import {
  type Field,
  fieldOfTag,
  fields,
  fieldTag,
  ibkrChartProtectionActions,
  ibkrManualProtectionPlan,
  ibkrProtectionContext,
  ibkrProtectionEstimate,
  validIbkrProtectionLevel,
} from '../protection/fields';
import { sendIbkrProtection } from '../protection/send';
import { contextOf, type RelayDesk } from '../relay-desk';
import { tickOf } from '../scope';
import { sentence } from '../sentence';
import type { ProtectionContext, VenueOrder } from '../types';
import { type ProtectiveDrag, prepareIbkrChartMove, readChartProtectiveDrag } from './moves';

/** A protection that waits for its price on the chart. */
interface Pick {
  /**
   * State as it was when the button was pressed; drop checks it against the present.
   */
  position: ProtectionContext;
  field: Field;
  order?: VenueOrder;
}

const wrongSide = {
  target: 'Place le TP du côté favorable du dernier prix.',
  stop: 'Place le SL du côté défavorable du dernier prix.',
};

function pickLine({ position, field }: Pick, at: number): OrderLevel {
  // Rounded the same way as in drop, so the label shows the price that will be used. With a tick
  // of 0.25, 100.30 becomes 100.25.
  const price = roundToTick(at, tickOf(position.scope));
  const tag = `${fieldTag(field)} ${position.scope.provider}`;
  const label = sentence(tag, number(price), ibkrProtectionEstimate(position, price));
  return { role: 'bracket', kind: 'replay-order', label, tag, price, color: tagColor(tag) };
}

/** "Placer TP" and "Placer SL" of a position at a relay, and their entries in the chart's menu. */
export function createProtectionPick(desk: RelayDesk, open: OpenProtection) {
  const { board } = desk;
  // Not reset when the board is cleared, so it may be stale: ask armed() before using it.
  let pick: Pick | undefined;

  function armed(): Field | undefined {
    const placement = board.placement();
    return placement?.for === 'ibkr' ? fieldOfTag(placement.tag) : undefined;
  }

  function drop({ position: seen, field, order }: Pick, at: number, protective?: ProtectiveDrag): void {
    const { scope } = seen;
    const context = contextOf(desk, scope);
    const position = ibkrProtectionContext(context);
    const action = context && ibkrChartProtectionActions(context)[field];
    // Stops when the position or the action is gone, when the field's order is another one, or
    // when size and average no longer hold. An order that has appeared since the press counts too,
    // as its id differs from undefined.
    if (
      !position ||
      !action ||
      action.order?.id !== order?.id ||
      !holds(context, seen.quantity, seen.average)
    ) {
      board.clearReplayChartOrder();
      desk.report(unsent(`La position, les ordres ou la cotation ${scope.provider} ont changé.`));
      return;
    }
    const price = roundToTick(at, tickOf(scope));
    // A level on the wrong side still passes if its price is positive and an existing order was
    // really dragged there, which is when protective is set.
    if (!validIbkrProtectionLevel(position, field, price) && !(price > 0 && protective)) {
      // The placement isn't cleared in this branch, unlike in the others.
      board.say(wrongSide[field]);
      return;
    }
    board.clearReplayChartOrder();
    // An existing order is moved rather than joined by a second one. Without one, the dialog opens
    // unless the desk sends directly.
    if (action.order) prepareIbkrChartMove(desk, { scope, order: action.order, price, protective });
    else if (!desk.sendsDirectly()) open(ibkrManualProtectionPlan(context, [field]), { [field]: price });
    else void desk.run('entry', wanted => sendIbkrProtection(desk, position, { [field]: price }, wanted));
  }

  function chooseFromMenu(field: Field, price: number): void {
    const plan = ibkrManualProtectionPlan(desk.context(), [field]);
    // A plan with an error is opened as well; the report below is for a sound plan whose level has
    // become invalid.
    if (plan.error !== undefined || validIbkrProtectionLevel(plan, field, price))
      open(plan, { [field]: price });
    else
      desk.report(unsent('Le cours a changé. Choisis de nouveau le niveau de protection sur le graphique.'));
  }

  return {
    armed,
    /** Arms a button, or disarms the one that was. */
    press(field: Field): void {
      // Read before the board is cleared, or a second press of the same button would arm it again
      // instead of disarming it.
      const wasArmed = armed() === field;
      board.clearReplayChartOrder();
      const context = desk.context();
      const position = ibkrProtectionContext(context);
      const action = context && ibkrChartProtectionActions(context)[field];
      if (wasArmed || !position || !action) return;
      pick = { position, field, order: action.order };
      // armed() later gets the field back from this tag.
      board.arm({ for: 'ibkr', tag: field === 'target' ? 'TP1' : 'SL1' });
      board.say(`${position.scope.provider} · Clique ou glisse jusqu’au prix du ${fieldTag(field)}.`);
    },
    grab(price: number): LineDrag | undefined {
      const held = armed() && pick;
      if (!held) return undefined;
      // Read once at the start of the drag; it stays undefined when the field has no order yet.
      const protective = held.order && readChartProtectiveDrag(desk, held.position.scope, held.order);
      return {
        price,
        placing: true,
        line(at) {
          const line = pickLine(held, at);
          board.say(line.label);
          return line;
        },
        // A plain click on the wrong side is a slip, not a wish to close.
        drop: (at, moved) => drop(held, at, moved ? protective : undefined),
      };
    },
    menuEntries(price: number): MenuOffer['extras'] {
      const plan = ibkrManualProtectionPlan(desk.context());
      if (plan.error !== undefined || plan.scope.provider !== 'IBKR') return [];
      return fields
        .filter(field => plan.actions[field])
        .map(field => {
          // With an order the entry becomes a move, and it is disabled at that order's present
          // price, where nothing would change.
          const order = plan.actions[field]?.order;
          return {
            label: `${order ? 'Déplacer' : 'Placer'} le ${fieldTag(field)} de la position`,
            disabled:
              desk.paused() || price === order?.displayPrice || !validIbkrProtectionLevel(plan, field, price),
            run: () => chooseFromMenu(field, price),
          };
        });
    },
  };
}

/** The placing of protections on the chart. */
export type ProtectionPick = ReturnType<typeof createProtectionPick>;
