import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import { zirivezKey } from '../../accounts/account-key';
import { type ActionResult, refused } from '../../action-result';
import { type CheckTime, tooSlow } from '../../check-time';
import { RiskOrderBlock } from '../../risk/orders/order-block';
import { refreshInventory } from '../account/inventory';
import type { Core } from '../account/state';
import { refresh, refreshStats } from '../account/stats';
import { entryGate, requireUnrestricted } from '../checks/entry-checks';
import { entryRestriction } from '../checks/metrics';
import type { Active, GroupedEntry, Refusal, ZirivezInventory, ZirivezOrderRequest } from '../types';
import { prepare } from './draft';
import { failureResult, newTurn, runEntry, withReview } from './lane';
import { exitDraft } from './market-exit';
import { alreadySent, place } from './place';
import { placeOrder } from './transmit';
import { type EntryApproval, readPatience, requireScope, selectionChanged } from './turn';
import { newCustomTag } from './wire';

/** After how many ms the checks are made again: the trader may have spent minutes over another account's review. */
const checkLife = 10_000;

/**
 * What sends this account's share of a group's order, if that only takes contracts off the position. One that no read
 * shows yet may have come since.
 */
export async function groupedExit(
  core: Core,
  order: ZirivezOrderRequest,
): Promise<(() => Promise<ActionResult>) | undefined> {
  let draft = exitDraft(core, order, false);
  if (!draft) {
    await Promise.race([refreshInventory(core), pause(readPatience)]);
    draft = exitDraft(core, order, false);
  }
  return draft && (() => place(core, draft));
}

/** Checks this account's order of a group. It leaves later, together with those of the other accounts. */
export async function prepareGrouped(
  core: Core,
  order: ZirivezOrderRequest,
  active: Active,
  time: CheckTime,
): Promise<GroupedEntry | Refusal> {
  const { startedAt = 0 } = core.connection?.view ?? {};
  // The read that looked for an exit serves here, too.
  await (startedAt >= time.startedAt ? refreshStats(core) : refresh(core));
  if (!active()) return { error: selectionChanged };
  // The position has come since the order was asked for.
  const exit = exitDraft(core, order, false);
  if (exit) return { recheck: async () => undefined, send: () => place(core, exit) };
  // The group names the account with it.
  const restriction = entryRestriction(core);
  if (restriction) return { error: restriction };
  const draft = prepare(core, order);
  if (draft.error !== undefined) return draft;
  if (draft.payloads.length > 1 || draft.requireOco || draft.localLevels)
    return { error: 'L’ordre multi-comptes doit comporter une seule entrée par compte.' };

  const { payload } = draft;
  const turn = newTurn(core, draft.scope);
  const approval: EntryApproval = { aside: time.aside };
  let read: ZirivezInventory | undefined;
  let checkedAt = -Infinity;
  /** On the clock that all windows share. */
  let checkedFrom = 0;
  let spent = false;
  // What any window has sent since then counts against the caps, too.
  const holds = () =>
    Date.now() - checkedAt <= checkLife &&
    !core.services.sentOrders.isSince(zirivezKey(core.accountId), checkedFrom);
  async function check(): Promise<void> {
    if (holds()) return turn.signal.throwIfAborted();
    checkedFrom = steadyNow();
    read = await entryGate(turn, payload, approval);
    checkedAt = Date.now();
  }
  /** Begun at once, so that the accounts of a group are read side by side. */
  let first: Promise<void> | undefined = check();
  first.catch(() => {});
  async function checkNow(): Promise<void> {
    const begun = first;
    first = undefined;
    await begun;
    // It has aged when the trader has spent minutes over another account's question.
    return check();
  }
  async function recheck(): Promise<Refusal | undefined> {
    try {
      await withReview(turn, approval, checkNow);
      return undefined;
    } catch (error) {
      if (error instanceof RiskOrderBlock && !error.biasReview) return { error: error.message };
      const { text, reviewed } = failureResult(turn, error);
      return { error: text, reviewed };
    }
  }
  async function send() {
    if (spent) return refused(alreadySent);
    spent = true;
    return runEntry(turn, approval, async () => {
      await core.services.sentOrders.read();
      await check();
      if (time.isOver()) throw new Error(tooSlow('VevozudU'));
      if (!active()) throw new Error(selectionChanged);
      requireScope(turn, selectionChanged);
      requireUnrestricted(turn);
      return placeOrder(turn, payload, { tag: newCustomTag(), read });
    });
  }
  return { recheck, send };
}
