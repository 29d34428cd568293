import type { LiveMarketState } from '../../feeds/types';
import type { StorageArea } from '../../shell/host';
import type { AccountKey } from '../../trading/accounts/account-key';
import { createDangers } from '../../trading/dangers/dangers';
import { type AccountReads, followReducedPositions } from '../../trading/dangers/left-orders';
import { type AccountRead, createReopenings, type FollowedAccount } from '../../trading/dangers/reopened';
import { createSentOrders, type PricedOrder } from '../../trading/sent-orders';
import { createMarketHours, type MovingFigures } from './market-hours';

/** A new read of an account, whose old orders are followed. */
export type FollowedRead = readonly [Omit<FollowedAccount, 'entered'>, AccountRead];

/** What a relay's broker tells of its accounts. */
export interface RelayReads extends AccountReads {
  /** The lists are missing: the account holds nothing as far as they show. */
  isUnread(account: AccountKey): boolean;
  /** The reads that have come since this was last asked. */
  news(): readonly FollowedRead[];
  figures(): MovingFigures;
}

/** What all windows share of a broker's accounts, and what a window needs to ring. */
export interface FollowServices {
  storage: StorageArea;
  alarm(text: string): void;
  /** The live market; none during a replay. */
  market(): LiveMarketState | undefined;
}

/** Follows the accounts of a relay's broker: their dangers, the orders that have left, and the hours of the market. */
export function followAccounts(
  broker: 'ibkr' | 'rithmic',
  { storage, alarm, market }: FollowServices,
  reads: RelayReads,
) {
  const { follow, ...dangers } = createDangers(reads.isUnread, alarm);
  const followReduced = followReducedPositions(storage, `${broker}ReducedPositions`, dangers, reads);
  const { take } = createReopenings(dangers, followReduced, storage, `${broker}LastSeen`);
  const sentOrders = createSentOrders(storage, `${broker}SentOrders`);
  const hours = createMarketHours(market, reads.figures);
  return {
    dangers,
    sentOrders,
    hours,
    /** Takes the news, also those that `others` look for. True when the lines of the dangers have changed. */
    follow(...others: (() => void)[]): boolean {
      hours.look();
      for (const [followed, read] of reads.news()) {
        const { account } = followed;
        const entered: FollowedAccount['entered'] = (contract, side, moment, isOld) => {
          const rests = ({ id }: PricedOrder) =>
            reads.held(account, contract).orders.some(row => row.id === id);
          const hasFilled = async (order: PricedOrder) =>
            !isOld(order) && !rests(order) && followed.mayHaveFilled(order);
          return sentOrders.filled(hasFilled, account, contract, side, moment);
        };
        take({ ...followed, entered }, read);
      }
      for (const look of others) look();
      return follow();
    },
  };
}
