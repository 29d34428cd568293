import { nyCashClose } from '../../src/market-time/time/cash-calendar';
import {
  calendarDay,
  dateText,
  globexSession,
  inNewYork,
  minute,
  newYorkDate,
} from '../../src/market-time/time/clock';
import { type BarLength, type Instrument, Tape, type TapeBar, type TapeTrade, tick } from './tape';

/** The day of a stock as far as it has gone. */
export interface StockDay {
  price: number;
  previousClose: number;
  open: number;
  high: number;
  low: number;
  changePct: number;
  volume: number;
}

/** The prices of one stock or fund, the same for every service that tells them. */
export interface Stock {
  /** Whatever the hour: a service leaves out those that it doesn't serve. */
  trades(after: number, until: number): TapeTrade[];
  /** As the tape's. A day is its regular session, at the start of its trading day of the futures. */
  bars(length: BarLength, from: number, until: number, limit: number): TapeBar[];
  /** The regular session that runs at a time, or the last one before it. */
  day(time: number): StockDay;
}

/** What sets a stock apart. */
export interface StockTraits {
  /** Its number among all stocks. */
  place: number;
  /** The price that it moves around, in dollars. */
  level: number;
  /** How closely it goes with the index of the usual seed, from -1 to 1. */
  share: number;
}

const indexLevel = 22_400;
const opening = 9 * 60 + 30;

const closeOf = (date: number) => nyCashClose(dateText(date), date);

/** The latest date, up to this one, whose session has opened at a time. */
function openedDate(latest: number, time: number): number {
  let date = latest;
  while (closeOf(date) === undefined || inNewYork(date, opening) > time) date -= calendarDay;
  return date;
}

/** Makes a stock. It has a tape of its own, so that no two of them move alike. */
export function createStock({ place, level, share }: StockTraits): Stock {
  const tape = new Tape(1, { related: { seed: 1000 + place, share } });
  const instrument: Instrument = {
    offset: 0,
    volume: 'mnq',
    ratio: (100 * level * tick) / indexLevel,
    perPoint: 100,
  };
  const closedDays = new Map<number, TapeBar>();

  /** The session of a date, made of the trades before `until`. */
  function session(date: number, until: number): TapeBar {
    const [start, end] = [inNewYork(date, opening), inNewYork(date, closeOf(date)!)];
    const known = end <= until && closedDays.get(date);
    if (known) return known;
    const parts = tape.bars(instrument, { ms: 15 * minute }, start, Math.min(end, until), 26);
    const o = parts[0]?.o ?? tape.last(instrument, start).price;
    const bar = {
      time: inNewYork(date - calendarDay, 18 * 60),
      o,
      h: Math.max(o, ...parts.map(({ h }) => h)),
      l: Math.min(o, ...parts.map(({ l }) => l)),
      c: parts.at(-1)?.c ?? o,
      v: parts.reduce((sum, { v }) => sum + v, 0),
    };
    if (end <= until) closedDays.set(date, bar);
    return bar;
  }

  function days(from: number, until: number, limit: number): TapeBar[] {
    const found: TapeBar[] = [];
    for (let date = globexSession(until).date; found.length < limit; date -= calendarDay) {
      date = openedDate(date, until - 1);
      const bar = session(date, until);
      if (bar.time < from) break;
      found.push(bar);
    }
    return found.reverse();
  }

  return {
    trades: (after, until) => tape.trades(instrument, after, until),
    bars: (length, from, until, limit) =>
      'days' in length ? days(from, until, limit) : tape.bars(instrument, length, from, until, limit),
    day(time) {
      const date = openedDate(newYorkDate(time), time);
      const { o: open, h: high, l: low, c: price, v: volume } = session(date, time + 1);
      const previousClose = session(openedDate(date - calendarDay, time), time).c;
      return { price, previousClose, open, high, low, volume, changePct: (price / previousClose - 1) * 100 };
    },
  };
}
