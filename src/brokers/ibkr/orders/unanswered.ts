import { steadyNow } from '../../../shell/steady-clock';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { exitPatience } from '../../../trading/dangers/held-exits';
import { afterEffect } from '../../../trading/dangers/unanswered';
import { type SentOrder, unansweredOrder } from '../../lane/unanswered';
import { contractSymbol } from '../snapshot';
import type { IbkrCore } from '../types';
import type { Request } from './post';

/**
 * Has a line name an order that the relay doesn't answer, until a snapshot shows what became of it. Gives what to call
 * once there is a plain answer. A close is followed by its own lines.
 */
export function tellUnanswered({ accounts, dangers }: IbkrCore, request: Request): () => void {
  const { account, conId, intent } = request;
  const { side, quantity } = request as Partial<SentOrder>;
  const begun = steadyNow();
  const rows = () =>
    accounts
      .snapshot()
      ?.orders?.filter(row => row.account === account && row.conId === conId && !row.preview) ?? [];
  const known = new Set(rows().map(({ id }) => id));
  let isOver = intent === 'close';
  const isShown = () =>
    accounts.isReadSince(begun, account) &&
    rows().some(row => !known.has(row.id) && (!side || (row.side === side && row.quantity === quantity)));
  const symbol = contractSymbol(accounts.snapshot(), Number(conId));
  dangers.watch(
    {
      account: ibkrKey(account),
      name: `unanswered ${begun}`,
      text: unansweredOrder({ about: `IBKR · ${account} · ${symbol}`, side, quantity }),
      stands() {
        isOver ||= isShown() || steadyNow() >= begun + afterEffect;
        return !isOver;
      },
    },
    exitPatience,
  );
  return () => {
    isOver = true;
  };
}
