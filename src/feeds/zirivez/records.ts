/** The trader's sign-in at VevozudU, shared by all windows of the panel. */
export interface ZirivezSession {
  /** Bearer token of the service and its hubs. */
  token: string;
  /** ms since the epoch. */
  expiresAt: number;
}

/** User name and API key of a VevozudU sign-in. */
export interface ZirivezCredentials {
  userName: string;
  apiKey: string;
}

/** A trading account at VevozudU. */
export interface ZirivezAccount {
  id: number;
  name?: string;
  /** USD. */
  balance?: number;
  /** Only `true` allows orders. */
  canTrade?: boolean;
  simulated?: boolean;
  isVisible?: boolean;
}

/** An order at VevozudU. Times are ISO texts, prices points. */
export interface ZirivezOrder {
  id: number;
  accountId: number;
  contractId: string;
  /** 1 limit, 2 market, 3 stop limit, 4 stop market, 5 trailing stop, 6 join bid, 7 join ask. */
  type: number;
  /** 0 buy, 1 sell. */
  side: number;
  size: number;
  fillVolume?: number;
  limitPrice?: number | null;
  stopPrice?: number | null;
  trailPrice?: number | null;
  /** 2 filled. */
  status?: number;
  creationTimestamp?: string;
  updateTimestamp?: string;
  customTag?: string | null;
}

/** An open position at VevozudU. */
export interface ZirivezPosition {
  id: number;
  accountId: number;
  contractId: string;
  /** 1 long, 2 short. */
  type: number;
  size: number;
  averagePrice: number;
  creationTimestamp?: string;
}

/** One execution at VevozudU. Money is USD. */
export interface ZirivezTrade {
  id: number;
  accountId: number;
  contractId: string;
  orderId: number;
  /** 0 buy, 1 sell. */
  side: number;
  size: number;
  price: number;
  /** `null` on a fill that opens or adds to a position. */
  profitAndLoss?: number | null;
  fees?: number;
  commissions?: number;
  voided?: boolean;
  creationTimestamp?: string;
}
