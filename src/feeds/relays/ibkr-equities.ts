import { ndxConstituents } from '../../market-time/nasdaq-roster';
import type { Contract } from '../types';

/** IBKR's contract ids of the funds and stocks that it charts. */
export const ibkrEquityConIds: Readonly<Record<string, number>> = Object.freeze({
  QQQ: 320227571,
  TQQQ: 72539702,
  AAPL: 265598,
  MSFT: 272093,
  NVDA: 4815747,
  AMZN: 3691937,
  SPCX: 890493863,
  GOOGL: 208813719,
  GOOG: 208813720,
  AVGO: 313130367,
  META: 107113386,
  TSLA: 76792991,
});

const funds: Readonly<Record<string, string>> = { QQQ: 'Invesco QQQ', TQQQ: 'ProShares UltraPro QQQ' };

/** The symbols of these funds and stocks, the funds first. */
export const ibkrEquitySymbols: readonly string[] = Object.freeze(Object.keys(ibkrEquityConIds));

/** The two Nasdaq-100 funds and the ten heaviest stocks, as instruments of the chart. */
export const ibkrEquityAssets: readonly Contract[] = Object.freeze(
  ibkrEquitySymbols.map((symbol): Contract => {
    const id = `IBKR.STK.${symbol}`;
    return Object.freeze({
      id,
      symbolId: id,
      name: symbol,
      description: funds[symbol] ?? ndxConstituents.find(([member]) => member === symbol)?.[1],
      kind: funds[symbol] ? 'etf' : 'stock',
      secType: 'STK',
      exchange: 'SMART',
      primaryExchange: 'NASDAQ',
      currency: 'USD',
      conId: ibkrEquityConIds[symbol],
      tickSize: 0.01,
      tickValue: 0.01,
      activeContract: true,
    });
  }),
);

/** The contract id of a fund or stock of the list. */
export const equityConId = (symbol: string): number | undefined =>
  Object.hasOwn(ibkrEquityConIds, symbol) ? ibkrEquityConIds[symbol] : undefined;

/** The fund or stock of an asset id. */
export function ibkrEquityAsset(id: string): Contract | undefined {
  return ibkrEquityAssets.find(asset => asset.id === id);
}

/** Whether a contract is one of these funds and stocks. */
export function isIbkrEquity(contract: Contract | undefined): contract is Contract {
  return contract?.secType === 'STK' && ibkrEquityAsset(contract.id)?.name === contract.name;
}
