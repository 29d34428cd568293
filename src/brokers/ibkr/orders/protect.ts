/*
 * Places and moves the exits of an IBKR position, and moves its working orders. Each exported
 * operation runs inside `runChange`, reads a new snapshot, checks it against what the trader saw,
 * and posts one request that carries that snapshot's revision. When the snapshot has
 * `protectionUpdates`, `confirmProtectionUpdate` then reads on until TWS shows the expected rows.
 * A row with an error or a restriction ends the operation with that text, while a missing
 * confirmation still counts as accepted, with `confirmed` false.
 */
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import { Halt, type Turn } from '../../lane/turn';
import { freshIbkrExecutionMark } from '../../venue/quotes';
import type { Active, PricedBracket, ProtectionLevels, Quote, VenueOrder } from '../../venue/types';
import { holdingIn } from '../account/holdings';
import { runChange } from '../core';
import { pendingIbkrOrder, type RelayOrder, relayFuture } from '../snapshot';
import type { IbkrCore, Target } from '../types';
import { nativeIbkrBracketIds, post, printable } from './post';
import { delays, readUntil } from './read-until';
import { coverQuantity, exitCount, haveEvenLevels, lieAround } from './tranches';

/** An order that was just placed or changed, with what its row must come to show. */
type ExpectedOrder = Pick<RelayOrder, 'id'> &
  Partial<Pick<RelayOrder, 'displayPrice' | 'quantity' | 'side' | 'type' | 'protection'>>;

const wantsOutsideHours = (row: RelayOrder) => row.type === 'STP' && row.outsideRthRequested === true;

/**
 * A filled order has ended too, but that is no problem to report. Errors on the row come before
 * its status.
 */
function problemOf(row: RelayOrder): string | undefined {
  const hasEnded = !pendingIbkrOrder(row) && row.status !== 'Filled';
  return row.amendError || row.orderError || (hasEnded ? `Ordre #${row.id} · ${row.status}` : undefined);
}

/**
 * Tells what limits an order that otherwise stands; a warning comes before a hold, and a hold
 * before the trading hours. Only an explicit `false` in `outsideRth` counts: while it is
 * undefined, there is no restriction yet, and `isAsExpected` keeps waiting for `true`.
 */
function restrictionOf(row: RelayOrder): string | undefined {
  const held = row.whyHeld?.trim();
  const detail =
    row.orderWarning ||
    (held && `Retenu par TWS · ${held}`) ||
    (wantsOutsideHours(row) &&
      row.outsideRth === false &&
      'TWS indique que le déclenchement hors séance régulière est désactivé.');
  const kind = row.type === 'STP' ? 'Stop Market' : row.type === 'LMT' && row.protection ? 'TP' : 'Ordre';
  return detail ? `${kind} #${row.id} · ${detail}` : undefined;
}

/**
 * An expected value of undefined matches anything, so callers name only what they know. A pending
 * amendment means that the row may still show its former values, hence it doesn't count as
 * confirmed.
 */
const isAsExpected = (row: RelayOrder | undefined, expected: ExpectedOrder) =>
  row !== undefined &&
  ['Submitted', 'PreSubmitted', 'Filled'].includes(row.status) &&
  (row.pendingAmend ?? null) === null &&
  (!wantsOutsideHours(row) || row.outsideRth === true) &&
  Object.entries(expected).every(
    ([name, value]) => value === undefined || row[name as keyof RelayOrder] === value,
  );

/**
 * Reads until TWS shows the orders as expected; false when it takes longer, or an exit wants the account. It fails
 * with what TWS objects to.
 */
async function confirmProtectionUpdate(
  core: IbkrCore,
  turn: Turn,
  { account, instrument: { conId, symbol } }: Target,
  expected: readonly ExpectedOrder[],
): Promise<boolean> {
  const reads = readUntil(core, { account, symbol }, delays.confirmation, ({ orders = [] }) => {
    const own = orders.filter(
      row => row.account === account && row.conId === conId && row.owned && !row.preview,
    );
    // Keeps the order of `expected` and leaves undefined where a row isn't listed yet, since the
    // check below pairs both lists by index.
    const rows = expected.map(({ id }) => own.find(row => row.id === id));
    // Problems are looked for before success, so one failed exit ends the wait even when the
    // others are as expected.
    const problem = rows.map(row => row && problemOf(row)).find(Boolean);
    if (problem) throw new Halt(refused(problem, { completed: true }));
    const restriction = rows.map(row => row && restrictionOf(row)).find(Boolean);
    // The order stands, though not as the trader may think.
    if (restriction)
      throw new Halt({ outcome: 'unknown', text: restriction, technical: true, completed: true });
    if (expected.every((order, index) => isAsExpected(rows[index], order))) return true;
    // Undefined asks for another read; false gives up because the turn has ended.
    return turn.active() ? undefined : false;
  });
  // The relay has taken the change: a read that fails only leaves it unconfirmed.
  return reads.then(Boolean, error => (error instanceof Halt ? Promise.reject(error) : false));
}

/** A position as the trader saw it. */
export interface SeenPosition extends Target {
  /**
   * Signed: negative for a short position.
   */
  quantity: number;
  entryPrice: number;
}

const needsQuote = 'Une cotation récente du même contrat est nécessaire.';
const awaited = 'en attente de confirmation TWS';
/**
 * Ids 11 and 12 give "#11 / #12".
 */
const orderNumbers = (ids: number[]) => `#${ids.join(' / #')}`;

/** Places or changes the target or the stop of a whole position. */
export function changePositionProtection(
  core: IbkrCore,
  seen: SeenPosition,
  levels: ProtectionLevels,
  active: Active,
  readReference: () => number | undefined,
): Promise<ActionResult> {
  const { account, instrument, quantity } = seen;
  const { conId, symbol } = instrument;
  return runChange(core, account, active, async turn => {
    const snapshot = await core.accounts.syncSnapshot(account, symbol);
    // The turn may have ended, or trading been closed, while the snapshot was read, so both are
    // checked after the wait and before anything is sent.
    if (!turn.active() || !core.accounts.canTrade(account))
      return unsent('Le compte ou la position IBKR a changé.');
    const reference = readReference();
    if (!Number.isFinite(reference)) return refused(needsQuote, { technical: true });
    // The number of ids that the reply must hold: one for a break-even, otherwise one for each
    // finite level, so a stop with a target makes two.
    const count = levels.breakEven ? 1 : [levels.stop, levels.target].filter(Number.isFinite).length;
    const request = {
      action: 'protect',
      account,
      conId,
      ...levels,
      positionQuantity: quantity,
      reference,
      revision: snapshot.revisions?.[account],
      ticket: crypto.randomUUID(),
    };
    const uncertain = 'État de la protection incertain. Vérifie les ordres ouverts dans TWS.';
    // The ids are checked as a single bracket. With a count of 2, [41, 42] passes, while [41] or
    // [41, 41] makes `post` end as unknown.
    const { ids, changedPrice } = await post(core, request, uncertain, reply =>
      Boolean(nativeIbkrBracketIds([reply.ids], [count])),
    );
    const orders = `${symbol} · ${orderNumbers(ids)}`;
    if (!snapshot.protectionUpdates) return accepted(`Protection IBKR transmise · ${orders}`);
    // Without a `changedPrice`, the price isn't compared and the rows need only be live.
    const expected = ids.map(id => ({ id, displayPrice: changedPrice ?? undefined }));
    const confirmed = await confirmProtectionUpdate(core, turn, seen, expected);
    return accepted(`Protection IBKR ${confirmed ? 'confirmée par TWS' : awaited} · ${orders}`, {
      confirmed,
    });
  });
}

/**
 * Lists the exits tier by tier, target before stop, because `ids` is paired by index. For a long
 * position of 3, with a tier of 2 at target 5010 and stop 4990 and a tier of 1 at stop 4985, ids
 * 11, 12 and 13 become a LMT for 2, a STP for 2 and a STP for 1, all SELL.
 */
function tierOrders(tiers: PricedBracket[], position: number, ids: number[]): ExpectedOrder[] {
  const side = position > 0 ? 'SELL' : 'BUY';
  const orders = tiers.flatMap(({ quantity, target, stop }) => [
    ...(target === null ? [] : [{ quantity, type: 'LMT' as const, displayPrice: target }]),
    ...(stop === null ? [] : [{ quantity, type: 'STP' as const, displayPrice: stop }]),
  ]);
  return orders.map((order, index) => ({ ...order, id: ids[index], side, protection: true }));
}

/** Protects a position that has no working order with tiers of targets and stops. */
export async function setPositionBrackets(
  core: IbkrCore,
  seen: SeenPosition,
  tiers: PricedBracket[],
  active: Active,
  readReference: () => Quote | undefined,
): Promise<ActionResult> {
  const { account, instrument, quantity, entryPrice } = seen;
  const { conId, symbol, exchange } = instrument;
  const changed = unsent('Le compte, l’échéance, la position ou ses ordres ont changé. Rouvre Régler TP/SL.');
  // Written as a negation so that a NaN entry price is turned away too.
  if (!quantity || !(entryPrice > 0) || !active()) return changed;
  if (tiers.length > 5 || !coverQuantity(tiers, Math.abs(quantity)) || !haveEvenLevels(tiers))
    return refused('Répartis la position entière sur un à trois niveaux de TP ou de SL valides.');
  return runChange(core, account, active, async turn => {
    const snapshot = await core.accounts.syncSnapshot(account, symbol);
    if (snapshot.positionBrackets !== true)
      return refused('Le TP/SL par paliers de la position exige un relais IBKR à jour.');
    const future = relayFuture(snapshot, symbol);
    const { position, orders } = holdingIn(snapshot, account, conId);
    const revision = snapshot.revisions?.[account];
    const isSame =
      future?.conId === conId &&
      future.exchange === exchange &&
      position?.quantity === quantity &&
      position.entryPrice === entryPrice;
    // A working order on the contract stops the operation, as does a snapshot without a revision
    // for the account.
    if (!isSame || orders.length || revision === undefined) return changed;
    if (!turn.active() || !core.accounts.canTrade(account)) return changed;
    const quote = readReference();
    if (!freshIbkrExecutionMark(quote)) return refused(needsQuote, { technical: true });
    // The sign of the quantity tells which side of the price is favourable.
    if (!lieAround(tiers, quote.price, Math.sign(quantity)))
      return refused('Place les TP du côté favorable du cours et les SL du côté défavorable.');
    const positionBrackets = tiers.map(({ quantity, stop, target }) => ({
      quantity,
      stop: stop ?? undefined,
      target: target ?? undefined,
    }));
    const request = {
      action: 'protect',
      account,
      conId,
      positionQuantity: quantity,
      entryPrice,
      positionBrackets,
      reference: quote.price,
      referenceTime: quote.time,
      revision,
      ticket: crypto.randomUUID(),
    };
    const uncertain = 'La protection par paliers IBKR est incertaine. Vérifie les ordres dans TWS.';
    const { ids } = await post(core, request, uncertain, reply => {
      // Each bracket must have as many ids as its tier has exits, and the flat list must repeat
      // them in the same order: [[11, 12], [13]] goes with [11, 12, 13]. `tierOrders` relies on
      // that order.
      const placed = nativeIbkrBracketIds(reply.brackets, tiers.map(exitCount));
      return placed !== undefined && JSON.stringify(placed) === JSON.stringify(reply.ids);
    });
    // Three outcomes: undefined when the relay can't show updates, true when TWS confirms, false
    // when it hasn't yet.
    const confirmed = snapshot.protectionUpdates
      ? await confirmProtectionUpdate(core, turn, seen, tierOrders(tiers, quantity, ids))
      : undefined;
    const status = confirmed === undefined ? 'transmis' : confirmed ? 'confirmés par TWS' : awaited;
    return accepted(`TP/SL par paliers IBKR ${status} · ${symbol} · ${orderNumbers(ids)}`, { confirmed });
  });
}

/** Moves a working order, provided it still is what the trader saw. */
export function moveChartOrder(
  core: IbkrCore,
  target: Target,
  seen: VenueOrder,
  price: number,
  active: Active,
  readReference: () => number | undefined,
): Promise<ActionResult> {
  const { account, instrument } = target;
  const { conId, symbol } = instrument;
  return runChange(core, account, active, async turn => {
    const snapshot = await core.accounts.syncSnapshot(account, symbol);
    const row = holdingIn(snapshot, account, conId).orders.find(({ id, owned }) => owned && id === seen.id);
    // An order that was partly filled, or has an amendment pending, can't be moved, even if its
    // price, type, quantity and side are as seen.
    const isMovable =
      row?.modifiable &&
      (['displayPrice', 'type', 'quantity', 'side'] as const).every(name => row[name] === seen[name]) &&
      (row.pendingAmend ?? null) === null &&
      !row.filled;
    if (!isMovable || !snapshot.orderChanges || !turn.active() || !core.accounts.canTrade(account))
      return unsent('Cet ordre IBKR a changé ou ne peut pas être déplacé.');
    const reference = readReference();
    // Only a protection needs a recent price; another order may be moved without one.
    if (row.protection && !Number.isFinite(reference))
      return refused('Attends une cotation récente du même contrat pour déplacer la protection.', {
        technical: true,
      });
    const change = { id: row.id, price, previous: seen.displayPrice, reference };
    const request = { action: 'modify', account, conId, ...change, revision: snapshot.revisions?.[account] };
    const { id } = await post(core, request, 'Déplacement incertain. Vérifie l’ordre dans TWS.');
    const moved = `#${id} @ ${printable(price)}`;
    if (!snapshot.protectionUpdates) return accepted(`Déplacement demandé à IBKR · ${moved}`);
    const confirmed = await confirmProtectionUpdate(core, turn, target, [{ id, displayPrice: price }]);
    return accepted(`Déplacement ${confirmed ? 'confirmé par TWS' : awaited} · ${moved}`, { confirmed });
  });
}
