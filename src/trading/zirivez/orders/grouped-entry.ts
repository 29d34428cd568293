import { refused } from '../../action-result';
import type { ZirivezPosition } from '../../types';
import type { Core } from '../account/state';
import { refresh } from '../account/stats';
import { entryGate, requireUnrestricted } from '../checks/entry-checks';
import type {
  Active,
  GroupedEntry,
  Refusal,
  ZirivezEntryDraft,
  ZirivezInventory,
  ZirivezOrderRequest,
} from '../types';
import { prepare } from './draft';
import { failureResult, newTurn, runEntry, withReview } from './lane';
import { sendMarketExit } from './market-exit';
import { alreadySent } from './place';
import { placeOrder } from './transmit';
import { type EntryApproval, requireScope, selectionChanged } from './turn';
import { newCustomTag } from './wire';

/** After how many ms the checks are made again: the trader may have spent minutes over another account's review. */
const checkLife = 10_000;

/** Nothing holds up an exit: it reads for itself once it is sent. */
function groupedExit(
  core: Core,
  draft: ZirivezEntryDraft,
  reduces: ZirivezPosition,
  active: Active,
): GroupedEntry {
  let spent = false;
  return {
    recheck: async () => undefined,
    async send() {
      if (spent) return refused(alreadySent);
      spent = true;
      return sendMarketExit(core, draft, reduces, active);
    },
  };
}

/** Checks this account's order of a group. It leaves later, together with those of the other accounts. */
export async function prepareGrouped(
  core: Core,
  order: ZirivezOrderRequest,
  active: Active,
): Promise<GroupedEntry | Refusal> {
  await refresh(core);
  if (!active()) return { error: selectionChanged };
  const draft = prepare(core, order);
  if (draft.error !== undefined) return draft;
  if (draft.payloads.length > 1 || draft.requireOco || draft.localLevels)
    return { error: 'L’ordre multi-comptes doit comporter une seule entrée par compte.' };

  const { payload, reduces } = draft;
  if (reduces) return groupedExit(core, draft, reduces, active);
  const turn = newTurn(core, draft.scope);
  const approval: EntryApproval = {};
  let read: ZirivezInventory | undefined;
  let checkedAt = -Infinity;
  let spent = false;
  async function check(): Promise<void> {
    if (Date.now() - checkedAt <= checkLife) return turn.signal.throwIfAborted();
    read = await entryGate(turn, payload, approval);
    checkedAt = Date.now();
  }
  async function recheck(): Promise<Refusal | undefined> {
    try {
      await withReview(turn, approval, check);
      return undefined;
    } catch (error) {
      const { text, reviewed } = failureResult(turn, error);
      return { error: text, reviewed };
    }
  }
  async function send() {
    if (spent) return refused(alreadySent);
    spent = true;
    return runEntry(turn, approval, async () => {
      await check();
      if (!active()) throw new Error(selectionChanged);
      requireScope(turn, selectionChanged);
      requireUnrestricted(turn);
      return placeOrder(turn, payload, { tag: newCustomTag(), read });
    });
  }
  return (await recheck()) ?? { recheck, send };
}
