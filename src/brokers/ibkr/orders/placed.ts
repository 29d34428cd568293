/*
 * Remembers the orders that the relay has accepted and reports the ones that TWS refuses
 * afterwards. `add` puts the ids of each reply in a shared set, and `follow` compares them with
 * the last snapshot. An entry leaves the set once a refusal is found or nothing about it can
 * change any more. Nothing here runs on a timer, so `follow` has to be called again as snapshots
 * come in.
 */
import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import type { Dangers } from '../../../trading/dangers/dangers';
import { tellLateRefusal } from '../../lane/refused-later';
import { holdingIn } from '../account/holdings';
import type { IbkrAccounts } from '../accounts';
import { isEndedOrder, type RelayOrder } from '../snapshot';
import { ibkrLate } from '../times';
import type { IbkrServices } from '../types';
import type { OrderReply, Request } from './post';

/** Whether TWS has refused an order that its relay had accepted. */
export const isRefused = ({ status }: RelayOrder) =>
  status === 'Inactive' || status.startsWith('Erreur IBKR');

const reasonOf = ({ orderError, status }: RelayOrder): string =>
  orderError || (status === 'Inactive' ? 'refusé par TWS.' : status);

/** Follows the orders that this window has placed: TWS may refuse what its relay has accepted. */
export function createPlacedOrders(
  accounts: Pick<IbkrAccounts, 'snapshot' | 'isReadSince'>,
  dangers: Pick<Dangers, 'watch' | 'tells'>,
  report: IbkrServices['report'],
) {
  const placed = new Set<{ account: string; ids: readonly number[]; answeredAt: number; exits: boolean }>();
  return {
    /** Takes the relay's answer to a request that has placed orders. */
    add({ account, intent }: Request, { id, ids = [], brackets = [] }: Partial<OrderReply>): void {
      // The same id may come in several fields: id 7, ids [7, 8] and brackets [[7, 8]] flatten to
      // 7, 7, 8, 7, 8, and the set below leaves 7 and 8.
      const all = [id ?? [], ids, brackets.flat()].flat();
      placed.add({ account, ids: [...new Set(all)], answeredAt: steadyNow(), exits: intent === 'close' });
    },
    /** Looks at what the last snapshot tells of them. */
    follow(): void {
      // Deleting the current entry of a Set doesn't disturb this loop.
      for (const sent of placed) {
        const { account, ids, answeredAt, exits } = sent;
        // A snapshot read before the answer can't speak for these orders, so the entry waits.
        if (!accounts.isReadSince(answeredAt, account)) continue;
        const listed = accounts.snapshot()?.orders?.filter(row => row.account === account) ?? [];
        const rows = ids.flatMap(id => listed.find(row => row.id === id) ?? []);
        const lost = rows.find(isRefused);
        const mayChange = rows.some(({ status }) => !isEndedOrder(status));
        // Orders may take a while to be listed: with three ids and two rows, the entry is kept
        // until `ibkrLate.listing` has passed since the answer.
        const mayCome = rows.length < ids.length && steadyNow() < answeredAt + ibkrLate.listing;
        if (lost || !(mayChange || mayCome)) placed.delete(sent);
        if (!lost) continue;
        const about = `IBKR · ${account} · ${lost.symbol}`;
        const { conId, side } = lost;
        const held = () => holdingIn(accounts.snapshot(), account, conId).position?.quantity ?? 0;
        // True while there is still something for the order to close: a SELL needs a long
        // position, a BUY a short one.
        const isOpen = () => held() * (side === 'SELL' ? 1 : -1) > 0;
        const protects = lost.protection ? (lost.type === 'LMT' ? 'TP' : 'SL') : undefined;
        tellLateRefusal(dangers, result => report(account, result), {
          account: ibkrKey(account),
          id: lost.id,
          about,
          reason: reasonOf(lost),
          protects,
          exit: exits ? { contract: String(conId), answeredAt, isOpen } : undefined,
        });
      }
    },
  };
}
