import { sameJson } from '../../shell/values/same-json';
import type { ZirivezAccount } from '../types';
import type { ZirivezScope } from '../zirivez/types';
import type { ReviewedWrite, WebOrderOperation } from './operation';

/** A confirmed operation, and what of it may still leave. */
export interface WebOrderPermit {
  operation: WebOrderOperation;
  left: ReviewedWrite[];
  /** On the monotonic clock. */
  expires: number;
}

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
  operation,
  left: [...operation.writes],
  expires: now + lifetime,
});

/** Whether anything was allowed to leave. */
export const isUsed = ({ operation, left }: WebOrderPermit): boolean => left.length < operation.writes.length;

/** Uses up a write of the permit. False when it doesn't cover exactly this one. */
export function spend({ operation, left, expires }: WebOrderPermit, write: Write, now: number): boolean {
  const { scope, accountState, path, body } = write;
  const { accountId, contractId } = operation;
  const own = scope === operation.scope && scope.account.id === accountId && scope.contract.id === contractId;
  const allowed =
    accountState?.id === accountId && accountState.simulated === true && accountState.canTrade === true;
  if (!own || !allowed || now > expires) return false;

  const isEntry = path === '/Order/place';
  const { customTag, ...order } = body as { customTag?: unknown };
  const isTagged = typeof customTag === 'string' && customTag.startsWith('extension-');
  const index = left.findIndex(one => one.path === path && sameJson(one.body, isEntry ? order : body));
  if (index < 0 || (isEntry && (index > 0 || !isTagged))) return false;
  left.splice(index, 1);
  return true;
}
