import { number } from '../../shell/formats';
import { type AccountKey, zirivezKey } from '../accounts/account-key';
import type { ZirivezPosition } from '../types';
import { protectiveOrders, stopCoverage } from '../zirivez/protection/protection';
import type { WatchedLevel } from '../zirivez/protection/watched-levels';
import { positionOn, sameLocalPosition } from '../zirivez/records';
import { surelyListed } from '../zirivez/times';
import type { BrokerView } from '../zirivez/types';
import type { OpenPosition } from './positions';

/** Something that a window does for the trader only as long as it runs. */
export interface Watch {
  /** The same for whichever window does the same. */
  key: string;
  account?: AccountKey;
  /** What the trader reads once no window does it. */
  text: string;
  /** A level of a VevozudU position. */
  level?: Pick<WatchedLevel, 'contractId' | 'tag' | 'position'>;
  /** The account holds a position. */
  position?: OpenPosition;
  /** It is shown, but doesn't ring. */
  isQuiet?: boolean;
}

/** What is known of something that no window does any more. */
export type Verdict =
  /** The trader must know. */
  | 'stands'
  /** It protected a position that doesn't show, which VevozudU's lists may tell too late. */
  | 'unseen'
  | 'over'
  | 'unknown';

/** A level as it is kept for the next start. */
export function levelWatch(accountId: number, watched: WatchedLevel): Watch {
  const { contractId, label, tag, price, position } = watched;
  const account = zirivezKey(accountId);
  const text =
    price === undefined
      ? 'Position SANS STOP : ferme-la ou protège-la.'
      : `Le ${tag.slice(0, 2)} local à ${number(price)} ne surveille plus : replace-le.`;
  return {
    key: `${account} ${contractId} ${tag} ${position?.id ?? ''}`,
    account,
    text: `${label} · ${text}`,
    level: { contractId, tag, position },
  };
}

function isReplaced(view: BrokerView, position: ZirivezPosition, tag: string): boolean {
  const orders = view.accountOrders!.filter(order => order.contractId === position.contractId);
  return tag === 'SL1'
    ? stopCoverage(orders, position) >= position.size
    : protectiveOrders(orders, position, tag).length > 0;
}

/** Judges a level that was lost at `since` by what its account shows. */
export function judgeLevel(
  { contractId, tag, position }: NonNullable<Watch['level']>,
  view: BrokerView | undefined,
  since: number,
): Verdict {
  const { accountPositions, startedAt = 0, stale } = view ?? {};
  if (!accountPositions || stale || startedAt < since) return 'unknown';
  const held = positionOn(accountPositions, contractId);
  if (!held || (position && !sameLocalPosition(position, held)))
    return startedAt - since > surelyListed ? 'over' : 'unseen';
  return isReplaced(view!, held, tag) ? 'over' : 'stands';
}
