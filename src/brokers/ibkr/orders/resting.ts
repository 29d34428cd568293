import type { StorageArea } from '../../../shell/host';
import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type BegunClose, createBegunCloses } from '../../../trading/dangers/begun-closes';
import type { Dangers } from '../../../trading/dangers/dangers';
import { exitPatience } from '../../../trading/dangers/held-exits';
import { holdingIn } from '../account/holdings';
import type { IbkrAccounts } from '../accounts';
import type { RelayOrder } from '../snapshot';
import type { Instrument } from '../types';
import { printable } from './post';

function wordsOf({ id, side, remaining, quantity, type, displayPrice }: RelayOrder): string {
  const price = displayPrice ? ` à ${printable(displayPrice)}` : '';
  return `#${id} ${side === 'BUY' ? 'Achat' : 'Vente'} ${remaining ?? quantity} ${type}${price}`;
}

/** Names the orders that a closed position has left. */
export const restingText = (orders: readonly RelayOrder[]): string =>
  `Position fermée, mais des ordres du contrat sont encore ouverts : ${orders.map(wordsOf).join(', ')}. Ils peuvent ouvrir une position, aussi à la réouverture de 18:00 à New York. Annule-les.`;

/**
 * Follows the orders of positions that are closed ahead of them. What rests once the position has gone is told until a
 * read shows it gone, by all windows and the next start.
 */
export function followRestingOrders(
  accounts: Pick<IbkrAccounts, 'snapshot' | 'isReadSince'>,
  dangers: Pick<Dangers, 'watch'>,
  storage: StorageArea,
) {
  const followed = new Map<string, BegunClose>();
  const closes = createBegunCloses(storage, 'ibkrClosedFirst', close =>
    followed.set(`${close.account} ${close.contract}`, close),
  );

  function look(close: BegunClose): void {
    const { account, contract, about, at, orders: ids = [] } = close;
    const held = () => holdingIn(accounts.snapshot(), account, Number(contract));
    const working = () => held().orders.filter(({ id }) => ids.includes(id));
    const resting = () => (held().position ? [] : working());
    // A clock may have been set back since.
    const isRead =
      accounts.isReadSince(Math.min(at, steadyNow()), account) && accounts.snapshot()?.ordersReady === true;
    if (isRead && !working().length) closes.end(close);
    else if (resting().length)
      dangers.watch(
        {
          account: ibkrKey(account),
          name: `resting ${contract}`,
          text: `${about} · ${restingText(resting())}`,
          stands: () => resting().length > 0,
          keepsTime: true,
        },
        exitPatience,
      );
  }

  return {
    /** To be called before a close leaves ahead of these orders. Gives what to call if it doesn't. */
    begin(
      account: string,
      { conId, symbol }: Pick<Instrument, 'conId' | 'symbol'>,
      orders: readonly RelayOrder[],
    ): () => void {
      if (!orders.length) return () => {};
      const ids = orders.map(({ id }) => id);
      const about = `IBKR · ${account} · ${symbol}`;
      const close = closes.begin({ account, contract: conId, about, side: 0, stopped: 0, orders: ids });
      return () => closes.end(close);
    },
    /** Looks at what the last snapshot tells of them. */
    follow(): void {
      for (const [name, close] of followed)
        if (closes.stands(close)) look(close);
        else followed.delete(name);
    },
  };
}
