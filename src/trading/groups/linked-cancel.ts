import { post } from '../../feeds/zirivez/zirivez-rest';
import { messageOf } from '../../shell/net/failures';
import { fieldsOf } from '../../shell/values/records';
import { type ActionResult, accepted, refused, unknown } from '../action-result';
import type { ControllerServices } from '../zirivez/account/state';
import { isSessionEnd, signedOut, underSession } from '../zirivez/account/under-session';
import { writeOutcome } from '../zirivez/orders/wire';

async function isGone(token: string, accountId: number, orderId: number): Promise<boolean> {
  const { orders } = fieldsOf(await post('/Order/searchOpen', { accountId }, token).catch(() => undefined));
  return Array.isArray(orders) && !orders.some(order => fieldsOf(order).id === orderId);
}

/** Cancels one order of a grouped entry. Its account and contract may be ones that no controller follows any more. */
export async function cancelLinkedOrder(
  services: Pick<ControllerServices, 'rejectSession'>,
  token: string,
  accountId: number,
  orderId: number,
): Promise<ActionResult> {
  try {
    await underSession({ services }, token, post('/Order/cancel', { accountId, orderId }, token));
    return accepted('Demande d’annulation VevozudU reçue.');
  } catch (error) {
    if (writeOutcome('/Order/cancel', error) === 'unknown')
      return unknown('Résultat à vérifier sur VevozudU avant de réarmer.');
    if (fieldsOf(error).errorCode === 2 && (await isGone(token, accountId, orderId)))
      return accepted('Ordre déjà exécuté ou annulé.');
    return refused(isSessionEnd(error) ? signedOut : messageOf(error));
  }
}
