import type { AccountKey } from '../../../trading/accounts/account-key';
import { entryLatencyText } from '../../../trading/accounts/broker-bar';
import type { ActionResult } from '../../../trading/action-result';
import type { RithmicOrderRequest } from '../rows';
import type { RithmicCore } from './core';

/** Sends an order that may leave. The result tells how long it took since the click at `started`. */
export async function sendOrder(
  { mutate }: Pick<RithmicCore, 'mutate'>,
  key: AccountKey,
  request: RithmicOrderRequest,
  started: number,
): Promise<ActionResult> {
  const preparationMs = performance.now() - started;
  const { responseMs, ...result } = await mutate(key, 'order', request);
  if (result.outcome !== 'accepted') return result;
  return { ...result, timing: entryLatencyText({ preparationMs, responseMs }, 'Rithmic') };
}
