import { type ActionResult, refused } from '../../action-result';
import { available, tell } from '../account/availability';
import type { Core } from '../account/state';
import { entryGate } from '../checks/entry-checks';
import { entryRestriction } from '../checks/metrics';
import { readEntryInventory } from '../checks/preflight';
import { isRestingExit } from '../checks/resting-exit';
import { requireSeen } from '../checks/unseen-orders';
import { sendLocalBracket } from '../protection/local-bracket';
import type { Active, ZirivezEntryDraft, ZirivezInventory } from '../types';
import { notFlat, verifyStrategyActive, verifyStrategyFlat } from './automation';
import { accountUnavailable, type Done, newTurn, refuse, runEntry } from './lane';
import { sendMarketExit } from './market-exit';
import { placeOrder } from './transmit';
import type { EntryApproval, Turn } from './turn';
import { newCustomTag } from './wire';

/** The drafts that are on their way or may stand. */
const spent = new WeakSet<ZirivezEntryDraft>();

/** Why an intent that has left doesn't leave again. */
export const alreadySent = 'Cet ordre a déjà été envoyé. Vérifie VevozudU avant d’en préparer un autre.';

/** Sends a prepared order, at most once. */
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
  if (restriction) {
    core.services.showRiskBlock(restriction);
    return refuse(core, { error: restriction, reviewed: true });
  }
  if (draft.localLevels) return sendLocalBracket(core, draft, draft.localLevels, active);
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
  { payload, payloads, chartBracket, bracketLeftOut }: ZirivezEntryDraft,
  approval: EntryApproval,
  active: Active | undefined,
  startedAt: number | undefined,
): Promise<Done> {
  const tag = newCustomTag();
  const single = payloads.length === 1;
  if (single && !chartBracket && !bracketLeftOut && !active)
    return placeOrder(turn, payload, { tag, startedAt, read: await entryGate(turn, payload, approval) });

  function verify(read: ZirivezInventory): void {
    if (active) verifyStrategyFlat(turn, read);
    if (bracketLeftOut) {
      if (isRestingExit(payload, read)) return;
      throw new Error('La position a changé : cette sortie sans bracket n’a pas été envoyée.');
    }
    const { position, orders } = read;
    if (position ? position.type !== payload.side + 1 : orders.some(({ side }) => side !== payload.side))
      throw new Error(
        'Une position ou une entrée opposée est déjà présente. Le bracket s’applique aux entrées dans le sens de la position.',
      );
  }
  verifyStrategyActive(turn, active);
  if (active) await requireSeen(turn.core);
  const checked = await readEntryInventory(
    turn,
    { ...payload, size: approval.size! },
    payloads.length,
    verify,
  );
  const placed: string[] = [];
  for (const [index, slice] of payloads.entries()) {
    const read = await entryGate(turn, slice, approval, checked);
    verifyStrategyActive(turn, active);
    if (single) return placeOrder(turn, slice, { tag, read, startedAt });
    const { orderId } = await placeOrder(turn, slice, { tag: `${tag}-${index + 1}`, read });
    approval.transmitted = true;
    placed.push(orderId ? `#${orderId}` : `tranche ${index + 1}`);
    turn.progress = ` · Entrées déjà acceptées : ${placed.join(', ')}. Envoi arrêté.`;
  }
  return { text: `${placed.length} entrées avec brackets acceptées · ${placed.join(', ')}.` };
}
