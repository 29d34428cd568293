import type { VenueOrder, VenuePosition } from '../venue/types';

/** An order as the relay lists it. */
export interface RithmicOrderRow {
  id: string;
  symbol: string;
  /** 1 buy, 2 sell, 3 sell short. */
  side: number;
  /** 1 limit, 2 market, 3 stop limit, 4 stop market. */
  type?: number;
  trail?: boolean;
  quantity?: number;
  remaining?: number;
  filled?: number;
  price?: number;
  trigger?: number;
  protection?: boolean;
  time?: number;
  /** These two come with the history only. */
  status?: string;
  execution?: number;
}

/** A position as the relay lists it; a short is below 0. */
export interface RithmicPositionRow {
  symbol: string;
  quantity: number;
  price?: number;
  pnl?: number;
}

/** One fill. */
export interface RithmicFillRow {
  id: string;
  time: number;
  side: number;
  symbol: string;
  quantity: number;
  price: number;
}

/** An account's money in its own currency; `minimum` is the balance that ends it. */
export type RithmicBalances = Partial<
  Record<'balance' | 'daily' | 'open' | 'minimum' | 'buyingPower', number>
>;

/** What the relay tells of an account. A missing list is not available. */
export interface RithmicAccountReply {
  positions: RithmicPositionRow[];
  orders: RithmicOrderRow[];
  balances: RithmicBalances;
  entryBrackets: boolean;
}

/** An order as the relay takes it. */
export interface RithmicOrderRequest {
  symbol: string;
  side: 'BUY' | 'SELL';
  type: 'MARKET' | 'LIMIT' | 'STOP' | 'STOP_LIMIT' | 'TRAIL';
  quantity: number;
  price?: number;
  trigger?: number;
  trailTicks?: number;
  targetTicks?: number;
  stopTicks?: number;
  entryBrackets?: { quantity: number; targetTicks?: number; stopTicks?: number }[];
  /** It is the exit of the position of `positionQuantity`. */
  protect?: boolean;
  positionQuantity?: number;
  /** A strategy sends it. */
  auto?: boolean;
}

/** What can be asked of an account. */
export type RithmicAction =
  'order' | 'cancel' | 'cancel-contract' | 'modify' | 'flat' | 'flat-protected' | 'reverse';

/** A working order in the form that the chart knows, with the relay's own row. */
export interface RithmicOrder extends VenueOrder {
  id: string;
  conId: string;
  row: RithmicOrderRow;
}

/** A position in the form that the chart knows. */
export interface RithmicPosition extends VenuePosition {
  conId: string;
  pnl?: number;
}

const quarterly = /^(M?NQ[HMUZ])\d?(\d)$/;

/** The text itself when it names a quarterly NQ or MNQ. */
export const rithmicSymbol = (value: string | undefined): string | undefined =>
  quarterly.test(value ?? '') ? value : undefined;

/** A symbol with one digit for its year: the identity under which the chart's NQZ5 and a relay's NQZ25 meet. */
export const rithmicExpiry = (value: string | undefined): string | undefined =>
  rithmicSymbol(value)?.replace(quarterly, '$1$2');

/** The order type of a relay's code. */
export const rithmicOrderType = (code: number | undefined): VenueOrder['type'] | undefined =>
  (['LMT', 'MKT', 'STP LMT', 'STP'] as const)[(code ?? 0) - 1];

/** The side of a relay's code. */
export const rithmicSide = (code: number): VenueOrder['side'] | undefined =>
  (['BUY', 'SELL', 'SELL'] as const)[code - 1];

/** What the words of a status tell, in French or in English, beside the order's quantities. */
export function rithmicStatus(text = ''): 'cancelled' | 'cancelling' | 'refused' | undefined {
  const isRefusal = /reject|rejet|refus/i.test(text);
  if (!/cancel|annul/i.test(text)) return isRefusal ? 'refused' : undefined;
  if (/cancell?ed|annul[ée]/i.test(text)) return 'cancelled';
  // Only its cancellation was refused: the order works as before.
  if (isRefusal) return undefined;
  return /pending|request|cancell?ing|attente|demand|cours/i.test(text) ? 'cancelling' : 'cancelled';
}

const contractOf = (account: string, symbol: string) =>
  ({ account, symbol, conId: rithmicExpiry(symbol) ?? symbol, secType: 'FUT' }) as const;

/** A listed order of an account. */
export function toOrder(account: string, row: RithmicOrderRow): RithmicOrder {
  const { id, remaining, filled, protection, trail } = row;
  const type = trail ? 'TRAIL' : (rithmicOrderType(row.type) ?? 'MKT');
  return {
    ...contractOf(account, row.symbol),
    id,
    type,
    remaining,
    filled,
    protection,
    row,
    side: rithmicSide(row.side) ?? 'SELL',
    status: 'Submitted',
    created: row.time,
    quantity: row.quantity || (remaining ?? 0),
    displayPrice: row.trigger || row.price,
    limitPrice: type === 'STP LMT' ? row.price : undefined,
    owned: true,
    modifiable: type !== 'TRAIL' && type !== 'MKT',
  };
}

/** A listed position; it keeps the time of its first sighting while it stays on its side. */
export function toPosition(
  account: string,
  { symbol, quantity, price, pnl }: RithmicPositionRow,
  before: readonly RithmicPosition[],
  now: number,
): RithmicPosition {
  const contract = contractOf(account, symbol);
  const same = before.find(known => known.conId === contract.conId && known.quantity * quantity > 0);
  return { ...contract, quantity, pnl, entryPrice: price, openedAt: same?.openedAt ?? now };
}
