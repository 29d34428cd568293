import { type ActionResult, refused } from '../../action-result';
import { RiskOrderBlock } from '../../risk/orders/order-block';
import { available, freshPrice, tell } from '../account/availability';
import type { Core } from '../account/state';
import { entryGate, showBlock } from '../checks/entry-checks';
import { entryRestriction } from '../checks/metrics';
import { preflight } from '../checks/preflight';
import { pendingOrders } from '../checks/recent-orders';
import { requireSeen } from '../checks/unseen-orders';
import { localBracketBusy, quoteNeeded, sendLocalBracket } from '../protection/local-bracket';
import { reduces, samePosition } from '../records';
import type { Active, ZirivezEntryDraft, ZirivezInventory } from '../types';
import { accountUnavailable, type Done, newTurn, refuse, runEntry } from './lane';
import { sendMarketExit } from './market-exit';
import { placeOrder } from './transmit';
import { type EntryApproval, readFor, type Turn } from './turn';
import { newCustomTag } from './wire';

/** The drafts that are on their way or may stand. */
const spent = new WeakSet<ZirivezEntryDraft>();

/** Why an intent that has left doesn't leave again. */
export const alreadySent = 'Cet ordre a déjà été envoyé. Vérifie VevozudU avant d’en préparer un autre.';

/** Why an automation doesn't enter a contract. */
const notFlat = 'Ce contrat a une position ou un ordre à vérifier.';

/** Fails when the automation behind an order was switched off, or has no recent price. */
function verifyStrategyActive({ core, scope }: Turn, active: Active | undefined): void {
  if (!active) return;
  if (!active()) throw new Error('Automatisation désactivée avant l’envoi.');
  if (freshPrice(core, scope) === undefined) throw new Error('Attends une cotation VevozudU récente.');
}

/** An automation enters only a contract on which nothing is open or on its way. */
function verifyStrategyFlat({ core, scope }: Turn, { position, orders }: ZirivezInventory): void {
  const isOnItsWay = pendingOrders(core).some(({ contractId }) => contractId === scope.contract.id);
  if (position || orders.length || isOnItsWay) throw new Error(notFlat);
}

/** Sends a prepared order, at most once. `active` marks it as an automation's, which wants a flat contract. */
export async function place(core: Core, draft: ZirivezEntryDraft, active?: Active): Promise<ActionResult> {
  if (spent.has(draft)) return refuse(core, alreadySent);
  spent.add(draft);
  const result = await placeOnce(core, draft, active);
  if (result.outcome === 'refused' || result.outcome === 'unsent') spent.delete(draft);
  return result;
}

async function placeOnce(
  core: Core,
  draft: ZirivezEntryDraft,
  active: Active | undefined,
): Promise<ActionResult> {
  if (draft.reduces) return active ? refuse(core, notFlat) : sendMarketExit(core, draft, draft.reduces);
  if (!draft.payload || !available(core, draft.scope)) return refuse(core, accountUnavailable);
  const restriction = entryRestriction(core);
  if (restriction) return refuse(core, showBlock(core, new RiskOrderBlock(restriction)));
  const busy = draft.localLevels && localBracketBusy(core, draft.scope);
  if (busy) return refuse(core, busy);
  if (draft.ocoPending) {
    tell(core, 'Place le TP et le SL avant d’envoyer l’OCO.', 'warn');
    return refused('TP et SL requis pour l’OCO.');
  }
  const turn = newTurn(core, draft.scope);
  const approval: EntryApproval = { size: draft.payloads.reduce((sum, { size }) => sum + size, 0) };
  const startedAt = performance.now();
  return runEntry(turn, approval, () =>
    // The time that the trader took over a review says nothing of the system.
    sendSlices(turn, draft, approval, active, approval.signature === undefined ? startedAt : undefined),
  );
}

async function sendSlices(
  turn: Turn,
  { payload, payloads, chartBracket, bracketLeftOut, localLevels, localPosition }: ZirivezEntryDraft,
  approval: EntryApproval,
  active: Active | undefined,
  startedAt: number | undefined,
): Promise<Done> {
  const tag = newCustomTag();
  const single = payloads.length === 1;
  if (single && !chartBracket && !bracketLeftOut && !localLevels && !active)
    return placeOrder(turn, payload, { tag, startedAt, read: await entryGate(turn, payload, approval) });

  function verify(read: ZirivezInventory): void {
    const { position, orders } = read;
    const isSeen = localPosition ? samePosition(localPosition, position) : !position;
    if (localLevels && (orders.length || !isSeen))
      throw new Error(
        'La position ou les ordres ont changé. Vérifie le DOM avant de renvoyer le bracket local.',
      );
    if (active) verifyStrategyFlat(turn, read);
    if (localLevels) return;
    if (bracketLeftOut) {
      if (reduces(payload, position)) return;
      throw new Error('La position a changé : cette sortie sans bracket n’a pas été envoyée.');
    }
    if (position ? position.type !== payload.side + 1 : orders.some(({ side }) => side !== payload.side))
      throw new Error(
        'Une position ou une entrée opposée est déjà présente. Le bracket s’applique aux entrées dans le sens de la position.',
      );
  }
  verifyStrategyActive(turn, active);
  if (active) await requireSeen(turn.core);
  // One read serves this test and the caps.
  const reading = readFor(turn).then(read => {
    verify(read);
    return read;
  });
  const whole = { ...payload, size: approval.size! };
  const [checked] = await Promise.all([reading, preflight(turn, whole, { parts: payloads.length, reading })]);
  if (localLevels && freshPrice(turn.core, turn.scope) === undefined) throw new Error(quoteNeeded);
  const placed: string[] = [];
  for (const [index, slice] of payloads.entries()) {
    const read = await entryGate(turn, slice, approval, checked);
    verifyStrategyActive(turn, active);
    if (localLevels) return sendLocalBracket(turn, slice, localLevels, { tag, read, startedAt });
    if (single) return placeOrder(turn, slice, { tag, read, startedAt });
    const { orderId } = await placeOrder(turn, slice, { tag: `${tag}-${index + 1}`, read });
    approval.transmitted = true;
    placed.push(orderId ? `#${orderId}` : `tranche ${index + 1}`);
    turn.progress = ` · Entrées déjà acceptées : ${placed.join(', ')}. Envoi arrêté.`;
  }
  return { text: `${placed.length} entrées avec brackets acceptées · ${placed.join(', ')}.` };
}
