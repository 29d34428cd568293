import type { ActionResult } from '../../action-result';
import { toZirivezSide } from '../../sides';
import type { ZirivezPosition } from '../../types';
import { mayExit } from '../account/availability';
import { contractsLeft, forgetGone, lastKnown, unseenContracts } from '../account/open-now';
import type { Core } from '../account/state';
import { exitSide, leavingSize, scopeLabel } from '../records';
import type { Active, OrderBody, ZirivezEntryDraft, ZirivezOrderRequest } from '../types';
import { alreadyLeaving, closePosition, requireOpen } from './end-once';
import { type Done, readable, runExit } from './lane';
import { requireMarket } from './market-hours';
import { recordAnswer, recordSending } from './sent-orders';
import { noteStray, placeOrder } from './transmit';
import {
  readSoon,
  requireScope,
  scopeChangedMidway,
  selectionChanged,
  type Turn,
  WriteFailure,
  writeCode,
} from './turn';
import { newCustomTag, orderTypes, zirivezOrderLabel } from './wire';

const positionChanged = 'La position a changé : cette sortie n’a pas été envoyée.';

/**
 * Makes the draft of a Market order that only takes contracts off the position which the trader sees; nothing for any
 * other. It is an exit: neither a limit nor a pause nor a rule holds it, and a bracket would have nothing to protect.
 */
export function exitDraft(
  core: Core,
  { type, side: wanted, quantity: size, requireOco, chartBracketPrice }: ZirivezOrderRequest,
  hasBracket: boolean,
): ZirivezEntryDraft | undefined {
  const { scope, view } = mayExit(core) ?? {};
  const position = view?.position;
  if (type !== 'market' || requireOco || chartBracketPrice !== undefined || !position) return undefined;
  const side = toZirivezSide(wanted);
  if (side !== exitSide(position) || !Number.isSafeInteger(size) || size < 1 || size > position.size)
    return undefined;
  const payload = { contractId: scope!.contract.id, type: orderTypes.market, side, size };
  const without = hasBracket ? ' · Sortie sans bracket' : '';
  return {
    kind: 'entry',
    scope: scope!,
    payload,
    payloads: [payload],
    summary: `${scopeLabel(scope!)} · ${zirivezOrderLabel(payload)}${without}`,
    reduces: position,
  };
}

/** The order takes off all that is left. An embedded page's permit covers no close, and what was just added is to stay. */
function takesAll(core: Core, { size }: OrderBody, position: ZirivezPosition): boolean {
  if (core.services.authorizeWrite || unseenContracts(core, position).on) return false;
  return size === position.size || size === contractsLeft(core, position);
}

/** Fails when the order could take off more than is left, and so open the other side. */
function requireRoom(core: Core, { size }: OrderBody, position: ZirivezPosition): void {
  const { off, on } = unseenContracts(core, position);
  if (off + size <= contractsLeft(core, position) + on) return;
  throw new Error(
    off ? 'Une sortie vient de partir et n’est pas encore visible. Vérifie la position.' : positionChanged,
  );
}

/**
 * Sends a Market order that takes a whole position off, as a close: if another window was quicker and the lists don't
 * show it yet, the order would open the opposite position.
 */
async function placeAsClose(
  turn: Turn,
  body: OrderBody,
  position: ZirivezPosition,
  { tag, startedAt }: { tag: string; startedAt: number },
): Promise<Done> {
  const { core, scope } = turn;
  requireScope(turn, scopeChangedMidway);
  // It leaves the position's bracket working, which can open the opposite one.
  noteStray(turn, position);
  const sent = recordSending(core, scope, { tag, body, before: position, untagged: true });
  // A close adds nothing for which the caps would have to make room.
  sent.recent.isSettled = true;
  try {
    const receipt = await closePosition(turn, position, startedAt);
    recordAnswer(sent, receipt.idle ? 'refused' : 'accepted');
    return receipt;
  } catch (error) {
    recordAnswer(sent, error instanceof WriteFailure ? error.outcome : 'unknown');
    if (writeCode(error) !== 2 || (await readSoon(turn))?.position) throw error;
    // VevozudU no longer knows the position, and no list says otherwise: the trader has what he wanted.
    forgetGone(core, [position], []);
    return { text: readable(error), idle: true };
  }
}

/**
 * Sends a Market exit. A whole position leaves by a close request, which opens nothing when a stop has just filled that
 * no list shows yet; a part of it needs a read begun after the click.
 */
export function sendMarketExit(
  core: Core,
  { scope, payload }: ZirivezEntryDraft,
  seen: ZirivezPosition,
  active: Active = () => true,
): Promise<ActionResult> {
  const startedAt = performance.now();
  async function leave(turn: Turn): Promise<Done> {
    requireMarket(core);
    const read = await readSoon(turn);
    if (!active()) throw new Error(selectionChanged);
    const position = read ? read.position : (lastKnown(core, scope.contract.id).position ?? seen);
    if (!position || payload.side !== exitSide(position) || payload.size > position.size)
      throw new Error(positionChanged);
    const leaving = read ? leavingSize(position, read.orders) : 0;
    if (leaving >= position.size) return alreadyLeaving;
    // Beside an exit that has yet to fill only the rest may leave.
    const body = { ...payload, size: Math.min(payload.size, position.size - leaving) };
    const sending = { tag: newCustomTag(), startedAt };
    if (!leaving && takesAll(core, body, position)) return placeAsClose(turn, body, position, sending);
    // The positions may have come back without the orders.
    if (!read && (core.known?.begunAt ?? -Infinity) < startedAt)
      throw new Error(
        'Compte illisible : une partie de la position ne peut pas sortir seule. Ferme-la entière.',
      );
    requireRoom(core, body, position);
    try {
      await requireOpen(turn, position);
    } catch (error) {
      // What ends the whole position takes this part along.
      return { text: readable(error), idle: true, follows: true };
    }
    return placeOrder(turn, body, { ...sending, read, reduces: position });
  }
  return runExit(core, scope, leave);
}
