import { steadyNow } from '../../shell/steady-clock';
import type { AccountKey } from '../../trading/accounts/account-key';
import type { Dangers } from '../../trading/dangers/dangers';
import type { WantedExit } from '../../trading/dangers/held-exits';
import type { SentOrders } from '../../trading/sent-orders';

/** What tells whether an exit from a position of `quantity` is still to come: what he has entered since is another one. */
export function followExit(
  { dangers, sentOrders }: { dangers: Pick<Dangers, 'tells'>; sentOrders: Pick<SentOrders, 'entered'> },
  account: AccountKey,
  contract: string,
  quantity: () => number,
): Pick<WantedExit, 'isOpen' | 'leaves'> {
  let leftAt = Number.POSITIVE_INFINITY;
  return {
    isOpen() {
      const entered = sentOrders.entered(account, contract, Math.sign(quantity()), leftAt);
      return Math.abs(quantity()) > entered && !dangers.tells(account, `bare ${contract}`);
    },
    leaves() {
      leftAt = steadyNow();
    },
  };
}
