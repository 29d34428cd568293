import { zirivezOrderLabel } from '../zirivez/orders/wire';
import type { OrderBody, WritePath, ZirivezDraft, ZirivezScope } from '../zirivez/types';

/** What the trader reviews: copies, so that nothing can change behind the summary. */
export type WebOrderOperation = {
  /** Compared by identity. */
  scope: ZirivezScope;
  accountId: number;
  contractId: string;
  summary: string;
} & Writes;

type Writes =
  | { kind: 'entry'; payloads: OrderBody[] }
  | { kind: 'close'; path: WritePath; body: object; cancelIds: Set<number> }
  | { kind: 'cancel' | 'modify'; path: WritePath; body: object };

const priceFields = ['limitPrice', 'stopPrice', 'trailPrice'];
const isId = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 1;

/** Equal values, or records with the same keys and equal values. */
export function sameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (!a || !b || typeof a !== 'object' || typeof b !== 'object') return false;
  const [first, second] = [Object.entries(a), new Map(Object.entries(b))];
  return (
    first.length === second.size &&
    first.every(([key, value]) => second.has(key) && sameValue(value, second.get(key)))
  );
}

/** Whether a draft wants levels that this page would have to watch. */
export const hasLocalLevels = (draft: ZirivezDraft) =>
  draft.kind === 'entry' && draft.localLevels !== undefined;

function isPlainOrder(payload: OrderBody | undefined, contractId: string): boolean {
  if (!payload || 'accountId' in payload || 'customTag' in payload) return false;
  const { size, type, side } = payload;
  return (
    payload.contractId === contractId && isId(size) && Number.isInteger(type) && (side === 0 || side === 1)
  );
}

function writesOf(draft: ZirivezDraft, contractId: string): Writes | undefined {
  if (draft.kind === 'entry') {
    const payloads = draft.payloads ?? [draft.payload];
    const plain = payloads.length > 0 && payloads.every(payload => isPlainOrder(payload, contractId));
    return plain && !hasLocalLevels(draft)
      ? { kind: 'entry', payloads: structuredClone(payloads) }
      : undefined;
  }
  // What a reversal or the clearing of a contract writes isn't known before it runs.
  if (!('path' in draft)) return undefined;
  const { path } = draft;
  if (draft.kind === 'close') {
    const cancelIds = new Set(draft.orderIds);
    const sound =
      path === '/Position/closeContract' &&
      sameValue(draft.body, { contractId }) &&
      [...cancelIds].every(isId);
    return sound ? { kind: 'close', path, body: { contractId }, cancelIds } : undefined;
  }
  const { orderId, ...rest } = draft.kind === 'protection' ? draft.authorizedBody : draft.body;
  const prices = Object.entries(rest);
  if (!isId(orderId)) return undefined;
  if (path === '/Order/cancel')
    return prices.length ? undefined : { kind: 'cancel', path, body: { orderId } };
  const priced =
    prices.length > 0 &&
    prices.every(([name, price]) => priceFields.includes(name) && Number.isFinite(price));
  return path === '/Order/modify' && priced
    ? { kind: 'modify', path, body: { orderId, ...rest } }
    : undefined;
}

function summaryOf(draft: ZirivezDraft): string {
  if (draft.kind === 'close') return `${draft.summary} (${draft.orderIds.size} ordre(s))`;
  return 'item' in draft ? `${draft.summary} · ${zirivezOrderLabel(draft.item)}` : draft.summary;
}

/** The operation of a draft; nothing unless its account is simulated, may trade, and every write is plain to see. */
export function snapshotIntent(draft: ZirivezDraft): WebOrderOperation | undefined {
  const { scope } = draft;
  const { account, contract } = scope;
  if (!isId(account.id) || account.canTrade !== true || account.simulated !== true) return undefined;
  const writes = contract.id && draft.summary.trim() && writesOf(draft, contract.id);
  if (!writes) return undefined;
  return { ...writes, scope, accountId: account.id, contractId: contract.id, summary: summaryOf(draft) };
}
