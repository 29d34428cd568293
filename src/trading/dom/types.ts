import type { MarketState } from '../../feeds/types';
import type { Side } from '../sides';
import type { ReplayNetPnl } from '../simulated/types';

/** A working order of the trader, as a route hands it to the ladder. */
export interface OwnOrder {
  id: number | string;
  side: Side;
  /** Where it works; an order without a price has no row. */
  price: number | null | undefined;
  /** What remains to be filled. */
  quantity: number;
  canCancel: boolean;
  /** Placed by another program. */
  external?: boolean;
}

/** One price of the ladder. */
export interface DomRow {
  tick: number;
  price: number;
  volume?: number;
  /** Part of the volume is spread from history bars. */
  estimatedVolume: boolean;
  labels: string[];
  last: boolean;
  bidDepth?: number;
  askDepth?: number;
  /** Remaining quantity of the trader's orders on each side. */
  buy?: number;
  sell?: number;
  ownOrders: OwnOrder[];
}

/** The book as a VevozudU page shows it, by tick. */
export type NativeRows = ReadonlyMap<
  number,
  { bid?: number | null; ask?: number | null; volume?: number | null }
>;

/** What a click on a price can place. */
export type PriceOrderType = 'limit' | 'stop-market';

/** The account that the ladder trades, at one moment. A click asks for it anew and acts on the new one. */
export interface LadderContext {
  /** Names the account and the instrument: a click counts only while it is the one that was drawn. */
  key: string;
  canPlace: boolean;
  /** Why no price can be placed, where the trader can do something about it. */
  unavailable?: string;
  /** What an empty sell button shows in place of "+". */
  sellMark?: string;
  orders: OwnOrder[];
  /** Absent when flat or not known. The quantity is negative when short. */
  position?: { average?: number; quantity?: number };
  /** Places the quantity of the route's ticket. The route checks, confirms and tells the outcome. */
  place(side: Side, type: PriceOrderType, price: number, event: Event): void;
  /** `order` is one of this context's `orders`. */
  cancel(order: OwnOrder, event: Event): void;
}

/** A way from the ladder to an account: a broker, or the replay. */
export interface LadderRoute {
  /** Of the routes that have a context, the one with the lowest rank trades. */
  rank: number;
  /** Nothing while this route has no account for the shown market. */
  context(market: MarketState): LadderContext | undefined;
  /** Draws the route's ticket at each redraw, or hides it while the route is not `active`. */
  drawTicket(active: boolean, last: number | undefined): void;
  /** The ladder has just been opened. */
  opened?(): void;
}

/** The ranks of the known routes. */
export const routeRank = { replay: 10, relay: 20, zirivez: 30 } as const;

/** What the replay ticket shows of the simulated account. */
export interface ReplayLadderAccount
  extends Pick<ReplayNetPnl, 'quantity' | 'average' | 'openNet' | 'daily' | 'usd'> {
  bracketEnabled: boolean;
  /** The pending orders, each at its active limit, else at its stop. */
  orders: Pick<OwnOrder, 'id' | 'side' | 'price' | 'quantity'>[];
}

/** The replay as the ladder trades it. The texts that come back are shown in the ticket. */
export interface ReplayLadder {
  /** Nothing while no replay runs. */
  account(): ReplayLadderAccount | undefined;
  place(side: Side, type: PriceOrderType | 'market', quantity: number, limit?: number, stop?: number): string;
  action(action: 'close' | 'reverse' | 'cancel' | 'flatten'): string;
  bracket(enabled: boolean): string;
  cancel(orderId: OwnOrder['id']): void;
  /** The ladder has moved into its own window, or back. */
  onWindowChange(): void;
}
