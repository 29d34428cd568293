import { type AccountKey, brokerOf } from '../accounts/account-key';
import type { AccountHolding } from '../accounts/types';
import { limitPatience } from '../risk/limits/last-guarded';
import { surelyListed } from '../zirivez/times';
import type { Verdict, Watch } from './watches';

/** How an account that held a position, or may have opened one since, went out of sight. */
export interface OpenPosition {
  /** It was flat when it was last read. */
  wasFlat?: boolean;
  /** The trader left it without a stop; with one, there is nothing to tell. */
  isBare?: boolean;
  /** He has signed out: it counts again once the account can be read. */
  isSignedOut?: boolean;
}

const keyOf = (account: AccountKey) => `position ${account}`;
const namesOf = (positions: AccountHolding['positions']) => positions.map(({ text }) => text).join(', ');

/** What ends with the window: the watch over an account. It rings if a stop or limits are missed. */
function watched(account: AccountKey, { name, positions, isLimited }: AccountHolding): Watch {
  const text = isLimited
    ? 'Limites de risque NON surveillées : plus aucune fenêtre ne fermera la position ouverte. Affiche ce compte ou ferme-la.'
    : 'Position ouverte, et plus aucune fenêtre ne la surveille. Affiche ce compte ou ferme-la.';
  const isQuiet = !isLimited && !positions.some(({ isBare }) => isBare);
  const position = { wasFlat: !positions.length };
  return { key: keyOf(account), account, text: `${name} · ${text}`, isQuiet, position };
}

function leftBare(
  account: AccountKey,
  { name, positions }: AccountHolding,
  where = ', sur un compte qui n’est plus affiché.',
): Watch {
  const bare = namesOf(positions.filter(({ isBare }) => isBare));
  const text = `${name} · ${bare} SANS STOP${where}`;
  return { key: keyOf(account), account, text, isQuiet: true, position: { isBare: true } };
}

function signedOut(account: AccountKey, holding: AccountHolding): Watch {
  // Whatever becomes of it from now on can't be seen here.
  const where = ' à la dernière lecture, sur un compte déconnecté.';
  if (holding.positions.some(({ isBare }) => isBare)) return leftBare(account, holding, where);
  return { ...watched(account, holding), isQuiet: true, position: { isSignedOut: true } };
}

/** What is known of an open position that no window looks after since `since`: a reload takes its account up again. */
export function judgePosition(
  { wasFlat, isBare, isSignedOut }: OpenPosition,
  holding: AccountHolding | undefined,
  since: number,
  now: number,
): Verdict {
  const isDue = isBare || isSignedOut || now - since >= limitPatience;
  if (!holding || holding.readAt < since) return isDue && !isSignedOut && !wasFlat ? 'stands' : 'unseen';
  const isOpen = holding.positions.some(position => !isBare || position.isBare);
  if (isOpen) return isDue ? 'stands' : 'unseen';
  return holding.readAt - since > surelyListed && !holding.hasOrders ? 'over' : 'unseen';
}

/** What following the positions needs of the panel. */
export interface PositionNeeds {
  /** The chart's account and the linked ones: their limits act, and the trader sees them. */
  watched(): readonly AccountKey[];
  holding(account: AccountKey): AccountHolding | undefined;
  /** Takes what this window no longer does, though it goes on. */
  leave(watches: readonly Watch[]): void;
}

/** Follows the open positions of the accounts that this window looks after, and names those that it leaves. */
export function followPositions({ watched: accounts, holding, leave }: PositionNeeds) {
  /** As last read: an account that can't be read is as it was. */
  const held = new Map<AccountKey, AccountHolding>();
  /** The accounts that this window has stopped to look after. */
  const left = new Set<AccountKey>();

  return {
    /** To be called whenever an account may have changed. */
    watches(): Watch[] {
      const current = accounts();
      for (const account of current) {
        left.delete(account);
        const now = holding(account);
        if (now) held.set(account, now);
      }
      const gone = [...held].filter(([account]) => !current.includes(account) && !left.has(account));
      for (const [account] of gone) left.add(account);
      const bare = gone.filter(([, { positions }]) => positions.some(({ isBare }) => isBare));
      if (bare.length) leave(bare.map(([account, seen]) => leftBare(account, seen)));
      return current.flatMap(account => (held.has(account) ? watched(account, held.get(account)!) : []));
    },
    /** What stays open when the trader signs out of VevozudU, a sentence for each account. */
    atVevozudU: (): string[] =>
      [...held].flatMap(([account, seen]) => {
        // What he has left may be closed since.
        const { name, positions = [] } = (left.has(account) ? holding(account) : seen) ?? {};
        return brokerOf(account) === 'zirivez' && positions.length
          ? `${name} : ta position reste ouverte chez VevozudU (${namesOf(positions)}).`
          : [];
      }),
    /** The trader has ended the session or left the relay of some accounts. Gives those that hold a position. */
    signOut(isLeft: (account: AccountKey) => boolean): AccountKey[] {
      const open = [...held].filter(([account, { positions }]) => positions.length > 0 && isLeft(account));
      if (open.length) leave(open.map(([account, seen]) => signedOut(account, seen)));
      for (const [account] of open) held.delete(account);
      return open.map(([account]) => account);
    },
  };
}
