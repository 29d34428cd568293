import { createTickParser, type Tick, tradedSize } from './tick-line';
import type { TickZone } from './types';

const [lineFeed, carriageReturn, comma, point, colon] = [10, 13, 44, 46, 58];
/** Length of the date, the hour and the minute: "2024-03-01 09:30:". */
const minuteLength = 17;
const powers = Float64Array.from({ length: 16 }, (_, power) => 10 ** power);
const most = powers.length - 1;

/** Reads the lines that files of trades mostly hold, such as "2024-03-01 09:30:00.5,100.25,2", without making a text. */
export interface UsualLineReader {
  /** The trade of the line that was read last. */
  tick: Tick;
  /** Gives the place of the line break after the line that starts at `at`, or -1 for a line of another form. */
  read(bytes: Uint8Array, at: number): number;
}

/** A reader for one zone. The bytes must end with a line break. */
export function createUsualLineReader(zone: TickZone): UsualLineReader {
  const tick: Tick = { second: 0, time: 0, price: 0, volume: 0 };
  const parse = createTickParser(zone);
  const names = new TextDecoder();
  // Trades nearly always share the minute of the line before them.
  const known = new Uint8Array(minuteLength);
  let knownTime = Number.NaN;
  /** Price, volume and what may stand between them. */
  const values = new Float64Array(4);
  let next = 0;

  function learnMinute(bytes: Uint8Array, at: number): boolean {
    known.set(bytes.subarray(at, at + minuteLength));
    const stamp = names.decode(known);
    knownTime = /^\d{4}-\d\d-\d\d[ T,]\d\d:\d\d:$/.test(stamp)
      ? (parse(`${stamp}00,1,1`)?.second ?? Number.NaN)
      : Number.NaN;
    return !Number.isNaN(knownTime);
  }

  /** Reads a number and leaves `next` behind it. It is the one that its text names, to the last digit. */
  function readNumber(bytes: Uint8Array, at: number): number {
    let value = 0;
    let digits = 0;
    let decimals = -1;
    for (next = at; ; next++) {
      const code = bytes[next];
      if (code >= 48 && code <= 57) {
        value = value * 10 + code - 48;
        digits++;
        if (decimals >= 0) decimals++;
      } else if (code === point && decimals < 0 && digits) decimals = 0;
      else break;
    }
    if (!digits || decimals === 0 || digits > most) return Number.NaN;
    return decimals > 0 ? value / powers[decimals] : value;
  }

  function read(bytes: Uint8Array, at: number): number {
    if (at + minuteLength + 2 >= bytes.length) return -1;
    for (let index = 0; index < minuteLength; index++)
      if (bytes[at + index] !== known[index]) {
        if (!learnMinute(bytes, at)) return -1;
        break;
      }
    if (Number.isNaN(knownTime)) return -1;
    const [tens, ones] = [bytes[at + minuteLength] - 48, bytes[at + minuteLength + 1] - 48];
    if (!(tens >= 0 && tens <= 5 && ones >= 0 && ones <= 9)) return -1;

    next = at + minuteLength + 2;
    let milliseconds = 0;
    if (bytes[next] === point || bytes[next] === colon) {
      const start = ++next;
      for (let weight = 100; bytes[next] >= 48 && bytes[next] <= 57; next++, weight = Math.floor(weight / 10))
        milliseconds += (bytes[next] - 48) * weight;
      if (next === start) return -1;
    }
    let count = 0;
    while (bytes[next] === comma && count < values.length) {
      const value = readNumber(bytes, next + 1);
      if (Number.isNaN(value)) return -1;
      values[count++] = value;
    }
    if ((bytes[next] !== lineFeed && bytes[next] !== carriageReturn) || count < 2 || !(values[0] > 0))
      return -1;
    tick.second = knownTime + (tens * 10 + ones) * 1000;
    tick.time = tick.second + milliseconds;
    tick.price = values[0];
    tick.volume = count === 4 ? tradedSize(values[0], values[1], values[2], values[3]) : values[1];
    return next;
  }

  return { tick, read };
}
