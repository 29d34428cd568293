import { sameJson } from '../../shell/values/same-json';
import { zirivezOrderLabel } from '../zirivez/orders/wire';
import type { OrderBody, WritePath, ZirivezDraft, ZirivezScope } from '../zirivez/types';

/** One request that the trader's confirmation lets leave, without the account. */
export interface ReviewedWrite {
  path: WritePath;
  body: object;
}

/** What the trader reviews: copies, so that nothing can change behind the summary. */
export interface WebOrderOperation {
  /** Compared by identity. */
  scope: ZirivezScope;
  accountId: number;
  contractId: string;
  summary: string;
  /** Each may leave once; orders that are placed leave in this order. */
  writes: readonly ReviewedWrite[];
}

const priceFields = ['limitPrice', 'stopPrice', 'trailPrice'];
const isId = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 1;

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

function writesOf(draft: ZirivezDraft, contractId: string): ReviewedWrite[] | undefined {
  if (draft.kind === 'entry') {
    const payloads = draft.payloads ?? [draft.payload];
    const plain = payloads.length > 0 && payloads.every(payload => isPlainOrder(payload, contractId));
    return plain && !hasLocalLevels(draft)
      ? payloads.map(payload => ({ path: '/Order/place', body: structuredClone(payload) }))
      : undefined;
  }
  // What a reversal or the clearing of a contract writes isn't known before it runs.
  if (!('path' in draft)) return undefined;
  const { path } = draft;
  if (draft.kind === 'close') {
    const orderIds = [...draft.orderIds];
    const sound =
      path === '/Position/closeContract' && sameJson(draft.body, { contractId }) && orderIds.every(isId);
    const cancels = orderIds.map(orderId => ({ path: '/Order/cancel', body: { orderId } }) as const);
    return sound ? [...cancels, { path, body: { contractId } }] : undefined;
  }
  const { orderId, ...rest } = draft.kind === 'protection' ? draft.authorizedBody : draft.body;
  const prices = Object.entries(rest);
  const isPriced = prices.every(([name, price]) => priceFields.includes(name) && Number.isFinite(price));
  const sound = path === '/Order/cancel' ? !prices.length : path === '/Order/modify' && prices.length > 0;
  return isId(orderId) && sound && isPriced ? [{ path, body: { orderId, ...rest } }] : undefined;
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
  return { writes, scope, accountId: account.id, contractId: contract.id, summary: summaryOf(draft) };
}
