import { hour, inNewYork, minute, sessionClock } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import type { TickZone } from './types';

/** The trade of one line. */
export interface Tick {
  /** Start of its second. */
  second: number;
  /** With its milliseconds. */
  time: number;
  price: number;
  volume: number;
}

const tradeLine =
  /^((?:\d{4}[-/]?\d\d[-/]?\d\d|\d\d?\/\d\d?\/\d{4})[\sT,;]+\d\d:\d\d:\d\d)(?:[.:](\d{1,3})\d*)?(Z|[+-]\d\d:?\d\d)?[\t,; ]+([+-]?\d+(?:\.\d+)?)[\t,; ]+(\d+(?:\.\d+)?)/;
const fractionWeights = [0, 100, 10, 1];

/** A line without quotes and leading blanks; between semicolons or tabs and in quotes, decimal commas become points. */
export function tickLine(line: string): string {
  if (line[0] >= '0' && line[0] <= '9' && !/[";\t]/.test(line)) return line;
  const bare = line
    .trimStart()
    .replace(/"(\d+),(\d+)"/g, '$1.$2')
    .replaceAll('"', '');
  return /[;\t]/.test(bare) ? bare.replace(/(?<=\d),(?=\d)/g, '.') : bare;
}

function dateOf(stamp: string): number | undefined {
  const [, month, day, year] = /^(\d\d?)\/(\d\d?)\/(\d{4})/.exec(stamp) ?? [];
  if (year) return calendarDate(`${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`);
  return calendarDate(stamp.replace(/^(\d{4})[-/]?(\d\d)[-/]?(\d\d).*/s, '$1-$2-$3'));
}

/** The time of a stamp's whole hour; not a number when there is no such hour. */
function hourOf(stamp: string, offset: string | undefined, zone: TickZone): number {
  const date = dateOf(stamp);
  const hours = Number(stamp.slice(-2));
  if (date === undefined || hours > 23) return Number.NaN;
  const wall = date + hours * hour;
  if (offset === 'Z') return wall;
  if (offset) {
    const [ahead, minutes] = [Number(offset.slice(1, 3)), Number(offset.slice(-2))];
    if (ahead > 23 || minutes > 59) return Number.NaN;
    return wall - (offset[0] === '-' ? -1 : 1) * (ahead * hour + minutes * minute);
  }
  if (zone !== 'NY') return zone === 'EST' ? wall + 5 * hour : wall;
  const time = inNewYork(date, hours * 60);
  return sessionClock(time).minute === hours * 60 ? time : Number.NaN;
}

/** Whether a number beside a price is a price of the same moment. */
const isQuote = (price: number, value: number) => Math.abs(value - price) <= price * 0.05;

/**
 * The volume of a trade whose price is followed by up to three more numbers. Where two of them are prices, they are bid
 * and ask, and the size comes behind them; a third price belongs to a candle, which keeps its form.
 */
export function tradedSize(price: number, volume: number, third: number, fourth: number): number {
  const isSize = isQuote(price, volume) && isQuote(price, third) && fourth >= 0 && !isQuote(price, fourth);
  return isSize ? fourth : volume;
}

/** Makes the reader of normalised lines: it gives a line's trade, or nothing for any other line. */
export function createTickParser(zone: TickZone): (line: string) => Tick | undefined {
  // Trades mostly share the second of the line before them, and nearly always its hour.
  const known = { stamp: '', offset: undefined as string | undefined, hourText: '', hour: 0, second: 0 };
  function learn(stamp: string, offset: string | undefined): void {
    const hourText = stamp.slice(0, -6);
    if (hourText !== known.hourText || offset !== known.offset) known.hour = hourOf(hourText, offset, zone);
    const [minutes, seconds] = [Number(stamp.slice(-5, -3)), Number(stamp.slice(-2))];
    known.second = minutes > 59 || seconds > 59 ? Number.NaN : known.hour + minutes * minute + seconds * 1000;
    known.stamp = stamp;
    known.offset = offset;
    known.hourText = hourText;
  }
  return line => {
    const found = tradeLine.exec(line);
    if (!found) return undefined;
    if (found[1] !== known.stamp || found[3] !== known.offset) learn(found[1], found[3]);
    const { second } = known;
    const price = Number(found[4]);
    let volume = Number(found[5]);
    if (isQuote(price, volume)) {
      const [, third, fourth] = line.slice(found[0].length).split(/[\t,; ]+/, 3);
      volume = tradedSize(price, volume, Number(third), fourth ? Number(fourth) : Number.NaN);
    }
    if (!(price > 0 && Number.isFinite(second + price + volume))) return undefined;
    const milliseconds = found[2] ? Number(found[2]) * fractionWeights[found[2].length] : 0;
    return { second, time: second + milliseconds, price, volume };
  };
}

/** Whether a line names the columns of candles. */
export const isCandleHeader = (line: string): boolean =>
  [/\bopen\b/i, /\bhigh\b/i, /\blow\b/i, /\bclose\b/i].every(word => word.test(line));

/** Whether a line that reads as a trade is a candle: its "volume" is then a high, followed by a low and a close. */
export function isCandleLine(line: string, { price: open, volume: high }: Tick): boolean {
  const [, low, close] = line
    .replace(tradeLine, '')
    .split(/[\t,; ]+/)
    .map(Number);
  return high >= Math.max(open, close) && low <= Math.min(open, close) && high < low * 1.2;
}

/** The contract that a file's name tells, as product, year and letter (ENQ2024H); empty when it tells none. */
export function tickFileContract(name: string): string {
  const bare = name
    .trim()
    .toUpperCase()
    .replace(/\.(TXT|CSV)$/, '');
  const [, product, year, letter, firstLetter, lastYear] =
    /^(ENQ|MNQ|NQ)[_ -]?(?:(\d{4})([HMUZ])|([HMUZ])(\d{1,4}))(?:$|[._ -])/.exec(bare) ?? [];
  return product ? product + (year ?? lastYear) + (letter ?? firstLetter) : '';
}
