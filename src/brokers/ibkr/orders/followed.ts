/*
 * Follows IBKR orders after they have left, by setting what was sent against later relay
 * snapshots, and raises a danger or a report when the outcome is bad. `followIbkrOrders` adapts
 * the accounts to the reads that the shared follower expects, and hooks two followers of its own
 * into that follower's `follow`: one for placed orders, one for orders left behind by a closed
 * position. Placed orders are kept in memory, while closes are recorded through the storage. A
 * snapshot counts only if it was read after the event in question, since an older one proves
 * nothing about it.
 */
import { number } from '../../../shell/formats';
import type { StorageArea } from '../../../shell/host';
import { steadyNow } from '../../../shell/steady-clock';
import { ibkrAccountId, ibkrKey } from '../../../trading/accounts/account-key';
import { type BegunClose, createBegunCloses } from '../../../trading/dangers/begun-closes';
import { type EntryStops, followEntryStops } from '../../../trading/dangers/entry-stop';
import { exitPatience } from '../../../trading/dangers/held-exits';
import type { PricedOrder } from '../../../trading/sent-orders';
import { type CloseFollowers, watchBarePosition } from '../../lane/bare-position';
import { type FollowedRead, followAccounts, type RelayReads } from '../../lane/followed-accounts';
import { tellLateRefusal } from '../../lane/refused-later';
import { orderTypes, sideWord } from '../../venue/order-rules';
import type { PricedBracket } from '../../venue/types';
import { holdingIn, holdingsOf } from '../account/holdings';
import type { IbkrAccounts } from '../accounts';
import { contractSymbol, isEndedOrder, isListed, type RelayOrder } from '../snapshot';
import { ibkrLate, ibkrPromise } from '../times';
import type { IbkrServices, Instrument } from '../types';
import { entryFates, fateOf, isRefused } from './order-fates';
import type { OrderReply, Request } from './post';

type Told = CloseFollowers['dangers'];

/**
 * The relay's own error comes first; without one, an inactive order is worded as a refusal and any
 * other is told by its bare status.
 */
const reasonOf = ({ orderError, status }: RelayOrder): string =>
  orderError || (status === 'Inactive' ? 'refusé par TWS.' : status);

function wordsOf({ id, side, remaining, quantity, type, displayPrice }: RelayOrder): string {
  const price = displayPrice ? ` à ${number(displayPrice)}` : '';
  return `#${id} ${sideWord({ side })} ${remaining ?? quantity} ${orderTypes[type] ?? type}${price}`;
}

/** Names the orders that a closed position has left. */
export const restingText = (orders: readonly RelayOrder[]): string =>
  `Position fermée, mais des ordres du contrat sont encore ouverts : ${orders.map(wordsOf).join(', ')}. Ils peuvent ouvrir une position, aussi à la réouverture. Annule-les.`;

/** Makes what gives the accounts of each new snapshot, with what TWS tells of their old orders. */
function createNews(accounts: IbkrAccounts): () => readonly FollowedRead[] {
  // The start of the last read handed on. Minus infinity lets the first complete snapshot through.
  let last = Number.NEGATIVE_INFINITY;
  return () => {
    const snapshot = accounts.snapshot();
    const begun = accounts.lastRead();
    // Each read is news once: after one that began at 500, only a later start passes. An
    // incomplete snapshot leaves `last` alone, so the same read can still count when positions and
    // orders are ready.
    if (!snapshot?.positionsReady || !snapshot.ordersReady || begun <= last) return [];
    last = begun;
    return snapshot.accounts
      .filter(id => isListed(snapshot, id))
      .map(id => {
        // Looks in the current snapshot, not the one captured above, because these functions may
        // be called after newer reads.
        const rowOf = (order: PricedOrder) =>
          accounts.snapshot()?.orders?.find(row => row.account === id && row.id === order.id);
        const followed = {
          account: ibkrKey(id),
          about: `IBKR · ${id}`,
          read: () => holdingsOf(accounts.snapshot(), id),
          // TWS tells of today's orders only.
          knows: (order: PricedOrder) => rowOf(order) !== undefined,
          async mayHaveFilled(order: PricedOrder) {
            // A missing row is no proof that nothing happened, so it counts as a possible fill.
            const row = rowOf(order);
            return !row || ['filled', 'works'].includes(fateOf(row));
          },
        };
        return [followed, { begun, ...holdingsOf(snapshot, id) }];
      });
  };
}

/** Whether an entry brings a stop with it. */
function bringsStop({ action, stop, entryBrackets = [{ stop }] }: Request): boolean {
  // A request without `entryBrackets` is treated as one tranche with the request's own `stop`, so
  // both forms of a bracket pass the same test.
  const tranches = entryBrackets as readonly Pick<PricedBracket, 'stop'>[];
  return action === 'bracket' && tranches.some(tranche => tranche.stop);
}

/** Follows the orders that this window has placed: TWS may refuse what its relay has accepted. */
function followPlacedOrders(
  accounts: IbkrAccounts,
  dangers: Told,
  entryStops: EntryStops,
  report: IbkrServices['report'],
) {
  const placed = new Set<{ account: string; ids: readonly number[]; answeredAt: number; exits: boolean }>();
  return {
    /** Takes the relay's answer to a request that has placed orders. */
    add(body: Request, { id, ids = [], brackets = [] }: Partial<OrderReply>): void {
      const { account, intent, conId, side } = body;
      // The lists may name the same order twice; the set below removes repeats and keeps the
      // order. An id of 7 with ids [7, 8] becomes [7, 8]. The entry's id has to stay first,
      // because `follow` looks up its stop by `ids[0]`.
      const all = [id ?? [], ids, brackets.flat()].flat();
      const answeredAt = steadyNow();
      placed.add({ account, ids: [...new Set(all)], answeredAt, exits: intent === 'close' });
      if (id && bringsStop(body))
        entryStops.taken({
          account: ibkrKey(account),
          contract: String(conId),
          about: `IBKR · ${account} · ${contractSymbol(accounts.snapshot(), Number(conId))}`,
          side: side === 'BUY' ? 1 : -1,
          id,
          at: answeredAt,
        });
    },
    /** Looks at what the last snapshot tells of them. */
    follow(): void {
      for (const sent of placed) {
        const { account, ids, answeredAt, exits } = sent;
        // A snapshot from before the answer may not list the orders yet, and their absence would
        // be misread.
        if (!accounts.isReadSince(answeredAt, account)) continue;
        const listed = accounts.snapshot()?.orders?.filter(row => row.account === account) ?? [];
        const rows = ids.flatMap(id => listed.find(row => row.id === id) ?? []);
        const lost = rows.find(isRefused);
        const mayChange = rows.some(({ status }) => !isEndedOrder(status));
        // Some orders are not listed yet; they are waited for until the listing time after the
        // answer has run out.
        const mayCome = rows.length < ids.length && steadyNow() < answeredAt + ibkrLate.listing;
        // The watch ends with a refusal, or when no row can change and none can still appear. Of
        // three ids with two ended rows, the third keeps the watch alive until its time is over.
        // Deleting from a set while iterating over it is allowed.
        if (lost || !(mayChange || mayCome)) placed.delete(sent);
        if (!lost) continue;
        const about = `IBKR · ${account} · ${lost.symbol}`;
        const { conId, side } = lost;
        const held = () => holdingIn(accounts.snapshot(), account, conId).position?.quantity ?? 0;
        // A refused exit still matters while there is something for it to close: a SELL with 2
        // held gives 2 > 0, a BUY with -2 held also gives 2, and a flat position gives 0.
        const isOpen = () => held() * (side === 'SELL' ? 1 : -1) > 0;
        const protects = lost.protection ? (lost.type === 'LMT' ? 'TP' : 'SL') : undefined;
        // For a stop loss, the entry-stop follower is asked first through `isTold`, so that one
        // refusal is not told by both.
        tellLateRefusal(dangers, result => report(account, result), {
          account: ibkrKey(account),
          id: lost.id,
          about,
          reason: reasonOf(lost),
          contract: String(conId),
          protects,
          isTold: protects === 'SL' && entryStops.refused({ account: ibkrKey(account), id: ids[0] }),
          exit: exits ? { answeredAt, isOpen } : undefined,
        });
      }
    },
  };
}

/**
 * Follows the orders of positions that are closed ahead of them. What rests once the position has gone is told until a
 * read shows it gone, by all windows and the next start.
 */
function followRestingOrders(accounts: IbkrAccounts, dangers: Told, storage: StorageArea) {
  const followed = new Map<string, BegunClose>();
  // Keyed by account and contract, so a newer close of the same contract takes the place of the
  // older one.
  const closes = createBegunCloses(storage, 'ibkrClosedFirst', close =>
    followed.set(`${close.account} ${close.contract}`, close),
  );

  function look(close: BegunClose): void {
    const { account, contract, about, at, orders: ids = [] } = close;
    const held = () => holdingIn(accounts.snapshot(), account, Number(contract));
    const working = () => held().orders.filter(({ id }) => ids.includes(id));
    // While the position is still held, its orders are not yet left over, so nothing rests.
    const resting = () => (held().position ? [] : working());
    // A clock may have been set back since.
    const isRead =
      accounts.isReadSince(Math.min(at, steadyNow()), account) && accounts.snapshot()?.ordersReady === true;
    // A fresh read in which none of the orders work ends the matter, whether the position has gone
    // or not. If they work and the position is held, neither branch runs and the next snapshot is
    // looked at again.
    if (isRead && !working().length) closes.end(close);
    else if (resting().length)
      dangers.watch(
        {
          account: ibkrKey(account),
          name: `resting ${contract}`,
          text: `${about} · ${restingText(resting())}`,
          // Evaluated anew from the latest snapshot, so the line goes when the orders do, or when
          // a position is held again.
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
      // With nothing to follow, the caller still gets a function it can call without a check.
      if (!orders.length) return () => {};
      const ids = orders.map(({ id }) => id);
      const about = `IBKR · ${account} · ${symbol}`;
      const close = closes.begin({ account, contract: conId, about, side: 0, stopped: 0, orders: ids });
      return () => closes.end(close);
    },
    /** Looks at what the last snapshot tells of them. */
    follow(): void {
      // Closes that no longer stand are dropped here, including those ended through the function
      // that `begin` gave back.
      for (const [name, close] of followed)
        if (closes.stands(close)) look(close);
        else followed.delete(name);
    },
  };
}

/** Has a line stay, should a close fail whose cancels leave, and another while nobody can read what became of it. */
function watchBegunClose(accounts: IbkrAccounts, followers: CloseFollowers, close: BegunClose): void {
  // Here `account` is already a key and is turned back into an id for the accounts; in the closes
  // of resting orders above it is the bare id.
  const { account, contract, about } = close;
  const bare =
    'Position SANS STOP, en tout ou en partie : ses stops sont annulés et sa fermeture n’est pas confirmée. Ferme-la ou protège-la.';
  watchBarePosition(followers, close, bare);
  const isComing = () => followers.begunCloses.stands(close);
  followers.dangers.watch(
    {
      account,
      name: `unread ${contract}`,
      isComing,
      text: `${about} · Position peut-être SANS STOP : une fermeture a commencé à annuler ses stops, et le compte ne peut pas être lu. Vérifie-la dans TWS.`,
      // Both conditions are needed: an unread account is no cause for this line once the close has
      // ended, and a readable one is left to the bare-position watch.
      stands: () => isComing() && accounts.isUnread(ibkrAccountId(account)),
    },
    ibkrPromise.word,
  );
}

/** Follows what becomes of the orders at IBKR: the placed ones, and those of positions that are being closed. */
export function followIbkrOrders(accounts: IbkrAccounts, services: IbkrServices) {
  const { storage, report } = services;
  const reads: RelayReads = {
    // The shared follower speaks in account keys and contract strings, the snapshot in ids and
    // numbers; these reads translate.
    held: (key, conId) => holdingIn(accounts.snapshot(), ibkrAccountId(key), Number(conId)),
    isReadSince: (key, moment) => accounts.isReadSince(moment, ibkrAccountId(key)),
    // Before the first snapshot an account is not called unread. After it, minus infinity as the
    // moment accepts a read of any age.
    isUnread: key =>
      accounts.snapshot() !== undefined &&
      !accounts.isReadSince(Number.NEGATIVE_INFINITY, ibkrAccountId(key)),
    news: createNews(accounts),
    /** The price of the chart's future, as the relay tells it. */
    figures() {
      // A quote of the stock contract is left out. Without a stock contract, its id is undefined
      // and the quote passes.
      const { executionQuote, stockContract } = accounts.snapshot() ?? {};
      const isFuture = executionQuote && executionQuote.conId !== stockContract?.conId;
      return isFuture ? [[`relay ${executionQuote.conId}`, executionQuote.price]] : [];
    },
  };
  // `follow` is taken out of the rest so that it can be wrapped below and is not handed on bare.
  const { follow, sentOrders, hours, ...watch } = followAccounts('ibkr', services, reads);
  const entryStops = followEntryStops(storage, 'ibkrEntryStops', watch.dangers, {
    ...reads,
    read: async () => accounts.pollNow(),
    fates: async entry => entryFates(accounts.snapshot(), entry),
  });
  const placed = followPlacedOrders(accounts, watch.dangers, entryStops, report);
  const resting = followRestingOrders(accounts, watch.dangers, storage);
  // Callers get a `follow` without arguments that brings both followers along; calling the inner
  // one alone would leave placed and resting orders unwatched.
  const dangers = { ...watch.dangers, follow: () => follow(placed.follow, resting.follow) };
  // The callback uses `begunCloses` itself, so it can run only after this assignment is complete.
  const begunCloses = createBegunCloses(storage, 'ibkrCloses', close =>
    watchBegunClose(accounts, { dangers, begunCloses, sentOrders, reads }, close),
  );
  return { dangers, hours, begunCloses, placed, resting, sentOrders };
}
