import { type AccountKey, brokerOf } from '../accounts/account-key';
import type { ActionResult } from '../action-result';
import { positionText } from '../desk/order-bar-state';
import { reconnected } from './linked-group';
import { scaledGroupQuantity } from './ratios';
import type { GroupContext, GroupedAccount, GroupOrder, LinkedGroup } from './types';

/** What the account holds now, for an order that hasn't taken it out. */
export function withHolding(
  context: GroupContext,
  { key }: Pick<GroupedAccount, 'key'>,
  result: ActionResult,
): ActionResult {
  if (result.outcome === 'accepted') return result;
  const account = context.accounts().find(account => account.key === key);
  const row = account && context.brokers.find(({ broker }) => broker === brokerOf(key))?.chartRow(account);
  const holding = row && !row.isUnread ? positionText(row.position?.quantity ?? 0) : 'Position non lue';
  return { ...result, text: `${result.text} · ${holding}` };
}

/**
 * Sends a Market order on each account whose position it only makes smaller. Such a share is an exit: it leaves by
 * itself, whatever becomes of the others, also while the group is suspended.
 */
export function sendMarketExits(context: GroupContext, group: LinkedGroup, order: GroupOrder, click: object) {
  const sendings: { label: string; answer: Promise<ActionResult> }[] = [];

  async function leave(account: GroupedAccount): Promise<boolean> {
    const { key, label } = account;
    const quantity = scaledGroupQuantity(order.quantity, group.ratios.get(key));
    const broker = context.brokers.find(({ broker }) => broker === brokerOf(key));
    // The same account would stand for other money.
    if (broker?.endsWithConnection && reconnected(group, broker)) return false;
    const send = quantity && (await broker?.exit({ ...account, quantity }, order).catch(() => undefined));
    if (!send) return false;
    const sending = context.operations.reduction(send, { click, account: key });
    sendings.push({
      label: `${label} · ${quantity} ct`,
      answer: sending.then(result => withHolding(context, account, result)),
    });
    return true;
  }

  async function sort(key: AccountKey): Promise<AccountKey[]> {
    const account = context.accounts().find(account => account.key === key);
    return account && (await leave(account)) ? [] : [key];
  }
  return {
    /** The accounts on which it is no exit. By then all exits have begun. */
    others: Promise.all(group.keys.map(sort)).then(keys => keys.flat()),
    /** The exits that have begun. */
    sendings,
  };
}
