/*
 * Turns a symbol into an instrument: its contract data, and functions that read its trades and
 * bars in the same way for futures and stocks. The symbol is tried as a dated future on the index,
 * then as a stock, then as a micro, and the first match wins; without one the result is undefined.
 * Futures read the tape of their contract, or the shared tape if it has none. Stocks read the
 * prices of the company, cut to the extended session. The trading hours are worked out separately,
 * by date, from the cash close.
 */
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
import { stockOf } from '../providers/finviz-companies';
import type { ServiceWorld } from '../world';

/** One instrument as the relays chart it: with the prices that every other route tells. */
export interface RelayInstrument {
  /** The dated contract, or the stock. */
  contract: string;
  conId: number;
  tickSize: number;
  multiplier?: number;
  exchange: string;
  kind: 'index' | 'micro' | 'stock';
  /** What a future reads off the tape. */
  source?: Instrument;
  trades(after: number, until: number): TapeTrade[];
  bars(length: BarLength, from: number, until: number, limit: number): TapeBar[];
}

const dayUnit = { key: '1d' };

/** The same number for the same text, in the range of IBKR's ids. */
const idOf = (text: string) =>
  [...text].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 900_000_000, 7) + 1;

/** Finds what the relays know under a symbol. */
export function createInstruments({
  tape,
  clock,
  contracts,
}: Pick<ServiceWorld, 'tape' | 'clock' | 'contracts'>) {
  function pricesOf(instrument: Instrument): Pick<RelayInstrument, 'source' | 'trades' | 'bars'> {
    const market = instrument.tape ?? tape;
    return {
      source: instrument,
      trades: (after, until) => market.trades(instrument, after, until),
      bars: (length, from, until, limit) => market.bars(instrument, length, from, until, limit),
    };
  }

  function index(symbol: string): RelayInstrument | undefined {
    const [, root, letter, digits] = /^(M?NQ)([HMUZ])(\d{1,2})$/.exec(symbol) ?? [];
    if (!root) return undefined;
    const year = nearestYear(digits, new Date(clock.now()).getUTCFullYear());
    const code = root === 'NQ' ? 'ENQ' : 'MNQ';
    // With 2025 as the year, NQZ5 looks for CON.F.US.ENQ.Z25. The id below is made from the name
    // found, not from the symbol as it was typed.
    const found = contracts.find(`CON.F.US.${code}.${letter}${String(year % 100).padStart(2, '0')}`);
    const instrument: Instrument | undefined = found && contracts.instrument(found.id);
    if (!found || !instrument) return undefined;
    return {
      contract: symbol,
      conId: idOf(found.name),
      tickSize: 0.25,
      exchange: 'CME',
      kind: 'index',
      ...pricesOf(instrument),
    };
  }

  function micro(symbol: string): RelayInstrument | undefined {
    const root = ibkrDatedMicroRoot(symbol) ?? symbol.replace(/^NNQ.*/, 'NNQ');
    const asset = ibkrMicroChartAsset(`IBKR.FUT.${root}`);
    if (!asset) return undefined;
    // The catalogue doesn't list the smallest future on the index.
    const symbolId = `F.US.${root === 'NNQ' ? 'MNQ' : root}`;
    const lead = contracts.available.find(one => one.activeContract && one.symbolId === symbolId)!;
    // A bare root takes its month from the active contract: NNQ becomes NNQZ5 while MNQZ5 is
    // active. A dated symbol keeps its own name, and its id follows from that name, but the prices
    // are read from the active contract in both cases.
    const contract = symbol === root ? root + lead.name.slice(3) : symbol;
    const { tickSize, multiplier, exchange } = asset;
    const about = { contract, conId: idOf(contract), tickSize, multiplier, exchange: exchange! };
    return { ...about, kind: 'micro', ...pricesOf(contracts.instrument(lead.id)!) };
  }

  function stock(symbol: string): RelayInstrument | undefined {
    const conId = equityConId(symbol);
    const prices = stockOf(symbol);
    if (conId === undefined || !prices) return undefined;
    const isOpen = ({ time }: { time: number }) => ibkrEquityExtendedBounds(dayUnit, time) !== undefined;
    return {
      contract: symbol,
      conId,
      tickSize: 0.01,
      exchange: 'SMART',
      kind: 'stock',
      trades: (after, until) => prices.trades(after, until).filter(isOpen),
      // Bars shorter than a day are dropped if their time is outside the extended session; day
      // bars aren't tested. The limit applies before this filter, so fewer bars than the limit can
      // come back even when older ones exist.
      bars: (length, from, until, limit) =>
        prices.bars(length, from, until, limit).filter(bar => 'days' in length || isOpen(bar)),
    };
  }

  // The order decides the kind: a listed MNQZ5 is found as 'index' before the micros are tried. A
  // bare MNQ has no month, so it can't match there.
  return (symbol: string): RelayInstrument | undefined => index(symbol) ?? stock(symbol) ?? micro(symbol);
}

/** The trading hours of stocks around a time, as the broker lists them by date. */
export function stockHours(now: number) {
  const today = newYorkDate(now);
  const regularHours: Record<string, [number, number][]> = {};
  const extendedHours: Record<string, [number, number][]> = {};
  for (let date = today - 10 * calendarDay; date <= today + 5 * calendarDay; date += calendarDay) {
    // Times are minutes of the New York day. A close at 960 (16:00) gives 570 to 960 and 240 to
    // 1200; an early one at 780 gives 570 to 780 and 240 to 1020. A day without a close keeps its
    // key with an empty list.
    const close = nyCashClose(dateText(date), date);
    regularHours[hoursKey(date)] = close ? [[570, close]] : [];
    extendedHours[hoursKey(date)] = close ? [[240, close + 240]] : [];
  }
  return { regularHours, extendedHours };
}

/** Whether a stock trades in its regular session at a time. */
export const isRegular = (time: number): boolean => ibkrEquityBounds(dayUnit, time) !== undefined;
