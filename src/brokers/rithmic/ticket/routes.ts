/*
 * Decides whether an order or a cancel from the ticket goes to the group in force or to the one
 * account. Replay stops both before anything else. An order asks whether a group is in force,
 * while a cancel is offered to the group and goes on to the account only when the group doesn't
 * take it. The surroundings come as functions, so their state is read at each call and not once at
 * creation.
 */
import type { AccountKey } from '../../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../../trading/action-result';
import type { Operation } from '../../../trading/groups/operations';
import type { GroupOrder } from '../../../trading/groups/types';
import { type RithmicOrderRequest, rithmicExpiry } from '../rows';
import type { RithmicCore } from '../trading/core';
import { transmitRithmicOrder } from '../trading/entries';
import { cancelRithmicOrder } from '../trading/management';
import { isMarketExit } from '../trading/market-exit';

/** What decides where an order of the ticket goes. */
export interface TicketSurroundings {
  isReplay(): boolean;
  chartSymbol(): string | undefined;
  groups: {
    inForce(): boolean;
    placeGroupedOrder(order: GroupOrder): Promise<ActionResult>;
    cancelGroupedOrder(key: AccountKey, id: string): boolean;
    runBarAction(kind: 'entry' | 'reduction', work: Operation): Promise<ActionResult>;
  };
}

const groupTypes = {
  MARKET: 'market',
  LIMIT: 'limit',
  STOP: 'stop-market',
  STOP_LIMIT: 'stop-limit',
  TRAIL: 'trailing',
} as const;

/** The ways of the ticket's orders and cancels: to the group in force, else to the one account. */
export function createTicketRoutes(core: RithmicCore, { isReplay, chartSymbol, groups }: TicketSurroundings) {
  async function submitRithmicTicket(key: AccountKey, request: RithmicOrderRequest): Promise<ActionResult> {
    if (isReplay()) return refused('Quitte le Replay pour transmettre un ordre Rithmic.');
    // A market exit runs as a reduction and anything else as an entry. The condition handed to the
    // transmission asks for Replay again, because it can start after the first check.
    if (!groups.inForce())
      return groups.runBarAction(isMarketExit(core, key, request) ? 'reduction' : 'entry', wanted =>
        transmitRithmicOrder(core, key, request, () => wanted() && !isReplay()),
      );
    const { symbol, side, type, quantity, price, trigger, targetTicks, stopTicks } = request;
    // Both symbols are cut to a one-digit year, so NQZ25 in the ticket matches NQZ5 on the chart.
    // The group order below carries neither symbol nor bracket, so another expiry or a bracket
    // would be lost without notice. A distance of 0 counts as none.
    if (rithmicExpiry(symbol) !== rithmicExpiry(chartSymbol()) || targetTicks || stopTicks)
      return refused(
        'Pour copier depuis le ticket Rithmic, utilise l’échéance affichée et une entrée sans bracket.',
      );
    return groups.placeGroupedOrder({
      side: side === 'BUY' ? 'buy' : 'sell',
      type: groupTypes[type],
      quantity,
      limit: price,
      ...(type === 'TRAIL' ? { trail: trigger } : { stop: trigger }),
    });
  }

  /** Gives the words for the ticket. */
  async function cancel(key: AccountKey, orderId: string): Promise<string> {
    if (isReplay()) return 'Quitte le Replay pour annuler cet ordre Rithmic.';
    // True means that the group has taken the cancel, so the account's own way must not run as
    // well.
    if (groups.cancelGroupedOrder(key, orderId))
      return 'Annulation demandée pour tous les comptes du groupe.';
    return (await cancelRithmicOrder(core, key, orderId, () => !isReplay())).text;
  }

  // `isGrouped` is the function itself: the caller gets the present state each time it asks.
  return { submitRithmicTicket, cancel, isGrouped: groups.inForce };
}

/** The ways of the ticket's orders and cancels. */
export type TicketRoutes = ReturnType<typeof createTicketRoutes>;
