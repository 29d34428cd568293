/*
 * Asks several routes for a price at one fixed moment and expects the same number from each. The
 * futures are compared between the relay and the tape behind the contract catalogue, Apple between
 * the relay, two exports, the quotes and the candles. All of them get the same `now`, since a
 * later one could see a newer trade.
 */
import { expect, test } from 'vitest';
import { minute } from '../../src/market-time/time/clock';
import { newYorkTime } from '../clock';
import { eliteCandles } from '../providers/finviz-charts';
import { screenerExport } from '../providers/finviz-export';
import { dailyExport } from '../providers/finviz-prices';
import { createInstruments } from '../relays/instruments';
import { nasdaqQuotes } from '../relays/quotes';
import { createWorld } from '../world';

const at = '2026-03-06T11:07';
const now = newYorkTime(at) + 20_000;
const world = createWorld({ at });
const relay = createInstruments(world);
/**
 * The newest trade of the last minute; a minute without a trade would throw here.
 */
const lastOnRelay = (symbol: string) =>
  relay(symbol)!
    .trades(now - minute, now)
    .at(-1)!.price;

test.each(['MES', 'MYM', 'MGC', 'MCL'])(
  '%s has one expiry and one price at the relay and in the catalogue',
  root => {
    const { id, name } = world.contracts.available.find(
      one => one.activeContract && one.name.startsWith(root),
    )!;
    const instrument = world.contracts.instrument(id)!;
    expect([relay(root)!.contract, lastOnRelay(root)]).toEqual([
      name,
      instrument.tape!.last(instrument, now).price,
    ]);
  },
);

test('a stock has one price and one previous close on every route', () => {
  const screened = screenerExport(new URLSearchParams('t=AAPL&c=65,81'), now)
    .split('\r\n')[1]
    .split(',')
    .map(Number);
  // The fifth field of a row is its close; the header becomes NaN and is never compared.
  const exported = dailyExport('AAPL', now)
    .split('\r\n')
    .map(row => Number(row.split(',')[4]));
  // The end is exclusive, so `now + 1` lets in a trade at `now` itself.
  const days = relay('AAPL')!.bars({ days: 1 }, 0, now + 1, 2);
  const quote = nasdaqQuotes(now).AAPL;
  const price = lastOnRelay('AAPL');
  expect([screened[0], exported.at(-1), days[1].c, quote.price]).toEqual([price, price, price, price]);
  expect(JSON.parse(eliteCandles('AAPL', 'i1', now)).close.at(-1)).toBe(price);
  expect([screened[1], exported.at(-2)]).toEqual([days[0].c, days[0].c]);
});
