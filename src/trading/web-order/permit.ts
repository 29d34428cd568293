import { sameJson } from '../../shell/values/same-json';
import type { ZirivezAccount } from '../types';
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
      sameJson(draft.body, { contractId }) &&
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

/** A confirmed operation, and how much of it has been used. */
export type WebOrderPermit = WebOrderOperation & {
  used: number;
  /** The one write that ends a close, a cancellation or an amendment has been allowed. */
  finalStarted: boolean;
  /** On the monotonic clock. */
  expires: number;
};

/** One request that the controller is about to send, with what VevozudU last said of the account. */
export interface Write {
  scope: ZirivezScope;
  path: string;
  body: object;
  accountState: ZirivezAccount | undefined;
}

const lifetime = 30_000;

/** The permit of an operation that is confirmed now. */
export const permitFor = (operation: WebOrderOperation, now: number): WebOrderPermit => ({
  ...operation,
  used: 0,
  finalStarted: false,
  expires: now + lifetime,
});

function takeWrite(permit: WebOrderPermit, { path, body }: Write): boolean {
  if (permit.kind === 'entry') {
    const { customTag, ...order } = body as { customTag?: unknown };
    const tagged = typeof customTag === 'string' && customTag.startsWith('extension-');
    return path === '/Order/place' && tagged && sameJson(order, permit.payloads[permit.used]);
  }
  // While the account can't be read, the close leaves before the cancellations.
  if (permit.kind === 'close' && path === '/Order/cancel') {
    const { orderId } = body as { orderId: number };
    return sameJson(body, { orderId }) && permit.cancelIds.delete(orderId);
  }
  if (permit.finalStarted) return false;
  permit.finalStarted = path === permit.path && sameJson(body, permit.body);
  return permit.finalStarted;
}

/** Uses up a write of the permit. False when it doesn't cover exactly this one. */
export function spend(permit: WebOrderPermit, write: Write, now: number): boolean {
  const { scope, accountState } = write;
  const own =
    scope === permit.scope &&
    scope.account.id === permit.accountId &&
    scope.contract.id === permit.contractId;
  const allowed =
    accountState?.id === permit.accountId &&
    accountState.simulated === true &&
    accountState.canTrade === true;
  if (!own || !allowed || now > permit.expires || !takeWrite(permit, write)) return false;
  permit.used++;
  return true;
}
