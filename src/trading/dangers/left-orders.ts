import type { StorageArea } from '../../shell/host';
import { steadyNow } from '../../shell/steady-clock';
import type { AccountKey } from '../accounts/account-key';
import { type BegunClose, createBegunCloses } from './begun-closes';
import { type ContractHolding, exitSideOf, type HeldOrder, restingExits } from './contract-holding';
import type { Dangers } from './dangers';
import type { WantedExit } from './held-exits';

/** What a window knows of the accounts by now. */
export interface AccountReads {
  held(account: AccountKey, contract: string): ContractHolding;
  /** The broker has a line of its own for a position that an exit has turned: it hears of one. */
  opened?(account: AccountKey, contract: string): void;
  /** A read that began after this moment of the steady clock has shown the account. */
  isReadSince(account: AccountKey, moment: number): boolean;
}

/** For how many ms the orders may be yet to follow the position. */
const adjustTime = 2500;

/**
 * Follows the orders of positions of which a part has left: a stop for more contracts than remain would open the other
 * side. No order is cancelled by itself, so a line stays until they fit. All windows follow them, and the next start:
 * the window that sent the exit may end before it sees what its orders do. Gives what to call with the contract as a read
 * has shown it, once that has become smaller.
 */
export function followReducedPositions(
  area: StorageArea,
  key: string,
  { watch }: Pick<Dangers, 'watch'>,
  { held, isReadSince, opened }: AccountReads,
): (exit: Pick<WantedExit, 'account' | 'contract' | 'about'>, seen: ContractHolding) => void {
  const reduced = createBegunCloses(area, key, follow);
  /** The last position of each contract that is followed, with the orders that count for it. */
  const followed = new Map<string, { side: number; older?: Set<HeldOrder['id']> }>();

  function follow(position: BegunClose): void {
    const { account, about, side } = position;
    const contract = String(position.contract);
    const begun = steadyNow();
    const name = `${account} ${contract}`;
    const older = position.orders && new Set(position.orders);
    const own = { side, older };
    followed.set(name, own);
    const holding = () => held(account, contract);
    const isRead = () => isReadSince(account, begun);
    const left = () => (holding().position?.quantity ?? 0) * side;
    const exits = (isOlder: boolean) =>
      restingExits(
        // A Market order doesn't rest.
        holding().orders.filter(({ id, type }) => type !== 'MKT' && (older?.has(id) ?? true) === isOlder),
        exitSideOf(side),
      );
    let fewest = Number.POSITIVE_INFINITY;
    /** What comes later is meant for the position as it is, or for contracts that came with it. */
    function isExceeded(): boolean {
      fewest = Math.min(fewest, left());
      const added = Math.min(left() - fewest, exits(false));
      return exits(true) > left() - added;
    }
    // Whoever sees the orders beside what is left also sees what they open.
    let isSeen = false;
    const tellTurned = () =>
      watch(
        {
          account,
          name: `reopened ${contract}`,
          text: `${about} · Position ouverte dans l’autre sens après une sortie partielle. Vérifie-la.`,
          stands: () => left() < 0,
          isNews: true,
        },
        0,
      );
    watch(
      {
        account,
        name: `excess ${contract} ${side}`,
        isNews: true,
        text: `${about} · Les ordres de sortie ouverts dépassent la position : ils peuvent en ouvrir une dans l’autre sens. Ajuste-les.`,
        stands() {
          isSeen ||= isRead() && left() >= 0;
          // Once he has taken note of it in one window, the others are quiet, too.
          return reduced.stands(position) && left() >= 0 && isExceeded();
        },
        looms: () => true,
        isComing: () => !isRead(),
        ended() {
          // A read has shown the next position beside its orders: what opened it is known.
          const hasNext = followed.get(name) !== own;
          if (!hasNext) followed.delete(name);
          reduced.end(position);
          if (hasNext || isSeen || left() >= 0) return;
          if (opened) opened(account, contract);
          else tellTurned();
        },
      },
      adjustTime,
    );
  }

  return ({ account, contract, about }, { position, orders }) => {
    const ids = orders.map(({ id }) => id);
    const known = followed.get(`${account} ${contract}`);
    const side = Math.sign(position?.quantity ?? 0);
    // To follow it anew would put off the word.
    if (known && (!side || side === known.side)) for (const id of ids) known.older?.add(id);
    else if (side) reduced.begin({ account, contract, about, side, stopped: 0, orders: ids });
  };
}

/** What has all windows follow the orders of a position of which a part leaves. */
export type FollowReduced = ReturnType<typeof followReducedPositions>;
