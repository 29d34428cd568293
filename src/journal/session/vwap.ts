import { globexBounds } from '../../market-time/time/clock';
import {
  type EquityHours,
  type EquitySpan,
  ibkrEquityBounds,
  ibkrEquityExtendedBounds,
} from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import type { SessionVwapReading } from '../types';
import { isCompleteMinute, minuteLength, minuteLists, minuteReader, minutesThrough } from './minutes';
import type { MinuteSource } from './types';

export interface SessionVwapOptions extends EquityHours {
  /** A New York stock, and whether its extended hours are followed. */
  equity?: boolean;
  extended?: boolean;
  /** Minutes read again because the series had holes. */
  repairedMinutes?: readonly Bar[];
}

/** The average price of a session. */
export type SessionVwapLevel = Omit<SessionVwapReading, 'distance' | 'direction'>;

const daily = { key: '1d' };

function sessionOf(
  now: number,
  { equity, extended, ...hours }: SessionVwapOptions,
): { span?: EquitySpan; label: string } {
  if (!equity) return { span: globexBounds(now), label: 'VWAP Globex' };
  if (extended) return { span: ibkrEquityExtendedBounds(daily, now, hours), label: 'VWAP heures étendues' };
  return { span: ibkrEquityBounds(daily, now, hours.regularHours), label: 'VWAP séance NY' };
}

/** Whether a bar holds the volume of its minute, with no trade before it. */
function hasVolume({ time, v, firstTrade, lastTrade, lastTime, hTime, lTime }: Bar): boolean {
  const isEarlier =
    firstTrade! < time || lastTrade! < time || lastTime! < time || hTime! < time || lTime! < time;
  return !isEarlier && v! >= 0 && v! < Infinity;
}

/**
 * The volume-weighted average price of the session of `now`, from its complete minutes. One missing minute voids it:
 * an average with holes would be another one than the market's.
 */
export function journalSessionVwap(
  source: MinuteSource | undefined,
  now: number,
  options: SessionVwapOptions = {},
): SessionVwapLevel | undefined {
  if (!source || source.partial || source.incomplete || !Number.isFinite(now)) return undefined;
  const { span, label } = sessionOf(now, options);
  const lists = minuteLists(source, options.repairedMinutes);
  const through = minutesThrough(lists, now);
  if (!span || now < span.start || now >= span.end || through <= span.start) return undefined;

  const readMinute = minuteReader(lists, span.start);
  let contract: string | undefined;
  const accepts = (bar: Bar) =>
    (!contract || !bar.contractCode || bar.contractCode === contract) &&
    isCompleteMinute(bar) &&
    hasVolume(bar);
  let [value, volume, end] = [0, 0, span.start];
  for (const interval of span.intervals ?? [span]) {
    const last = Math.min(through, interval.end);
    for (let time = interval.start; time < last; time += minuteLength) {
      const bar = readMinute(time, accepts);
      if (!bar) return undefined;
      contract ||= bar.contractCode;
      value += ((bar.h + bar.l + bar.c) / 3) * bar.v!;
      volume += bar.v!;
      end = time + minuteLength;
    }
  }
  const price = value / volume;
  return volume > 0 && Number.isFinite(price) ? { price, start: span.start, time: end, label } : undefined;
}

/** On which side of the session's average a price stands; within a tick it stands on it. */
export function readVwapBias(
  source: MinuteSource | undefined,
  now: number,
  price: number | undefined,
  tickSize = 0,
  options: SessionVwapOptions = {},
): SessionVwapReading | undefined {
  if (!Number.isFinite(price) || !(tickSize > 0)) return undefined;
  const level = journalSessionVwap(source, now, options);
  if (!level) return undefined;
  const distance = price! - level.price;
  const band = tickSize + Number.EPSILON * Math.abs(price!);
  return { ...level, distance, direction: Math.abs(distance) > band ? Math.sign(distance) : 0 };
}
