/*
 * Draws the charts and prices that Finviz shows, for subscribers and for the public site. Stock
 * candles come from stockOf through sessionBars, futures from the tape of the active contract
 * through futureBars, and `candles` writes both in the site's form. Subscribers get data up to the
 * present unless a fault says otherwise; the public functions stop 15 minutes earlier.
 */
import { finvizFuturesSymbols } from '../../src/feeds/mini/symbols';
import { calendarDay, minute } from '../../src/market-time/time/clock';
import { finvizTimeframes } from '../../src/providers/finviz/candles';
import { sessionBars, sessionReach } from '../market/session-bars';
import type { TapeBar } from '../market/tape';
import type { MiniChartFaults } from '../switches/mini-charts';
import type { ServiceWorld } from '../world';
import { stockOf } from './finviz-companies';
import { candles } from './finviz-prices';

/** The public site is late. */
const publicDelay = 15 * minute;

/**
 * Looks up the minutes by the site's code, against the direction of the map; undefined for an
 * unknown code.
 */
const minutesOf = (timeframe: string) => [...finvizTimeframes].find(([, code]) => code === timeframe)?.[0];

/** The candles of a stock over some days, with the hours around its session, as subscribers get them. */
export function eliteCandles(
  ticker: string,
  timeframe: string,
  now: number,
  fault: MiniChartFaults['elite'] = 'live',
): string {
  const [stock, minutes] = [stockOf(ticker), minutesOf(timeframe)];
  if (!stock || !minutes) return candles(ticker, timeframe, []);
  // `live` takes in the present millisecond, and `short` leaves out the running minute: at
  // 10:05:30 it stops at 10:05:00. The start of the window is counted back from here and moves
  // along.
  const until = { live: now + 1, delayed: now - publicDelay, short: now - (now % minute) }[fault];
  const bars = sessionBars(stock, {
    minutes,
    extended: true,
    from: until - sessionReach(minutes, 120),
    until,
  });
  return candles(ticker, timeframe, bars, { delayed: fault === 'delayed' });
}

function futureBars(
  { contracts, tape }: ServiceWorld,
  root: string,
  minutes: number,
  now: number,
  most: number,
) {
  // The map leads from micro symbol to the site's ticker, so the ticker is searched among the
  // values. Without an active contract for the symbol the result is empty.
  const symbol = Object.keys(finvizFuturesSymbols).find(micro => finvizFuturesSymbols[micro] === root);
  const lead = contracts.available.find(one => one.activeContract && one.symbolId === `F.US.${symbol}`);
  const instrument = lead && contracts.instrument(lead.id);
  if (!instrument) return [] as TapeBar[];
  const until = now - publicDelay;
  // A tape of the instrument's own goes before the world's shared one.
  return (instrument.tape ?? tape).bars(
    instrument,
    { ms: minutes * minute },
    until - 30 * calendarDay,
    until,
    most,
  );
}

/** The candles of a futures market on the public site. */
export function futureCandles(world: ServiceWorld, root: string, timeframe: string, now: number): string {
  const minutes = minutesOf(timeframe);
  // Shorter candles allow more of them: 5 minutes give 1440, an hour gives the minimum of 300. One
  // minute would give 7200, which the next line cuts to 3000.
  const most = minutes && Math.max(300, 7200 / minutes);
  return candles(root, timeframe, most ? futureBars(world, root, minutes, now, Math.min(most, 3000)) : []);
}

/** The last prices of the futures markets on the public site. */
export function futurePrices(world: ServiceWorld, now: number): string {
  // One bar of one minute is enough for the last price. Without a bar `last` is undefined and
  // JSON.stringify leaves it out, while the ticker stays.
  const markets = Object.values(finvizFuturesSymbols).map(ticker => [
    ticker,
    { ticker, last: futureBars(world, ticker, 1, now, 1).at(-1)?.c },
  ]);
  return JSON.stringify(Object.fromEntries(markets));
}

/** The page of the public screener, whose rows stand in a script. */
export function screenerPage(tickers: readonly string[], now: number): string {
  // A ticker without a stock or a price gets no row.
  const rows = tickers.flatMap(ticker => {
    const price = stockOf(ticker)?.day(now - publicDelay).price;
    return price ? { text: { ticker }, numbers: { price } } : [];
  });
  const props = JSON.stringify({ data: { rows } });
  return `<html><body><script type="application/json" data-ssr-props>${props}</script></body></html>`;
}
