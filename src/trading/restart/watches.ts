import { number } from '../../shell/formats';
import { type AccountKey, brokerOf, zirivezKey } from '../accounts/account-key';
import { orderWithoutLimits } from '../accounts/end-of-limits';
import type { AccountHolding, ShownPosition } from '../accounts/types';
import type { StayingWarning, Undone } from '../dangers/dangers';
import { limitPatience } from '../risk/limits/last-guarded';
import type { ZirivezPosition } from '../types';
import { protectiveOrders, stopCoverage } from '../zirivez/protection/protection';
import type { WatchedLevel } from '../zirivez/protection/watched-levels';
import { positionOn, sameLocalPosition } from '../zirivez/records';
import { surelyListed } from '../zirivez/times';
import type { BrokerView } from '../zirivez/types';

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
      : `Le ${tag.slice(0, 2)} local à ${number(price)} n’est plus surveillé : replace-le.`;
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

/** Judges a level that was lost at `since` of the steady clock by what its account shows. */
export function judgeLevel(
  { contractId, tag, position }: NonNullable<Watch['level']>,
  view: BrokerView | undefined,
  since: number,
): Verdict {
  const { accountPositions, begun = 0, stale } = view ?? {};
  if (!accountPositions || stale || begun < since) return 'unknown';
  const held = positionOn(accountPositions, contractId);
  if (!held || (position && !sameLocalPosition(position, held)))
    return begun - since > surelyListed ? 'over' : 'unseen';
  return isReplaced(view!, held, tag) ? 'over' : 'stands';
}

/** How an account that held a position, or may have opened one since, went out of sight. */
interface OpenPosition {
  /** It lacks what the trader has asked for. */
  undone?: Undone & { trade: string };
  /** It was flat when it was last read. */
  wasFlat?: boolean;
  /** An order that may open one is under limits: what the trader must know before their watch ends. */
  order?: string;
  /** The trader left it without a stop; with one, there is nothing to tell. */
  isBare?: boolean;
  /** He has signed out: it counts again once the account can be read. */
  isSignedOut?: boolean;
}

const keyOf = (account: AccountKey) => `position ${account}`;
const namesOf = (positions: AccountHolding['positions']) => positions.map(({ text }) => text).join(', ');

/** What ends with the window: the watch over an account. It rings if a stop or limits are missed. */
function watched(account: AccountKey, { name, positions, isLimited, hasOrders }: AccountHolding): Watch {
  const text = isLimited
    ? 'Limites de risque NON surveillées : plus aucune fenêtre ne fermera la position ouverte. Affiche ce compte ou ferme-la.'
    : 'Position ouverte, et plus aucune fenêtre ne la surveille. Affiche ce compte ou ferme-la.';
  const isQuiet = !isLimited && !positions.some(({ isBare }) => isBare);
  const wasFlat = !positions.length;
  const order = wasFlat && isLimited && hasOrders ? orderWithoutLimits(name) : undefined;
  const position = { wasFlat, order };
  return { key: keyOf(account), account, text: `${name} · ${text}`, isQuiet, position };
}

function leftBare(
  account: AccountKey,
  { name, positions }: AccountHolding,
  where = ', sur un compte qui n’est plus affiché. Affiche ce compte pour placer un stop ou fermer.',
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

/** What is known of a position that was to be closed, or to get a stop, when its window ended. */
function judgeUndone(
  { contract, trade, what }: NonNullable<OpenPosition['undone']>,
  holding: AccountHolding | undefined,
  since: number,
): Verdict {
  if (!holding || holding.readAt < since) return 'unknown';
  const held = holding.positions.find(one => one.contract === contract && one.trade === trade);
  if (held && (what === 'close' || held.isBare)) return 'stands';
  return holding.readAt - since > surelyListed ? 'over' : 'unseen';
}

/** What is known of an open position that no window looks after since `since`: a reload takes its account up again. */
export function judgePosition(
  { undone, wasFlat, isBare, isSignedOut }: OpenPosition,
  holding: AccountHolding | undefined,
  since: number,
  now: number,
): Verdict {
  if (undone) return judgeUndone(undone, holding, since);
  const isDue = isBare || isSignedOut || now - since >= limitPatience;
  if (!holding || holding.readAt < since) return isDue && !isSignedOut && !wasFlat ? 'stands' : 'unseen';
  const isOpen = holding.positions.some(position => !isBare || position.isBare);
  if (isOpen) return isDue ? 'stands' : 'unseen';
  return holding.readAt - since > surelyListed && !holding.hasOrders ? 'over' : 'unseen';
}

/** What this window must know of the accounts that it looks after. */
export interface PositionNeeds {
  /** The chart's account and the linked ones: their limits act, and the trader sees them. */
  watched(): readonly AccountKey[];
  holding(account: AccountKey): AccountHolding | undefined;
  /** The lines that stay on the screen. */
  told(): readonly StayingWarning[];
  /** Takes what this window no longer does, though it goes on. */
  leave(watches: readonly Watch[]): void;
}

const openElsewhere =
  'sa position, suivie dans une autre fenêtre, reste ouverte chez VevozudU. Ni les TP/SL locaux ni les limites de risque ne la fermeront.';

/** What the trader must know of orders under limits that other windows watch, before these lose their accounts, too. */
export const ordersElsewhere = (
  elsewhere: readonly Watch[],
  isLeft: (account: AccountKey) => boolean,
): string[] =>
  elsewhere.flatMap(({ account, position }) => (account && isLeft(account) && position?.order) || []);

/** A line on a position that isn't as the trader believes it to be, also after a start. */
function undoneWatch(
  { accountId, text }: StayingWarning,
  { contract, what }: Undone,
  { trade }: ShownPosition,
): Watch {
  const account = String(accountId);
  return {
    key: `${what} ${account} ${contract}`,
    account,
    text,
    position: { undone: { contract, trade, what } },
  };
}

/** Follows the open positions of the accounts that this window looks after, and names those that it leaves. */
export function followPositions({ watched: accounts, holding, told, leave }: PositionNeeds) {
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
      const undone = told().flatMap(line => {
        const { positions = [] } = held.get(String(line.accountId)) ?? {};
        const position = positions.find(({ contract }) => contract === line.undone?.contract);
        return line.undone && position ? undoneWatch(line, line.undone, position) : [];
      });
      const open = current.flatMap(account =>
        held.has(account) ? watched(account, held.get(account)!) : [],
      );
      return [...open, ...undone];
    },
    /**
     * What stays open when the trader signs out of VevozudU, a sentence for each account. `elsewhere` is what the other
     * windows do: they are signed out, too.
     */
    atVevozudU(elsewhere: readonly Watch[], nameOf: (account: AccountKey) => string): string[] {
      const lines = new Map<AccountKey, string>();
      for (const [account, seen] of held) {
        // What he has left may be closed since.
        const { name, positions = [] } = (left.has(account) ? holding(account) : seen) ?? {};
        if (positions.length)
          lines.set(account, `${name} : ta position reste ouverte chez VevozudU (${namesOf(positions)}).`);
      }
      for (const { account, level, position } of elsewhere) {
        if (!account || lines.has(account)) continue;
        const isOpen = level?.position || (position && !position.wasFlat);
        const line = isOpen ? `${nameOf(account)} : ${openElsewhere}` : position?.order;
        if (line) lines.set(account, line);
      }
      return [...lines].flatMap(([account, line]) => (brokerOf(account) === 'zirivez' ? line : []));
    },
    /** The trader has ended the session or left the relay of some accounts. Gives those that hold a position. */
    signOut(isLeft: (account: AccountKey) => boolean): AccountKey[] {
      const open = [...held].filter(([account, { positions }]) => positions.length > 0 && isLeft(account));
      if (open.length) leave(open.map(([account, seen]) => signedOut(account, seen)));
      for (const [account] of open) held.delete(account);
      return open.map(([account]) => account);
    },
  };
}
