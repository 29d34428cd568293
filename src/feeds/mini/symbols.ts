import { equityConId } from '../relays/ibkr-equities';

/** The micro futures of the mini charts, with the roots under which Finviz knows their markets. */
export const finvizFuturesSymbols: Readonly<Record<string, string>> = Object.freeze({
  MES: 'ES',
  MYM: 'YM',
  MGC: 'GC',
  MCL: 'CL',
});

/** The unit of days, in minutes. */
export const dailyMinutes = 1440;

/** Whether a symbol of the mini charts is a future; every other one is a stock. */
export const isFuture = (symbol: string): boolean =>
  symbol === 'MNQ' || Object.hasOwn(finvizFuturesSymbols, symbol);

/** Whether the providers may stand in for IBKR; they never do for the traded contract. */
export const supportsAlternateFeed = (symbol: string): boolean => symbol !== 'MNQ';

/** Whether a symbol is one of IBKR's stocks on a unit below the day. */
export const isIntradayStock = (symbol: string, width: number | undefined = 0): boolean =>
  equityConId(symbol) !== undefined && width > 0 && width < dailyMinutes;
