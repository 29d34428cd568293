import { ibkrDatedMicroRoot, ibkrMicroChartAsset, nearestYear } from '../../src/feeds/relays/ibkr-contracts';
import { equityConId } from '../../src/feeds/relays/ibkr-equities';
import { nyCashClose } from '../../src/market-time/time/cash-calendar';
import { calendarDay, dateText, newYorkDate } from '../../src/market-time/time/clock';
import {
  hoursKey,
  ibkrEquityBounds,
  ibkrEquityExtendedBounds,
} from '../../src/market-time/time/equity-bounds';
import type { BarLength, Instrument, TapeBar, TapeTrade } from '../market/tape';
import { companies, dayOf } from '../providers/finviz-companies';
import type { ServiceWorld } from '../world';

/** One instrument as the relays chart it: prices of the one tape, on its own scale. */
export interface RelayInstrument {
  /** The dated contract, or the stock. */
  contract: string;
  conId: number;
  tickSize: number;
  multiplier?: number;
  exchange: string;
  kind: 'index' | 'micro' | 'stock';
  trades(after: number, until: number): TapeTrade[];
  bars(length: BarLength, from: number, until: number, limit: number): TapeBar[];
}

/** Where each market stands beside the index, and how its prices are rounded. */
const microScales: Record<string, number> = { MES: 0.272, MYM: 1.94, MGC: 0.176, MCL: 0.0029, NNQ: 1 };
const fundPrices: Record<string, number> = { QQQ: 0.0245, TQQQ: 0.0046 };
const dayUnit = { key: '1d' };

/** The same number for the same text, in the range of IBKR's ids. */
const idOf = (text: string) =>
  [...text].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 900_000_000, 7) + 1;

/** Finds what the relays know under a symbol. */
export function createInstruments({ tape, clock, contracts }: ServiceWorld) {
  const lead = contracts.available.find(
    ({ activeContract, name }) => activeContract && name.startsWith('MNQ'),
  )!;
  const common = contracts.instrument(lead.id)!;
  const opened = clock.now();
  const level = tape.last(common, opened).price;

  function scaled(factor: number, tickSize: number, isOpen = (_: number) => true) {
    const price = (value: number) => Number((Math.round((value * factor) / tickSize) * tickSize).toFixed(2));
    return {
      trades: (after: number, until: number) =>
        tape
          .trades(common, after, until)
          .filter(({ time }) => isOpen(time))
          .map(trade => ({ ...trade, price: price(trade.price) })),
      bars: (length: BarLength, from: number, until: number, limit: number) =>
        tape
          .bars(common, length, from, until, limit)
          .filter(({ time }) => 'days' in length || isOpen(time))
          .map(({ time, o, h, l, c, v }) => ({
            time,
            o: price(o),
            h: price(h),
            l: price(l),
            c: price(c),
            v,
          })),
    };
  }

  function index(symbol: string): RelayInstrument | undefined {
    const [, root, letter, digits] = /^(M?NQ)([HMUZ])(\d{1,2})$/.exec(symbol) ?? [];
    if (!root) return undefined;
    const year = nearestYear(digits, new Date(clock.now()).getUTCFullYear());
    const code = root === 'NQ' ? 'ENQ' : 'MNQ';
    const found = contracts.find(`CON.F.US.${code}.${letter}${String(year % 100).padStart(2, '0')}`);
    const instrument: Instrument | undefined = found && contracts.instrument(found.id);
    if (!found || !instrument) return undefined;
    return {
      contract: symbol,
      conId: idOf(found.name),
      tickSize: 0.25,
      exchange: 'CME',
      kind: 'index',
      trades: (after, until) => tape.trades(instrument, after, until),
      bars: (length, from, until, limit) => tape.bars(instrument, length, from, until, limit),
    };
  }

  function micro(symbol: string): RelayInstrument | undefined {
    const root = ibkrDatedMicroRoot(symbol) ?? symbol.replace(/^NNQ.*/, 'NNQ');
    const asset = ibkrMicroChartAsset(`IBKR.FUT.${root}`);
    if (!asset) return undefined;
    const contract = symbol === root ? root + lead.name.slice(3) : symbol;
    const { tickSize, multiplier, exchange } = asset;
    const about = { contract, conId: idOf(contract), tickSize, multiplier, exchange: exchange! };
    return { ...about, kind: 'micro', ...scaled(microScales[root], tickSize) };
  }

  function stock(symbol: string): RelayInstrument | undefined {
    const conId = equityConId(symbol);
    if (conId === undefined) return undefined;
    const company = companies.find(row => row.symbol === symbol);
    const factor = company ? dayOf(company, opened).price / level : fundPrices[symbol];
    const isOpen = (time: number) => ibkrEquityExtendedBounds(dayUnit, time) !== undefined;
    const about = { contract: symbol, conId, tickSize: 0.01, exchange: 'SMART' };
    return { ...about, kind: 'stock', ...scaled(factor, 0.01, isOpen) };
  }

  return (symbol: string): RelayInstrument | undefined => index(symbol) ?? stock(symbol) ?? micro(symbol);
}

/** The trading hours of stocks around a time, as the broker lists them by date. */
export function stockHours(now: number) {
  const today = newYorkDate(now);
  const regularHours: Record<string, [number, number][]> = {};
  const extendedHours: Record<string, [number, number][]> = {};
  for (let date = today - 10 * calendarDay; date <= today + 5 * calendarDay; date += calendarDay) {
    const close = nyCashClose(dateText(date), date);
    regularHours[hoursKey(date)] = close ? [[570, close]] : [];
    extendedHours[hoursKey(date)] = close ? [[240, close + 240]] : [];
  }
  return { regularHours, extendedHours };
}

/** Whether a stock trades in its regular session at a time. */
export const isRegular = (time: number): boolean => ibkrEquityBounds(dayUnit, time) !== undefined;
