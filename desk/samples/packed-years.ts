import { setImmediate as nextTurn } from 'node:timers/promises';
import { calendarDay, isWeekend, minute } from '../../src/market-time/time/clock';
import { sessionMinutes } from '../market/day-shape';
import type { Tape } from '../market/tape';
import { tradedMinutes } from '../market/trading-days';
import type { Service } from '../stand-ins';
import type { ServiceWorld } from '../world';
import { closeOf, openOf } from './nq-minutes';

const packedYear = /\/(volatility|volume)-archive\/(20\d\d)\.bin$/;

const quarters = (price: number) => Math.round(price * 4);
const zigzag = (value: number) => (value < 0 ? -2 * value - 1 : 2 * value);

/** The block of one trading date: with highs and lows, or with volumes in their place. */
function packDay(tape: Tape, date: number, withVolume: boolean): Buffer {
  const start = openOf(date);
  const bars = tape.bars({ offset: 0, volume: 'nq' }, { ms: minute }, start, closeOf(date), sessionMinutes);
  const bytes = [date / calendarDay, bars.length].flatMap(value => [value % 256, value >> 8]);
  let before = { time: start, c: 0 };
  for (const bar of bars) {
    const { time, o, h, l, c, v } = bar;
    const move = zigzag(quarters(c - o));
    const rest = withVolume ? [move, v ?? 0] : [quarters(h - o), quarters(o - l), move];
    for (let value of [(time - before.time) / minute, zigzag(quarters(o - before.c)), ...rest]) {
      for (; value >= 128; value >>>= 7) bytes.push(128 + (value % 128));
      bytes.push(value);
    }
    before = bar;
  }
  return Buffer.from(bytes);
}

/** One year of the tape's NQ minutes, up to the last close before a time. The hubs go on between its days. */
export async function packYear(tape: Tape, year: number, time: number, withVolume: boolean): Promise<Buffer> {
  const days: Buffer[] = [];
  for (
    let date = Date.UTC(year, 0);
    date < Date.UTC(year + 1, 0) && closeOf(date) <= time;
    date += calendarDay
  ) {
    if (isWeekend(date) || !tradedMinutes(date)) continue;
    days.push(packDay(tape, date, withVolume));
    await nextTurn();
  }
  return Buffer.concat(days);
}

/** Lays the packed years of minutes and of volumes beside some pages. The product itself comes without them. */
export function createPackedYears({ tape, clock, faults }: ServiceWorld): (pages: Service) => Service {
  const packed = new Map<string, Promise<Buffer>>();
  return pages => async (request, response, path) => {
    const [name, kind, year] = packedYear.exec(path) ?? [];
    if (!name || faults.market.packedYears === 'missing') return pages(request, response, path);
    if (!packed.has(name))
      packed.set(name, packYear(tape.withoutHoles(), Number(year), clock.played.at, kind === 'volume'));
    const content = await packed.get(name)!;
    response.writeHead(200, { 'Content-Type': 'application/octet-stream', 'Cache-Control': 'no-store' });
    response.end(faults.market.packedYears === 'cut' ? content.subarray(0, -1) : content);
  };
}
