import type { StorageArea } from '../../shell/host';
import type { AccountKey } from '../accounts/account-key';
import type { PricedOrder } from '../sent-orders';
import { type HeldOrder, type HeldPosition, priceOf, remainingOf } from './contract-holding';
import type { Dangers } from './dangers';
import { createLastSeen, type ParseAccount, type SeenContract } from './last-seen';
import type { FollowReduced } from './left-orders';

/** A read of an account, and when it began by the steady clock. */
export interface AccountRead {
  begun: number;
  positions: readonly HeldPosition[];
  orders: readonly HeldOrder[];
}

/** An account whose orders are followed. */
export interface FollowedAccount {
  account: AccountKey;
  /** The account in words. */
  about: string;
  /** Its last read. */
  read(): Pick<AccountRead, 'positions'> | undefined;
  /** The broker may still tell of this order, open or ended. */
  knows(order: HeldOrder): boolean;
  /** The contracts that the trader's own entries, but for the old orders, may have put on a side (1 or -1) since a moment. */
  entered(
    contract: string,
    side: number,
    moment: number,
    isOld: (order: PricedOrder) => boolean,
  ): number | Promise<number>;
  /** The broker has a line of its own for a position that an old order has opened: it hears of one. */
  opened?(contract: string): void;
  /**
   * The contracts that exits have taken from the open position, once that is known. Its entry may fill meanwhile, so that
   * no read shows it.
   */
  exited?(contract: string): number | undefined;
  /** The broker can't tell that this order, which is no longer listed as it was, ended without a fill. */
  mayHaveFilled(order: PricedOrder): Promise<boolean>;
}

/** For how many ms an order that is gone from the list may be yet to show in the position, at whichever broker. */
const fillShows = 15_000;

interface LeftOrder {
  order: HeldOrder;
  /** When a read last listed it as it was. */
  seenAt: number;
  /** That was an earlier page. */
  isEarlier?: boolean;
  isAsked?: boolean;
  /** The broker has yet to answer. */
  isAwaited?: boolean;
  /** It still rested beside a position that an entry had turned, of which so many contracts only closed the one before. */
  closed?: number;
}

interface Contract extends SeenContract {
  /** What was open when its last positions ended. */
  left: Map<HeldOrder['id'], LeftOrder>;
  /** What exits had taken from the position at the last read. */
  exited?: number;
  /** As it was at the last read that showed no Market order filled in part: one that turns a position may pass by 0. */
  settled?: Pick<SeenContract, 'quantity' | 'orders'>;
}

const positionOn = (positions: readonly HeldPosition[], contract: HeldOrder['conId']) =>
  positions.find(({ conId }) => conId === contract);

/** An entry may have left so many ms before the last read that doesn't show its fill. */
const fillLag = 2000;

/** What an ended position leaves behind: not what has ended it or came later, nor a Market order that was to turn it. */
function leftBy(
  { quantity, orders }: Contract,
  now: number,
  open: readonly HeldOrder[],
): readonly HeldOrder[] {
  const isOlder = ({ id, protection }: HeldOrder) => protection || orders.some(order => order.id === id);
  if (!now) return open.filter(order => order.type !== 'MKT' && isOlder(order));
  return orders.filter(order => order.type !== 'MKT' || remainingOf(order) <= Math.abs(quantity));
}

/** A part of the position has left, by whatever order. */
const isReduced = (before: number, now: number) => before * now > 0 && Math.abs(now) < Math.abs(before);

/** Takes a read of a contract. Gives the orders of ended positions that may have opened the one it shows. */
function follow(contract: Contract, { begun, positions, orders: listed }: AccountRead): LeftOrder[] {
  const { conId, left, quantity: before } = contract;
  const position = positionOn(positions, conId);
  const quantity = position?.quantity ?? 0;
  const orders = listed.filter(order => order.conId === conId);
  const side = Math.sign(quantity);
  const settled = contract.settled?.quantity ?? before;
  if (side !== Math.sign(before)) contract.turned = settled * side < 0 ? Math.abs(settled) : 0;
  if (before && side !== Math.sign(before))
    for (const order of leftBy(contract, quantity, orders))
      if (!left.has(order.id)) left.set(order.id, { order, seenAt: begun });
  Object.assign(contract, { quantity, price: priceOf(position), orders });
  const suspects: LeftOrder[] = [];
  for (const [id, row] of left) {
    const now = orders.find(order => order.id === id);
    if (now && remainingOf(now) === remainingOf(row.order))
      Object.assign(row, { seenAt: begun, isEarlier: false, closed: contract.turned });
    else if (begun - row.seenAt > fillShows) left.delete(id);
    else if (!row.isAsked && side === (row.order.side === 'BUY' ? 1 : -1)) suspects.push(row);
  }
  return suspects;
}

/** The position that an earlier page told of is still there. What has grown may have done so by the same order. */
const isSamePosition = ({ quantity, price }: SeenContract, now: HeldPosition): boolean =>
  now.quantity * quantity > 0 && (priceOf(now) === price || Math.abs(now.quantity) > Math.abs(quantity));

/**
 * Follows the orders that positions leave behind, whatever has ended them. No order is cancelled by itself, so a line
 * and the alarm tell of a position that one of them has opened: nobody has asked for it.
 */
export function createReopenings(
  { watch }: Pick<Dangers, 'watch'>,
  followReduced: FollowReduced,
  area: StorageArea,
  key: string,
  upgrade?: ParseAccount,
) {
  const lastSeen = createLastSeen(area, key, upgrade);
  const accounts = new Map<AccountKey, Map<HeldOrder['conId'], Contract>>();
  /** The accounts of which it is known what the windows had seen before. */
  const resumed = new Set<AccountKey>();

  function keep(account: AccountKey): void {
    if (!resumed.has(account)) return;
    // Should this page end before the broker has answered, the next is to ask again.
    const isAwaited = ({ left }: Contract) => [...left.values()].some(row => row.isAwaited);
    const contracts = [...accounts.get(account)!.values()].filter(contract => !isAwaited(contract));
    lastSeen.keep(account, contracts);
    for (const contract of contracts) contract.isNews = undefined;
  }

  /** The trader may have traded elsewhere while no page ran: then nobody knows what has opened the position. */
  function tell(
    { account, about, read }: FollowedAccount,
    { conId, symbol }: Pick<HeldOrder, 'conId' | 'symbol'>,
    side: number,
    isEarlier = false,
  ): void {
    function note(isNews: boolean): void {
      accounts.get(account)!.get(conId)!.isNews = isNews;
      keep(account);
    }
    const opened = isEarlier ? 'peut-être ouverte' : 'ouverte';
    watch(
      {
        account,
        name: `reopened ${conId}`,
        text: `${about} · ${symbol} · Position ${opened} par un ordre resté après une fermeture. Vérifie-la.`,
        stands: () => (positionOn(read()?.positions ?? [], conId)?.quantity ?? 0) * side > 0,
        isNews: true,
        ended: () => note(false),
      },
      0,
    );
    note(true);
  }

  async function judge(followed: FollowedAccount, row: LeftOrder): Promise<void> {
    row.isAsked = row.isAwaited = true;
    const { conId } = row.order;
    const side = row.order.side === 'BUY' ? 1 : -1;
    const hasFilled = await followed.mayHaveFilled(row.order);
    const left = accounts.get(followed.account)?.get(conId)?.left;
    const isOld = ({ id }: PricedOrder) => id === row.order.id || left?.has(id) === true;
    const since = row.seenAt - fillLag;
    const entered = hasFilled ? await followed.entered(String(conId), side, since, isOld) : 0;
    row.isAwaited = false;
    if (!hasFilled) return;
    const held = Math.abs(positionOn(followed.read()?.positions ?? [], conId)?.quantity ?? 0);
    // It has only ended the position before, and he has entered anew.
    if (held && held <= entered - (row.closed ?? 0)) return;
    if (followed.opened) followed.opened(String(conId));
    else tell(followed, row.order, side, row.isEarlier);
  }

  function take(followed: FollowedAccount, contract: Contract, read: AccountRead): LeftOrder[] {
    const { conId, quantity: before } = contract;
    const { quantity: settled, orders: earlier } = contract.settled ?? contract;
    const suspects = follow(contract, read);
    const { account, about } = followed;
    const symbol = positionOn(read.positions, conId)?.symbol;
    const exited = followed.exited?.(String(conId));
    const hasExited = exited !== undefined && exited > (contract.exited ?? exited);
    contract.exited = exited;
    const isFilling = contract.orders.some(
      order => order.type === 'MKT' && remainingOf(order) < order.quantity,
    );
    if (!isFilling) contract.settled = { quantity: contract.quantity, orders: contract.orders };
    const hasTurned = !isFilling && settled * contract.quantity < 0;
    // What rested before a turn is the trader's own; what came with it may have its whole size.
    const orders = hasTurned
      ? contract.orders.filter(({ id }) => !earlier.some(order => order.id === id))
      : contract.orders;
    if (isReduced(before, contract.quantity) || hasExited || hasTurned)
      followReduced(
        { account, contract: String(conId), about: `${about} · ${symbol}` },
        { position: contract, orders },
      );
    return suspects;
  }

  /** Goes on from what the windows had seen before this page first read an account. */
  async function resume(followed: FollowedAccount, first: AccountRead): Promise<void> {
    await lastSeen.loaded;
    const { account } = followed;
    const contracts = accounts.get(account)!;
    for (const seen of lastSeen.of(account)) {
      const { conId, quantity, orders, older = [], turned } = seen;
      const now = positionOn(first.positions, conId);
      // An order that has ended long ago has opened nothing if the account is flat.
      const left = orders.filter(order =>
        quantity ? older.includes(order.id) : now || followed.knows(order),
      );
      const rows = left.map(
        order => [order.id, { order, seenAt: first.begun, isEarlier: true, closed: turned }] as const,
      );
      const earlier: Contract = { ...seen, isNews: undefined, left: new Map(rows) };
      for (const row of take(followed, earlier, first)) {
        row.isEarlier = true;
        void judge(followed, row);
      }
      const contract = contracts.get(conId) ?? earlier;
      contract.left = new Map([...earlier.left, ...contract.left]);
      contract.turned = earlier.turned;
      contract.isNews ??= false;
      contracts.set(conId, contract);
      if (seen.isNews && now && isSamePosition(seen, now)) tell(followed, now, Math.sign(now.quantity), true);
    }
    resumed.add(account);
    keep(account);
  }

  /** Takes the next read of an account. */
  function takeRead(followed: FollowedAccount, read: AccountRead): void {
    const { account } = followed;
    const before = accounts.get(account);
    const contracts = before ?? new Map<HeldOrder['conId'], Contract>();
    accounts.set(account, contracts);
    for (const { conId } of [...read.positions, ...read.orders])
      if (!contracts.has(conId))
        contracts.set(conId, {
          conId,
          quantity: 0,
          orders: [],
          left: new Map(),
          exited: before ? 0 : undefined,
        });
    for (const contract of contracts.values())
      for (const row of take(followed, contract, read)) void judge(followed, row);
    if (before) keep(account);
    else void resume(followed, read);
  }

  return {
    take: takeRead,
    /** The accounts that must be read: a position has left orders there, or this page has yet to see what it holds. */
    unsettled: (): AccountKey[] =>
      lastSeen
        .accounts()
        .filter(account =>
          lastSeen
            .of(account)
            .some(({ quantity, orders }) => (quantity ? !accounts.has(account) : orders.length)),
        ),
  };
}
