import type { ZirivezAccount } from '../types';
import type { ZirivezScope } from '../zirivez/types';
import { sameValue, type WebOrderOperation } from './operation';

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
    return path === '/Order/place' && tagged && sameValue(order, permit.payloads[permit.used]);
  }
  // While the account can't be read, the close leaves before the cancellations.
  if (permit.kind === 'close' && path === '/Order/cancel') {
    const { orderId } = body as { orderId: number };
    return sameValue(body, { orderId }) && permit.cancelIds.delete(orderId);
  }
  if (permit.finalStarted) return false;
  permit.finalStarted = path === permit.path && sameValue(body, permit.body);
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
