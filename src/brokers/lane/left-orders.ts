import type { StorageArea } from '../../shell/host';
import { steadyNow } from '../../shell/steady-clock';
import type { AccountKey } from '../../trading/accounts/account-key';
import { exitSideOf, restingExits } from '../venue/order-rules';
import { type BegunClose, createBegunCloses } from './begun-closes';
import type { ContractHolding } from './contract-holding';
import type { Dangers } from './dangers';
import type { WantedExit } from './held-exits';

/** What a window knows of the accounts by now. */
export interface AccountReads {
  held(account: AccountKey, contract: string): ContractHolding;
  /** A read that began after this moment of the steady clock has shown the account. */
  isReadSince(account: AccountKey, moment: number): boolean;
}

/** For how many ms the orders may be yet to follow the position. */
const adjustTime = 2500;

/**
 * Follows the orders of positions of which a part has left: a stop for more contracts than remain would open the other
 * side. No order is cancelled by itself, so a line stays until they fit. All windows follow them, and the next start:
 * the window that sent the exit may end before it sees what its orders do. Gives what to call before a part leaves, and
 * with `isSeen` when a read shows that one has left.
 */
export function followReducedPositions(
  area: StorageArea,
  key: string,
  { watch }: Pick<Dangers, 'watch'>,
  { held, isReadSince }: AccountReads,
): (exit: Pick<WantedExit, 'account' | 'contract' | 'about'>, isSeen?: boolean) => void {
  const reduced = createBegunCloses(area, key, follow);
  /** The contracts that are followed already: doing so anew would put off the word. */
  const followed = new Set<string>();

  function follow(position: BegunClose): void {
    const { account, about, side } = position;
    const contract = String(position.contract);
    const begun = steadyNow();
    followed.add(`${account} ${contract}`);
    const holding = () => held(account, contract);
    const isRead = () => isReadSince(account, begun);
    const left = () => (holding().position?.quantity ?? 0) * side;
    // Whoever sees the orders beside what is left also sees what they open.
    let isSeen = false;
    const tellTurned = () =>
      watch(
        {
          account,
          name: `reopened ${contract}`,
          text: `${about} · Position ouverte dans l’autre sens après une sortie partielle. Vérifie-la.`,
          stands: () => left() < 0,
          whileBusy: true,
          isNews: true,
        },
        0,
      );
    watch(
      {
        account,
        name: `excess ${contract}`,
        whileBusy: true,
        text: `${about} · Les ordres de sortie ouverts dépassent la position : ils peuvent en ouvrir une dans l’autre sens. Ajuste-les.`,
        stands() {
          isSeen ||= isRead() && left() >= 0;
          return left() >= 0 && restingExits(holding().orders, exitSideOf(side)) > left();
        },
        looms: () => true,
        isComing: () => !isRead(),
        ended() {
          followed.delete(`${account} ${contract}`);
          reduced.end(position);
          if (!isSeen && left() < 0) tellTurned();
        },
      },
      adjustTime,
    );
  }

  return ({ account, contract, about }, isSeen = false) => {
    if (isSeen && followed.has(`${account} ${contract}`)) return;
    const side = Math.sign(held(account, contract).position?.quantity ?? 0);
    if (side) reduced.begin({ account, contract, about, side, stopped: 0 });
  };
}

/** What has all windows follow the orders of a position of which a part leaves. */
export type FollowReduced = ReturnType<typeof followReducedPositions>;
