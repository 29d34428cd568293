/*
 * Gathers the Finviz loaders, the storage keys of both providers and the permission calls into the
 * one object that the mini chart feed is given. The reader of daily history is passed in, so a
 * caller can replace it.
 */
import type { MiniChartProviders } from '../../feeds/mini/types';
import { zurAzirCredentialsKey } from '../api-data/saved-credentials';
import { loadFinvizMiniCandles, loadFinvizMiniFutures, loadFinvizMiniStocks } from '../finviz/mini-charts';
import { askForFinviz, isFinvizAllowed } from '../finviz/permission';
import { loadFinvizLiveQuotes } from '../finviz/quotes';
import { finvizAccessKey } from '../finviz/settings';
import { loadFinvizStockHistory } from '../finviz/stock-history';

/** Finviz, and a reader of EODHD's days, as the providers that the mini charts fall back on. */
export function miniChartProviders(eodHistory: MiniChartProviders['eodHistory']): MiniChartProviders {
  return {
    accessKey: finvizAccessKey,
    eodhdKey: zurAzirCredentialsKey,
    isPermitted: () => isFinvizAllowed('finviz'),
    askPermission: () => askForFinviz('finviz'),
    candle: loadFinvizMiniCandles,
    stockHistory: loadFinvizStockHistory,
    eodHistory,
    futures: loadFinvizMiniFutures,
    stocks: loadFinvizMiniStocks,
    // Reduces the quotes to prices by symbol. A symbol without a quote is absent from the map, and
    // for a repeated one the last price stays.
    async eliteStocks(access, symbols, signal) {
      const { quotes } = await loadFinvizLiveQuotes(access, { symbols, signal });
      return new Map(quotes.map(({ symbol, price }) => [symbol, price]));
    },
  };
}
