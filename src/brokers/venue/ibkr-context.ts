/*
 * Builds what the chart must know about an IBKR account in the shown instrument, and presents the
 * IBKR broker as one of the relay brokers. The context is made in steps: choose the account,
 * resolve the contract into a scope, narrow positions and orders to that contract, then derive the
 * permissions. Without a scope a context can still exist, but sending, cancelling and closing are
 * off. Connection and snapshot are read from the broker at each call.
 */
import { type IbkrContractRow, sameIbkrFuture, sameIbkrMicroFuture } from '../../feeds/relays/ibkr-contracts';
import { isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import type { Contract, LiveMarketState } from '../../feeds/types';
import { ibkrAccountId, ibkrEligibleAccounts, ibkrKey } from '../../trading/accounts/account-key';
import { microText } from '../../trading/groups/linked-group';
import { holdingsOf, isFuture } from '../ibkr/account/holdings';
import type { IbkrBroker } from '../ibkr/broker';
import type { RelayOrder, RelayPosition } from '../ibkr/snapshot';
import { modeLabel } from './scope';
import { sentence } from './sentence';
import type { BrokerChartContext, RelayBroker, RelayScope } from './types';

/** A micro future is traded only from IBKR's own chart of the very contract that the trading relay has. */
function isShownMicro(market: LiveMarketState, shown: Contract, row: IbkrContractRow): boolean {
  // One mismatch is enough for false, as is a feed that is disconnected or not IBKR's. Number()
  // lets a multiplier written as text match, so "2" equals 2.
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

function instrumentOf(ibkr: IbkrBroker, market: LiveMarketState, shown: Contract) {
  if (shown.secType === 'STK') return ibkr.chartStock(shown.name);
  const row = ibkr.chartFuture(shown.name);
  // A standard future is taken as found by name; a micro must pass the full comparison, or it ends
  // up without a scope.
  return row && (!shown.microRoot || isShownMicro(market, shown, row)) ? row : undefined;
}

function microObstacle(market: LiveMarketState, isSingleAccount: boolean, scope: RelayScope | undefined) {
  // The first obstacle wins: no single account, then a chart-only feed, then a contract not
  // confirmed, which shows as a missing scope.
  if (!isSingleAccount) return microText;
  if (market.microChartOnly) return 'Connecte le relais IBKR avec les ordres activés pour ce microcontrat.';
  return scope
    ? undefined
    : `Attends la confirmation de l’échéance ${market.contract?.name} par le relais de trading IBKR.`;
}

/** What an IBKR account holds in the shown instrument. A stock or a micro future has a context without account too. */
function ibkrChartContext(
  ibkr: IbkrBroker,
  account: string | undefined,
  market: LiveMarketState,
  grouped: boolean,
): BrokerChartContext | undefined {
  const shown = market.contract;
  const micro = shown?.microRoot;
  // A read-only contract goes on only if it is a micro.
  if (shown?.chartDataOnly || (shown?.readOnly && !micro)) return undefined;
  const equity = Boolean(isIbkrEquity(market.contract));
  const snapshot = ibkr.snapshot();
  // An account that the snapshot doesn't list counts as none.
  const id = account && snapshot?.accounts.includes(account) ? account : undefined;
  if (!id && !equity && !micro) return undefined;

  const contract = id && shown && instrumentOf(ibkr, market, shown);
  const scope: RelayScope | undefined = contract
    ? { provider: 'IBKR', key: ibkrKey(id), id, contract, state: market, mode: snapshot?.mode }
    : undefined;
  // Without a scope a stock falls back on the chart's own conId, while a future has none and is
  // matched by name below.
  const conId = scope?.contract.conId ?? (equity ? shown?.conId : undefined);
  // A known conId decides alone. Without one, a stock matches no row at all, rather than every
  // row.
  const belongs = (row: RelayOrder | RelayPosition) =>
    conId === undefined
      ? !equity && shown && row.secType === 'FUT' && sameIbkrFuture(shown.name, row)
      : row.conId === conId;
  // One account can be away while the relay itself is connected.
  const isUnread = !ibkr.isConnected() || (id !== undefined && snapshot?.away?.has(id) === true);
  // An unread account yields no position and no orders; isUnread is what tells it from an empty
  // one.
  const held = id && snapshot && !isUnread ? holdingsOf(snapshot, id) : undefined;
  // The position waits for positionsReady, but the orders below don't. Rows with quantity 0 are
  // passed over.
  const row = snapshot?.positionsReady
    ? held?.positions.find(row => row.quantity && belongs(row))
    : undefined;
  const orderUnavailable = micro && microObstacle(market, Boolean(id) && !grouped, scope);
  const canSend = Boolean(scope && ibkr.canTrade(scope.id) && !orderUnavailable);
  // Closing doesn't ask canTrade as sending does, so canClose and canSend can differ. A stock row
  // without entryPrice takes its average instead.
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
    access: id ? ibkr.tradeMessage(id) : 'Choisis le compte dans le ticket IBKR.',
    snapshot,
    canMove: snapshot?.orderChanges === true && !equity && !micro,
    canSend,
    canCancel: canSend,
    canClose: Boolean(scope && snapshot?.ordersEnabled && !snapshot.twsReadOnly && !orderUnavailable),
  };
}

/** IBKR as one of the relays' brokers. */
export function ibkrRelayBroker(ibkr: IbkrBroker, grouped: () => boolean): RelayBroker {
  // The spread stands first so that the members below replace those of the same name. It copies
  // own properties only, so methods on a prototype would be lost.
  return {
    ...ibkr,
    heading() {
      const { mode, ordersEnabled, twsReadOnly } = ibkr.snapshot() ?? {};
      // Without a snapshot ordersEnabled is undefined, so a connected relay then reads "Lecture
      // seule".
      const state = ibkr.isConnected() ? (!ordersEnabled || twsReadOnly) && 'Lecture seule' : 'Hors ligne';
      return sentence('Interactive Brokers', modeLabel(mode), state);
    },
    accounts() {
      const { accounts = [], away, mode } = ibkr.snapshot() ?? {};
      // Accounts that aren't eligible stay in the list without a label, which is what keeps them
      // out of groups.
      const eligible = ibkrEligibleAccounts(accounts, mode);
      return accounts.map(id => ({
        key: ibkrKey(id),
        // While TWS is closed the heading says so of all.
        text: ibkr.isConnected() && away?.has(id) ? `IBKR · ${id} · Hors ligne` : `IBKR · ${id}`,
        label: eligible.includes(id) ? `IBKR ${modeLabel(mode)} · ${id}` : undefined,
        available: ibkr.canTrade(id),
      }));
    },
    positions: key => holdingsOf(ibkr.snapshot(), ibkrAccountId(key)).positions.filter(isFuture),
    context: (key, market) => ibkrChartContext(ibkr, key && ibkrAccountId(key), market, grouped()),
    // A missing snapshot or flag counts as no.
    takesTiers: () => ibkr.snapshot()?.multiEntryBrackets === true,
    trades: name => ibkr.chartFuture(name) !== undefined,
  };
}
