import { ndxConstituents } from '../../src/market-time/nasdaq-roster';
import {
  calendarDay,
  inNewYork,
  isWeekend,
  newYorkDate,
  sessionClock,
} from '../../src/market-time/time/clock';
import { createStock, type Stock, type StockDay } from '../market/stocks';
import { Random } from '../random';
import { type Result, resultsOf } from './results';

/** A stock as the simulated screener knows it. */
export interface Company {
  place: number;
  symbol: string;
  name: string;
  sector: string;
  industry: string;
  weight: number;
  /** The price that it moves around, in dollars. */
  level: number;
  /** Dividend a share and quarter; 0 for none. */
  dividend: number;
}

const sectors: [sector: string, industry: string, symbols: string][] = [
  [
    'Communication Services',
    'Internet Content & Information',
    'GOOG GOOGL META NFLX CMCSA TMUS TTWO DASH NBIS',
  ],
  ['Consumer Cyclical', 'Specialty Retail', 'AMZN TSLA ABNB BKNG MAR MELI ORLY ROST SBUX PDD'],
  ['Consumer Defensive', 'Packaged Foods', 'COST CCEP KDP MDLZ MNST PEP WMT'],
  ['Healthcare', 'Biotechnology', 'ALNY AMGN DXCM GEHC GILD IDXX ISRG MRNA REGN VRTX'],
  [
    'Industrials',
    'Specialty Industrial Machinery',
    'ADP AXON CPRT CSX CTAS FAST FER HON HONA ODFL PAYX PCAR RKLB SPCX TRI',
  ],
  ['Utilities', 'Utilities - Regulated Electric', 'AEP CEG EXC XEL'],
  ['Energy', 'Oil & Gas E&P', 'BKR FANG'],
  ['Basic Materials', 'Specialty Chemicals', 'LIN'],
  ['Financial', 'Credit Services', 'PYPL'],
];

/** The companies of the index. */
export const companies: Company[] = ndxConstituents.map(([symbol, name, weight], place) => {
  const random = new Random(41, place);
  const level = Math.round(40 * 14 ** random.next());
  const pays = random.next() < 0.55;
  const [sector, industry] = sectors.find(([, , symbols]) => symbols.split(' ').includes(symbol)) ?? [
    'Technology',
    'Software - Infrastructure',
  ];
  const dividend = pays ? Math.max(0.02, Math.round(level * random.next() * 0.6) / 100) : 0;
  return { place, symbol, name, sector, industry, weight, level, dividend };
});

/** The two funds that stand for the VIX and the dollar. */
export const funds: Company[] = [
  ['VIXY', 'VIX SHORT-TERM FUTURES FUND', 48],
  ['UUP', 'US DOLLAR INDEX BULLISH FUND', 28],
].map(([symbol, name, level], index) => ({
  place: 200 + index,
  symbol: String(symbol),
  name: String(name),
  sector: 'Financial',
  industry: 'Exchange Traded Fund',
  weight: 0.01,
  level: Number(level),
  dividend: 0,
}));

/** The funds on the index itself, which only the relays chart. */
const indexFunds = [
  { symbol: 'QQQ', place: 300, level: 549 },
  { symbol: 'TQQQ', place: 301, level: 103 },
];

/** How closely the funds go with the index. */
const shares: Record<string, number> = { QQQ: 1, TQQQ: 1, VIXY: -0.75, UUP: -0.2 };
const usualShare = 0.6;

const stocks = new Map<string, Stock>();

/** The prices of a company or a fund; nothing for an unknown symbol. */
export function stockOf(symbol: string): Stock | undefined {
  if (!stocks.has(symbol)) {
    const found = [...companies, ...funds, ...indexFunds].find(one => one.symbol === symbol);
    if (found) stocks.set(symbol, createStock({ ...found, share: shares[symbol] ?? usualShare }));
  }
  return stocks.get(symbol);
}

/** Prices move during the session of the stock market and stand still outside it. */
export const dayOf = ({ symbol }: Company, now: number): StockDay => stockOf(symbol)!.day(now);

/** One result with the time at which it is published. */
export interface TimedResult extends Result {
  at: number;
}

/** The results of a company between two dates. */
export function timedResults({ place }: Company, start: number, end: number): TimedResult[] {
  return resultsOf(place, start, end).map(result => ({
    ...result,
    at: inNewYork(
      result.date,
      result.time === 'pre-market' ? 7 * 60 + (place % 4) * 15 : 16 * 60 + 1 + (place % 7),
    ),
  }));
}

/** The ex-dates of a company between two dates. */
export function exDates({ place, dividend }: Company, start: number, end: number): number[] {
  const dates: number[] = [];
  if (!dividend) return dates;
  for (let date = Date.UTC(2023, 1, 6) + (place % 60) * calendarDay; date <= end; date += 91 * calendarDay) {
    const open = isWeekend(date) ? date + 2 * calendarDay : date;
    if (open >= start && open <= end) dates.push(open);
  }
  return dates;
}

/** The step of an analyst. */
export interface Rating {
  date: number;
  action: string;
  firm: string;
  grades: string[];
  targets: number[];
}

const firms = [
  'Harrow & Finch',
  'Northgate Research',
  'Bellweather',
  'Corwen Partners',
  'Solace Capital',
  'Tidemark',
];
const ladder = ['Sell', 'Underperform', 'Hold', 'Outperform', 'Buy'];

/** What analysts have said of a company in the last two months, the newest first. */
export function ratingsOf({ place, level }: Company, now: number): Rating[] {
  const today = newYorkDate(now);
  const ratings: Rating[] = [];
  for (let back = 0; back < 60; back++) {
    const date = today - back * calendarDay;
    const random = new Random(47, place, date / calendarDay);
    if (isWeekend(date) || random.next() > 0.12) continue;
    const from = Math.floor(random.next() * 5);
    const to = Math.max(0, Math.min(4, from + Math.round(random.normal())));
    const target = Math.round(level * (1 + 0.2 * random.next()));
    const action = to > from ? 'Upgrade' : to < from ? 'Downgrade' : 'Reiterated';
    const earlier = Math.round(target * (1 - 0.06 * random.normal()));
    ratings.push({
      date,
      action,
      firm: firms[Math.floor(random.next() * firms.length)],
      grades: from === to ? [ladder[to]] : [ladder[from], ladder[to]],
      targets: earlier === target ? [target] : [earlier, target],
    });
  }
  return ratings;
}

/** The English date of a New York day, such as "Mar-06-26". */
export function shortEnglishDate(date: number): string {
  return new Date(date).toUTCString().replace(/^\w+, (\d\d) (\w+) \d\d(\d\d).*$/, '$2-$1-$3');
}

/** The New York clock as the pages write it, such as "04:05PM". */
export function englishClock(time: number): string {
  const { minute } = sessionClock(time);
  const hour = Math.floor(minute / 60);
  const two = (value: number) => String(value).padStart(2, '0');
  return `${two(hour % 12 || 12)}:${two(minute % 60)}${hour < 12 ? 'AM' : 'PM'}`;
}
