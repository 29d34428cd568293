/*
 * Feeds a made-up screener page to the parser and checks which tickers survive, then checks that a
 * page without the data script throws.
 */
import { expect, test } from 'vitest';
import { parseFinvizMiniStocks } from './mini-charts';

test('the screener gives the sound prices of the asked stocks, and nothing without its data', () => {
  // MSFT drops out for its price of 0, IBM because nobody asked for it.
  const rows = Object.entries({ AAPL: 201.5, MSFT: 0, IBM: 3 }).map(([ticker, price]) => ({
    text: { ticker },
    numbers: { price },
  }));
  const page = `<script type="application/json" data-ssr-props>${JSON.stringify({ data: { rows } })}</script>`;
  expect([...parseFinvizMiniStocks(page, ['AAPL', 'MSFT'])]).toEqual([['AAPL', 201.5]]);
  expect(() => parseFinvizMiniStocks('<p>Login</p>', ['AAPL'])).toThrow(
    'Mini-graphique Finviz indisponible.',
  );
});
