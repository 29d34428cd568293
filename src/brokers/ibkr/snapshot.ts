import {
  type IbkrContractRow,
  ibkrDatedMicroRoot,
  ibkrFutureMonth,
  sameIbkrEquity,
  sameIbkrFuture,
  sameIbkrMicroFuture,
} from '../../feeds/relays/ibkr-contracts';
import { leadIndexMonth } from '../../market-time/time/lead-month';

/** The mode in which the trader's TWS runs. */
export type TwsMode = 'live' | 'paper';

/** Whether a value is a mode of TWS. */
export const isTwsMode = (mode: unknown): mode is TwsMode => mode === 'paper' || mode === 'live';

/** One value of an account; the currency "BASE" is the account's own. */
export interface IbkrValueRecord {
  value: number;
  currency: string;
  time?: number;
}

/** The values of the one account that was asked for. */
export interface IbkrAccountDetail {
  account: string;
  ready: boolean;
  values: Record<string, IbkrValueRecord>;
  pnlValues?: Record<string, Record<string, { value: number; time?: number }>>;
  /** Marks by contract id. */
  portfolio?: Record<
    string,
    { quantity: number; price: number; multiplier: number; currency: string; time: number }
  >;
  /** Units of the account's currency a US dollar. */
  rates?: { USD?: number };
}

/** Profit and loss of an account in its own currency. */
export interface IbkrPnl {
  daily?: number;
  unrealized?: number;
  realized?: number;
  time?: number;
  dailyTime?: number;
  unrealizedTime?: number;
  realizedTime?: number;
}

/** One order row of a broker's snapshot. */
export interface RelayOrder {
  id: number;
  account: string;
  conId: number;
  secType?: 'FUT' | 'STK';
  symbol: string;
  side: 'BUY' | 'SELL';
  type: 'MKT' | 'LMT' | 'STP' | 'STP LMT' | 'TRAIL';
  status: string;
  quantity: number;
  remaining?: number;
  filled?: number;
  /** The limit of a limit order, the trigger of a stop. */
  displayPrice?: number;
  limitPrice?: number;
  average?: number;
  created?: string | number;
  /** A margin preview, never a working order. */
  preview?: boolean;
  margin?: { initialChange: number; maintenanceChange: number; commission: number };
  /** Placed through this relay. */
  owned?: boolean;
  modifiable?: boolean;
  protection?: boolean;
  protectedLimit?: boolean;
  protectedLimitParentId?: number;
  entryBracket?: boolean;
  entryBracketParentId?: number;
  ocaGroup?: string;
  pendingAmend?: unknown;
  amendError?: string;
  orderError?: string;
  orderWarning?: string;
  whyHeld?: string;
  outsideRthRequested?: boolean;
  outsideRth?: boolean;
  expectedQuantity?: number;
}

/** One position row of a broker's snapshot. */
export interface RelayPosition {
  account: string;
  conId: number;
  symbol: string;
  secType?: 'FUT' | 'STK';
  /** Long above 0. */
  quantity: number;
  entryPrice?: number;
  average?: number;
  expiry?: string;
  exchange?: string;
  openedAt?: number;
}

/** What the IBKR relay tells of the trader's accounts. A missing field is not available. */
export interface IbkrRelaySnapshot {
  connected?: boolean;
  accounts: string[];
  /** Not from the relay: the accounts that it no longer lists. What they hold is as it was last read. */
  away?: ReadonlySet<string>;
  mode?: TwsMode;
  ordersEnabled?: boolean;
  twsReadOnly?: boolean;
  positionsReady?: boolean;
  ordersReady?: boolean;
  relayVersion?: string;
  revisions?: Record<string, number | string>;
  /** The lead month that `contracts` belong to. */
  month?: string;
  contracts?: Record<string, IbkrContractRow>;
  chartMonth?: string;
  chartContracts?: Record<string, IbkrContractRow>;
  chartMicroContract?: IbkrContractRow;
  stockSymbol?: string;
  stockContract?: IbkrContractRow;
  executionQuote?: { conId: number; price: number; time: number };
  summary?: Record<string, Record<string, IbkrValueRecord>>;
  accountDetail?: IbkrAccountDetail;
  /** Not from the relay, which details one account a read: the last detail of each. */
  earlierDetails?: ReadonlyMap<string, IbkrAccountDetail>;
  pnl?: Record<string, IbkrPnl>;
  positions?: RelayPosition[];
  orders?: RelayOrder[];
  protectedPositions?: {
    account: string;
    conId: number;
    quantity: number;
    entryPrice: number;
    stop: number | null;
    target: number | null;
    workingLimits?: boolean;
  }[];
  protectedAddAdjustments?: {
    account: string;
    conId: number;
    state: 'pending' | 'adjusting' | 'review' | 'confirmed';
    quantity: number;
    message?: string;
  }[];
  /** What the relay can do with orders. */
  entryBrackets?: boolean;
  multiEntryBrackets?: boolean;
  ideaBrackets?: boolean;
  positionBrackets?: boolean;
  protectionUpdates?: boolean;
  orderChanges?: boolean;
  protectedAdd?: boolean;
  protectedAddRebase?: boolean;
  protectedAddSingleLeg?: boolean;
  protectedLimitAdd?: boolean;
}

/** TWS names the account: what the snapshot tells of it is news. */
export const isListed = (snapshot: IbkrRelaySnapshot | undefined, account: string): boolean =>
  snapshot?.connected === true && snapshot.accounts.includes(account) && !snapshot.away?.has(account);

const endedOrders = new Set([
  'Filled',
  'Cancelled',
  'ApiCancelled',
  'Annulé',
  'Inactive',
  'Absent des ordres ouverts TWS',
]);

/** Whether the status of an order says that it no longer works. */
export const isEndedOrder = (status: string): boolean =>
  endedOrders.has(status) || status.startsWith('Erreur IBKR');

/** Whether an order row is a working order. */
export function pendingIbkrOrder({ preview, status }: Pick<RelayOrder, 'preview' | 'status'>): boolean {
  return !preview && !isEndedOrder(status);
}

/** The name of a contract, as the relay's lists give it to its id. */
export function contractSymbol(snapshot: IbkrRelaySnapshot | undefined, conId: number): string {
  const { contracts, chartContracts, positions = [], orders = [] } = snapshot ?? {};
  const listed = [contracts, chartContracts].flatMap(rows => Object.values(rows ?? {}));
  return [...listed, ...positions, ...orders].find(row => row.conId === conId)?.symbol || 'contrat sans nom';
}

/** The NQ and MNQ futures of the lead month. */
export const leadContracts = (
  snapshot: IbkrRelaySnapshot | undefined,
  now = Date.now(),
): IbkrContractRow[] =>
  snapshot?.month === leadIndexMonth(now) ? Object.values(snapshot.contracts ?? {}) : [];

/** The relay's contract of a stock or fund on the chart. */
export const relayStock = (snapshot: IbkrRelaySnapshot | undefined, symbol: string | undefined) =>
  snapshot?.stockSymbol === symbol && sameIbkrEquity(symbol, snapshot?.stockContract)
    ? snapshot?.stockContract
    : undefined;

/** The relay's contract of a future on the chart. */
export function relayFuture(
  snapshot: IbkrRelaySnapshot | undefined,
  symbol: string,
  now = Date.now(),
): IbkrContractRow | undefined {
  if (!snapshot) return undefined;
  const { chartMicroContract: micro, chartMonth } = snapshot;
  if (ibkrDatedMicroRoot(symbol)) return sameIbkrMicroFuture(symbol, micro) ? micro : undefined;
  const wanted = ibkrFutureMonth(symbol, now);
  const rows = wanted && wanted === chartMonth ? snapshot.chartContracts : leadContracts(snapshot, now);
  return Object.values(rows ?? {}).find(row => sameIbkrFuture(symbol, row));
}
