import type { Contract } from '../../../feeds/types';
import { fromZirivezSide } from '../../sides';
import type { TargetTag } from '../../targets/types';
import type { ZirivezOrder, ZirivezPosition } from '../../types';
import { zirivezOrderLabel, zirivezOrderPrice } from '../../zirivez/orders/wire';
import { remainingSize, signedSize } from '../../zirivez/records';
import { sideColor, tagColor } from '../colors';
import { exitOf } from '../rows/exit-estimate';
import { shortTag } from '../target-buttons';
import type { OrderLevel } from '../types';

/** What the line of an order is known by. */
export const orderLineId = ({ accountId, id }: ZirivezOrder): string => `zirivez:${accountId}:${id}`;

/** The line of a working order, without what can be done to it; nothing for an order without a price. */
export function zirivezOrderLine(order: ZirivezOrder): OrderLevel | undefined {
  const price = zirivezOrderPrice(order);
  if (price === undefined || !Number.isFinite(price)) return undefined;
  return {
    id: orderLineId(order),
    role: 'order',
    kind: 'replay-order',
    label: zirivezOrderLabel(order),
    tag: `#${order.id}`,
    price,
    color: sideColor(fromZirivezSide(order.side)),
    contracts: { count: Math.max(0, remainingSize(order)), remaining: true },
  };
}

/** An order's line as it stands among those of several accounts. */
export function groupLine(level: OrderLevel, account: string): OrderLevel {
  const tag = `${account} · ${level.tag}`;
  return { ...level, tag, cancel: level.cancel && { ...level.cancel, text: tag } };
}

/** A position as the chart's lines count with it. */
export const heldOf = (position: ZirivezPosition) => ({
  quantity: signedSize(position),
  average: position.averagePrice,
});

/** The line of a level that this page watches. Either kind closes at the market. */
export function localTargetLine(
  tag: TargetTag,
  price: number,
  position: ZirivezPosition,
  contract: Contract,
): OrderLevel {
  const name = `${shortTag(tag)} local`;
  return {
    id: `local:${tag}`,
    role: 'local',
    kind: 'target-stop',
    label: name,
    tag: name,
    price,
    color: tagColor(tag),
    contracts: { count: position.size, prefix: name },
    exit: exitOf(heldOf(position), position.size, contract, true),
  };
}
