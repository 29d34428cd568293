/*
 * Puts IBKR behind the interface that the venue of the relays expects. Reads are answered from the
 * accounts' latest snapshot, and orders go to the operations under orders/ together with the
 * shared core. Control starts in context, which builds a scope only once a listed account and a
 * matching relay contract are both known; the order methods then turn that scope into a target
 * with targetOf. No state is kept here, so each call judges the snapshot of its own moment.
 */
import { type IbkrContractRow, sameIbkrFuture, sameIbkrMicroFuture } from '../../feeds/relays/ibkr-contracts';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import type { Contract, LiveMarketState } from '../../feeds/types';
import { ibkrAccountId, ibkrEligibleAccounts, ibkrKey } from '../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../trading/action-result';
import { microText } from '../../trading/groups/linked-group';
import { modeLabel } from '../venue/scope';
import { sentence } from '../venue/sentence';
import type {
  Active,
  PricedBracket,
  ProtectedAddPlan,
  ProtectionContext,
  Quote,
  RelayBroker,
  RelayScope,
} from '../venue/types';
import { holdingsOf, isFuture } from './account/holdings';
import { addProtected } from './orders/add-protected';
import { cancelFromBook } from './orders/cancel';
import { closeFromProtectiveDrag } from './orders/drag-close';
import { manageGroup, prepareGroup } from './orders/group';
import { manageIbkrAccount } from './orders/manage';
import { placeIbkrOrder, provesExit, sendMarketExit } from './orders/market-exit';
import {
  changePositionProtection,
  moveChartOrder,
  type SeenPosition,
  setPositionBrackets,
} from './orders/protect';
import {
  type IbkrRelaySnapshot,
  type RelayOrder,
  type RelayPosition,
  relayFuture,
  relayStock,
} from './snapshot';
import type { IbkrCore, Instrument, PlainOrder, Target } from './types';

/** What the broker shows of itself. */
export interface IbkrViews {
  openTicket(account?: string, order?: PlainOrder, symbol?: string): void;
  openRelayUpdate(account: string): void;
  /** Where the chart's account would be called for margin in the shown contract. */
  marginCallPrice(): number | undefined;
  /** Keeps the last result in the dialog of the accounts. */
  say(text: string): void;
}

/** The scope of an IBKR account carries the relay's own contract. */
export const targetOf = ({ id, contract }: RelayScope): Target => ({
  account: id,
  instrument: contract as Instrument,
});

/**
 * Carries the quantity and average price the caller saw along with the target, so the operation
 * knows which position the request was made for. The average becomes entryPrice here.
 */
const seenPosition = ({ scope, quantity, average }: ProtectionContext): SeenPosition => ({
  ...targetOf(scope),
  quantity,
  entryPrice: average,
});

/** A micro future is traded only from IBKR's own chart of the very contract that the trading relay has. */
function isShownMicro(market: LiveMarketState, shown: Contract, row: IbkrContractRow): boolean {
  // Every condition must hold: a live IBKR feed, and a row that agrees with the chart on each
  // field that decides price and size. The row's multiplier goes through Number, so "2" matches 2,
  // while unreadable text becomes NaN and matches nothing.
  return Boolean(
    market.feedConnected &&
      market.feedProvider === 'ibkr' &&
      !market.microChartOnly &&
      sameIbkrMicroFuture(shown.name, row) &&
      row.root === shown.microRoot &&
      row.conId === shown.conId &&
      row.exchange === shown.exchange &&
      row.tickSize === shown.tickSize &&
      Number(row.multiplier) === shown.multiplier,
  );
}

/**
 * Finds the relay's own row for the shown contract. Without one, context builds no scope, and so
 * neither sending nor closing is possible.
 */
function instrumentOf(snapshot: IbkrRelaySnapshot | undefined, market: LiveMarketState, shown: Contract) {
  if (shown.secType === 'STK') return relayStock(snapshot, shown.name);
  const row = relayFuture(snapshot, shown.name);
  // An ordinary future needs only its row; one with a microRoot must also pass isShownMicro.
  return row && (!shown.microRoot || isShownMicro(market, shown, row)) ? row : undefined;
}

/**
 * Gives the first reason that applies, so the order of the checks decides what the trader reads.
 * The caller also passes false for isSingleAccount when no account is chosen, so by the last check
 * a missing scope can only mean that no matching contract was found.
 */
function microObstacle(market: LiveMarketState, isSingleAccount: boolean, scope: RelayScope | undefined) {
  if (!isSingleAccount) return microText;
  if (market.microChartOnly) return 'Connecte le relais IBKR avec les ordres activés pour ce microcontrat.';
  return scope
    ? undefined
    : `Attends la confirmation de l’échéance ${market.contract?.name} par le relais de trading IBKR.`;
}

/** IBKR behind the venue of the relays. */
export function ibkrBroker(core: IbkrCore, views: IbkrViews, grouped: () => boolean) {
  const { accounts } = core;
  const isConnected = () => accounts.summary().connected;
  // Passes the result on unchanged and mirrors it in the dialog. Any outcome but an accepted one
  // clears the dialog's earlier text, so an old success doesn't stand beside a new refusal. A
  // rejected operation skips this and leaves the text as it was.
  async function noted(operation: Promise<ActionResult>): Promise<ActionResult> {
    const result = await operation;
    views.say(result.outcome === 'accepted' ? result.text : '');
    return result;
  }
  const broker: RelayBroker = {
    heading() {
      const { mode, ordersEnabled, twsReadOnly } = accounts.snapshot() ?? {};
      // When connected with orders allowed this is false rather than a text, and the heading names
      // no state.
      const state = isConnected() ? (!ordersEnabled || twsReadOnly) && 'Lecture seule' : 'Hors ligne';
      return sentence('Interactive Brokers', modeLabel(mode), state);
    },
    accounts() {
      const { accounts: ids = [], away, mode } = accounts.snapshot() ?? {};
      // An account that isn't eligible still gets its row, but without a label.
      const eligible = ibkrEligibleAccounts(ids, mode);
      return ids.map(id => ({
        key: ibkrKey(id),
        // While TWS is closed the heading says so of all.
        text: isConnected() && away?.has(id) ? `IBKR · ${id} · Hors ligne` : `IBKR · ${id}`,
        label: eligible.includes(id) ? `IBKR ${modeLabel(mode)} · ${id}` : undefined,
        available: accounts.canTrade(id),
      }));
    },
    // Stocks are left out here; a stock position is reached through context instead.
    positions: key => holdingsOf(accounts.snapshot(), ibkrAccountId(key)).positions.filter(isFuture),
    // A stock or a micro future has a context without account too.
    context(key, market) {
      const shown = market.contract;
      const micro = shown?.microRoot;
      // A contract for chart data only ends here, as does a read-only one, unless it has a
      // microRoot: that one goes on, and microObstacle explains what is lacking.
      if (shown?.chartDataOnly || (shown?.readOnly && !micro)) return undefined;
      const equity = Boolean(isIbkrEquity(market.contract));
      const snapshot = accounts.snapshot();
      const account = key && ibkrAccountId(key);
      // A key whose account the snapshot doesn't list counts as no account at all.
      const id = account && snapshot?.accounts.includes(account) ? account : undefined;
      if (!id && !equity && !micro) return undefined;

      const contract = id && shown && instrumentOf(snapshot, market, shown);
      const scope: RelayScope | undefined = contract
        ? { provider: 'IBKR', key: ibkrKey(id), id, contract, state: market, mode: snapshot?.mode }
        : undefined;
      // The relay's contract id comes first. A stock may fall back on the chart's id, so its
      // orders and position are found even without a scope.
      const conId = scope?.contract.conId ?? (equity ? shown?.conId : undefined);
      // Matches by contract id when there is one. Without it, a future is compared by name, and a
      // stock matches nothing rather than risk showing another instrument's rows.
      const belongs = (row: RelayOrder | RelayPosition) =>
        conId === undefined
          ? !equity && shown && row.secType === 'FUT' && sameIbkrFuture(shown.name, row)
          : row.conId === conId;
      // Tells an account that can't be read from one that is flat: in both cases the position and
      // orders below are empty, and only this flag separates them.
      const isUnread = !isConnected() || (id !== undefined && snapshot?.away?.has(id) === true);
      const held = id && snapshot && !isUnread ? holdingsOf(snapshot, id) : undefined;
      // Until positions are ready none is given, though orders are still listed. Rows with a
      // quantity of zero are passed over.
      const row = snapshot?.positionsReady
        ? held?.positions.find(row => row.quantity && belongs(row))
        : undefined;
      const orderUnavailable = micro && microObstacle(market, Boolean(id) && !grouped(), scope);
      // Sending needs a scope, an account that can trade now, and no obstacle.
      const canSend = Boolean(scope && accounts.canTrade(scope.id) && !orderUnavailable);
      // canClose doesn't ask canTrade, so a snapshot that is no longer recent stops new orders and
      // cancels but not a close. A stock position without an entry price takes its average
      // instead.
      return {
        provider: 'IBKR',
        id,
        label: sentence('IBKR', id && modeLabel(snapshot?.mode), id),
        scope,
        position: row && equity ? { ...row, entryPrice: row.entryPrice ?? row.average } : row,
        orders: held?.orders.filter(belongs) ?? [],
        isUnread,
        equity,
        micro,
        orderUnavailable,
        access: id ? accounts.tradeMessage(id) : 'Choisis le compte dans le ticket IBKR.',
        snapshot,
        canMove: snapshot?.orderChanges === true && !equity && !micro,
        canSend,
        canCancel: canSend,
        canClose: Boolean(scope && snapshot?.ordersEnabled && !snapshot.twsReadOnly && !orderUnavailable),
      };
    },
    takesTiers: () => accounts.snapshot()?.multiEntryBrackets === true,
    trades: name => relayFuture(accounts.snapshot(), name) !== undefined,
    // The view takes the order before the symbol, the reverse of the order here.
    openTicket: (key, symbol, entry) => views.openTicket(key && ibkrAccountId(key), entry, symbol),
    place(scope, entry, active, tiers) {
      // Without tiers this is undefined, and spreading it below adds nothing to the entry.
      const exits = tiers && { entryBrackets: tiers.brackets, readReference: tiers.readReference };
      return noted(placeIbkrOrder(core, targetOf(scope), { ...entry, ...exits }, active));
    },
    // Unlike place and manage, the results of move, cancel and protect don't pass through noted,
    // so the dialog keeps its last text.
    move: (scope, order, price, active, reference) =>
      moveChartOrder(core, targetOf(scope), order, price, active, reference),
    cancel: (scope, { id, conId }, active) =>
      cancelFromBook(core, scope.id, { id: Number(id), conId: Number(conId) }, active),
    protect: (position, levels, active, reference) =>
      changePositionProtection(core, seenPosition(position), levels, active, reference),
    manage: (action, scope, active, progress) =>
      noted(manageIbkrAccount(core, action, { ...targetOf(scope), progress }, active)),
    closeFromDrag: (scope, { quantity, entryPrice }, order, active, crossed) =>
      noted(
        closeFromProtectiveDrag(core, { ...targetOf(scope), quantity, entryPrice }, order, active, crossed),
      ),
    // Works in two steps: it first proves that the order only leaves a position, then hands back a
    // function that sends it. Undefined means no proof, and nothing has been sent.
    async exit(scope, order) {
      const isExit = await provesExit(core, targetOf(scope), order);
      // Once the caller runs this function, the exit counts as wanted to its end, whatever the
      // chart shows by then.
      return isExit ? () => noted(sendMarketExit(core, targetOf(scope), order, () => true)) : undefined;
    },
    async prepareGroup(lines, entry, market, active, time) {
      // The future is looked up anew by the chart's name, and the group is refused before any
      // preparation if the snapshot doesn't have it.
      const future = relayFuture(accounts.snapshot(), market.contract?.name ?? '');
      return future
        ? prepareGroup(core, lines, future, entry, active, time)
        : refused('Échéance IBKR indisponible.');
    },
    manageGroup: task => manageGroup(core, task),
  };
  // Adds to the venue's methods those that only IBKR offers.
  return {
    ...broker,
    snapshot: accounts.snapshot,
    isConnected,
    openRelayUpdate: views.openRelayUpdate,
    marginCallPrice: views.marginCallPrice,
    addProtected: (scope: RelayScope, plan: ProtectedAddPlan, active: Active) =>
      noted(addProtected(core, targetOf(scope), plan, active)),
    setPositionBrackets: (
      position: ProtectionContext,
      brackets: PricedBracket[],
      active: Active,
      reference: () => Quote | undefined,
    ) => setPositionBrackets(core, seenPosition(position), brackets, active, reference),
  };
}

/** IBKR with what only it can do. */
export type IbkrBroker = ReturnType<typeof ibkrBroker>;
