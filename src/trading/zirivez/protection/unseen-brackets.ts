import type { ZirivezOrder } from '../../types';
import type { Core } from '../account/state';
import { isOwnTag } from '../orders/wire';
import { guardOf } from './guard';

/** The protections of a position that was closed before a list or the hub had shown them: nobody could cancel them. */
export interface UnseenBracket {
  side: number;
  /** That of the entry, which they may have inherited. */
  tag: string;
  /** When their position was closed. */
  since: number;
}

/** An order may be one of a bracket that nobody has seen. Whatever else this extension places has a tag of its own. */
export const mayBelong = ({ side, tag }: UnseenBracket, order: ZirivezOrder): boolean =>
  order.side === side && (order.customTag === tag || !isOwnTag(order.customTag));

/** A close has left. The brackets of entries that are yet to show stay behind it, and are to be looked for. */
export function leaveUnseenBrackets(core: Core, contractId: string): void {
  const now = Date.now();
  for (const { body, label, tag, answer, listed, recent } of core.sent) {
    const isUnseen = answer !== 'refused' && !listed && now < recent.until && body.contractId === contractId;
    if (!isUnseen || !(body.takeProfitBracket || body.stopLossBracket)) continue;
    const guard = guardOf(core.guards, contractId, label);
    const side = 1 - body.side;
    // The hub has told of them: they are known by their ids.
    if ([...(guard.heardOrders?.values() ?? [])].includes(side)) continue;
    guard.left ??= { orders: new Map() };
    guard.left.unseen = [...(guard.left.unseen ?? []), { side, tag, since: now }];
  }
}
