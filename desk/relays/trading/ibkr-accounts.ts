import type { Book } from '../../broker/book';
import { cents } from '../../broker/matching';
import type { BookMarket } from '../../broker/types';

/** An account of TWS. The book counts in US dollars; `rate` makes the account's own currency of them. */
export interface TwsAccount {
  id: string;
  mode: 'paper' | 'live';
  currency: string;
  rate: number;
  balance: number;
}

/** The accounts of the simulated TWS. */
export const twsAccounts: readonly TwsAccount[] = [
  { id: 'DU4100112', mode: 'paper', currency: 'USD', rate: 1, balance: 98_410.22 },
  { id: 'DU4100113', mode: 'paper', currency: 'CAD', rate: 1.4, balance: 50_000 },
  { id: 'U4100112', mode: 'live', currency: 'USD', rate: 1, balance: 31_250 },
];

/** The share of the initial margin that keeps a position open. */
export const maintenanceShare = 0.9;

/** The initial margin of a holding, in US dollars. */
export function initialMargin(market: BookMarket, symbol: string, quantity: number): number {
  const share = /\d$/.test(symbol) ? 0.06 : 0.5;
  return (
    Math.abs(quantity) * Math.round(market.quote(symbol).last * market.terms(symbol)!.pointValue * share)
  );
}

/** The money of an account in its own currency. */
export function accountMoney(book: Book, { id, currency, rate }: TwsAccount) {
  const time = book.market.now();
  const own = (dollars: number) => cents(dollars * rate);
  const record = (dollars: number) => ({ value: own(dollars), currency, time });
  const [open, realized, cash] = [book.openPnl(id), book.dayResult(id), book.account(id).balance];
  const initial = book
    .positions(id)
    .reduce((sum, { symbol, quantity }) => sum + initialMargin(book.market, symbol, quantity), 0);
  const summary = {
    NetLiquidation: record(cash + open),
    TotalCashValue: record(cash),
    AvailableFunds: record(cash + open - initial),
    InitMarginReq: record(initial),
    MaintMarginReq: record(initial * maintenanceShare),
  };
  return {
    summary,
    pnl: { daily: own(open + realized), unrealized: own(open), realized: own(realized), time },
    values: {
      ...summary,
      'NetLiquidation-C': summary.NetLiquidation,
      'MaintMarginReq-C': summary.MaintMarginReq,
      'ExcessLiquidity-C': record(cash + open - initial * maintenanceShare),
    },
    pnlValues: { UnrealizedPnL: { [currency]: record(open) }, RealizedPnL: { [currency]: record(realized) } },
  };
}
