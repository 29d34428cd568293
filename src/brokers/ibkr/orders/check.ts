import { type IbkrContractRow, ibkrDatedMicroRoot } from '../../../feeds/relays/ibkr-contracts';
import { isIbkrEquity } from '../../../feeds/relays/ibkr-equities';
import { hasConditionalEntry } from '../../../tables-alerts/conditions/entry-filter';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { checkOrder, confirmBias, type OrderVerdict } from '../../../trading/risk/orders/check-order';
import { RiskOrderBlock } from '../../../trading/risk/orders/order-block';
import {
  blocksLosingPositionAdds,
  orderRiskError,
  reducingOrder,
  workingQuantity,
} from '../../../trading/risk/orders/order-rules';
import { hasTechnicalRisk } from '../../../trading/risk/technical/rules';
import { directionOf, fromRelaySide } from '../../../trading/sides';
import type { Turn } from '../../lane/turn';
import { riskOrder } from '../../venue/order-rules';
import { holdingIn, holdingsOf, isFuture } from '../account/holdings';
import { ibkrRiskMetrics } from '../account/metrics';
import { contractSymbol, leadContracts, type RelayOrder, relayFuture, relayStock } from '../snapshot';
import type { IbkrCore, OrderBody } from '../types';

/** How an order comes about. */
export interface CheckOptions {
  /** The chart symbol for which it was prepared; none for a ticket filled by hand. */
  context?: string;
  /** What the caller means by it. */
  intent?: 'open' | 'close' | 'reverse';
  /** The account's own orders in the contract are cancelled before it leaves. */
  cancelsFirst?: boolean;
  group?: readonly string[];
  /** Only its margin is asked for: a warning of the bias waits for the order itself. */
  preview?: boolean;
}

/** What an order that passed takes to the relay, which refuses it when the account has changed since. */
export interface Decision {
  revision?: number | string;
  reduceOnly?: true;
}

/** The types of order that a micro future takes. */
export const microOrderTypes: readonly string[] = ['MKT', 'LMT', 'STP'];

function refuseIf(refusal: string | false | undefined): void {
  if (refusal) throw new RiskOrderBlock(refusal);
}

/** Fails unless the order is in the contract that the chart or the ticket shows. Gives that contract. */
function requireContract(core: IbkrCore, body: OrderBody, { context, group }: CheckOptions) {
  const { accounts, services } = core;
  const snapshot = accounts.snapshot();
  const chart = services.market()?.contract;
  const hasRevision = snapshot?.revisions?.[body.account] !== undefined;
  const isOrdered = (row?: IbkrContractRow) => row?.conId === body.conId && row.exchange === body.exchange;
  if (body.secType === 'STK') {
    const stock = relayStock(snapshot, context);
    const isShown = isIbkrEquity(chart) && chart.name === context && body.symbol === context;
    refuseIf(
      !(isShown && isOrdered(stock) && hasRevision) &&
        'Le titre ou le compte IBKR a changé. Demande un nouvel aperçu.',
    );
    refuseIf(group && 'Sélectionne l’action ou le FNB correspondant sur le graphique IBKR.');
    return stock;
  }
  if (!context) return leadContracts(snapshot).find(row => row.conId === body.conId);
  const future = relayFuture(snapshot, context);
  refuseIf(!isOrdered(future) && 'L’échéance IBKR ne correspond plus au graphique.');
  if (ibkrDatedMicroRoot(context)) {
    const isPlain = microOrderTypes.includes(body.type) && !group;
    refuseIf(
      !(chart?.name === context && body.symbol === future?.symbol && isPlain && hasRevision) &&
        'Vérifie le compte et l’échéance IBKR du microcontrat. Les entrées Market, Limit et Stop Market sont disponibles.',
    );
  }
  const isChosen = body.account === services.chartAccount() || group?.includes(body.account);
  refuseIf(
    !(chart && isChosen && relayFuture(snapshot, chart.name)?.conId === body.conId) &&
      'Le compte ou l’échéance du graphique a changé.',
  );
  return future;
}

/** What the account's limits, counts and filters say of an order that may open a position. */
function judgeEntry(core: IbkrCore, body: OrderBody, working: RelayOrder[], symbol?: string): OrderVerdict {
  const { profiles, market, orderMarket } = core.services;
  const { account, conId, quantity, type, price } = body;
  const snapshot = core.accounts.snapshot();
  const { ready, saving, config } = profiles.profile(ibkrKey(account));
  refuseIf((!ready || saving) && 'Réglages de risque IBKR en cours de synchronisation.');
  const metrics = ibkrRiskMetrics(snapshot, account, market());
  refuseIf(profiles.live(ibkrKey(account), metrics).reason);

  const isStock = body.secType === 'STK';
  const side = fromRelaySide(body.side);
  const contractId = String(conId);
  const orders = working.filter(row => isFuture(row) || row.conId === conId).map(riskOrder);
  if (!isStock) {
    const futures = holdingsOf(snapshot, account).positions.filter(isFuture);
    const positions = new Map(futures.map(row => [String(row.conId), row.quantity]));
    // The relay tells no history of entries, so no day or week is counted.
    const times = { now: Date.now(), session: 0, week: 0 };
    refuseIf(orderRiskError(config, { ...times, positions, orders, contractId, side, quantity }));
  }

  const chart = market()?.contract?.name;
  const shown = chart && (isStock ? relayStock(snapshot, chart) : relayFuture(snapshot, chart));
  const quoted = orderMarket(Boolean(shown && shown.conId === conId));
  const held = holdingIn(snapshot, account, conId).position;
  const position = held?.quantity ?? 0;
  const isFiltered =
    hasConditionalEntry(config, side) ||
    hasTechnicalRisk(config.technical, side) ||
    (blocksLosingPositionAdds(config) && position * directionOf(side) > 0);
  if (isFiltered && quoted.price === undefined)
    refuseIf(
      isStock
        ? 'Une cotation récente du même titre est requise pour les filtres de risque IBKR.'
        : 'Cotation récente de la même échéance requise pour les filtres de risque IBKR.',
    );
  const averagePrice = isStock ? held?.average : held?.entryPrice;
  const order = {
    side,
    quantity,
    position,
    averagePrice,
    working: workingQuantity(orders, contractId, side),
  };
  const words = `${side === 'buy' ? 'Achat' : 'Vente'} ${quantity} · ${type}${price ? ` à ${price}` : ''}`;
  return checkOrder(
    config,
    order,
    quoted,
    `IBKR · ${account} · ${symbol ?? contractSymbol(snapshot, conId)} · ${words}`,
  );
}

/**
 * The gate of every IBKR order; it fails with the reason. It never waits, so the order can leave on the very snapshot
 * that it was judged on.
 */
export function checkIbkrOrder(core: IbkrCore, turn: Turn, body: OrderBody, options: CheckOptions): Decision {
  const { accounts, services } = core;
  const { account, conId } = body;
  refuseIf(!(turn.active() && accounts.canTrade(account)) && 'Relais IBKR ou compte indisponible.');
  // A close only makes the position of its own contract smaller: the chart may show another one by now.
  const isClose = options.intent === 'close';
  const contract = isClose ? undefined : requireContract(core, body, options);
  if (!isClose && body.secType !== 'STK' && services.market()?.contract?.microRoot)
    refuseIf(services.microObjection(body));

  const snapshot = accounts.snapshot();
  const revision = snapshot?.revisions?.[account];
  const working = holdingsOf(snapshot, account).orders.filter(
    row => !(options.cancelsFirst && row.owned && row.conId === conId),
  );
  const position = holdingIn(snapshot, account, conId).position?.quantity ?? 0;
  // An exit at market meets no rule, whatever orders are open beside it.
  const isFree = !working.some(row => row.conId === conId) || (!isClose && body.type === 'MKT');
  if (isFree && reducingOrder(position, fromRelaySide(body.side), body.quantity))
    return { revision, reduceOnly: true };
  refuseIf(isClose && 'La position IBKR a changé ou un ordre est en attente.');
  const verdict = judgeEntry(core, body, working, contract?.symbol);
  confirmBias(options.preview ? { block: verdict.block } : verdict, turn.approval);
  return { revision };
}

/** Whether an order only makes a position smaller, as far as the last snapshot knows. */
export function seemsToReduce(
  { accounts }: IbkrCore,
  { account, conId, side, type, quantity }: OrderBody,
): boolean {
  const { position, orders } = holdingIn(accounts.snapshot(), account, conId);
  return (
    (!orders.length || type === 'MKT') &&
    reducingOrder(position?.quantity ?? 0, fromRelaySide(side), quantity)
  );
}
