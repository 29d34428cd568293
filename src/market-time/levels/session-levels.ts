import type { MinuteSeries } from '../candles/bars';
import { barAtTime, isWholeBar, minuteHistory } from '../candles/bars';
import { barEndExclusive, calendarDay, dateText, globexBounds, inNewYork, newYorkDate } from '../time/clock';
import { sessionBandLabels, sessionLane, sessions } from '../time/named-sessions';
import type { Bar, BarSeries, ChartLevel, Frame } from '../types';

const minuteLength = 60_000;
const globexOpen = 18 * 60;
const cashOpen = 9 * 60 + 30;

/** A stretch of one named session under consecutive bars of the chart. */
export interface SessionBand {
  /** New York date of the session, written YYYY-MM-DD. */
  date: string;
  /** Where the band starts and ends: a bar's index plus the fraction of its span. */
  left: number;
  right: number;
  firstTime: number;
  lastTime: number;
  label: string;
  short: string;
  /** 1 for the sessions that lie inside another one. */
  lane: number;
  startsSession: boolean;
  endsSession: boolean;
}

interface DatedSession {
  index: number;
  start: number;
  end: number;
}

/** The sessions that trade on a New York date: none on Saturday, the evening's on Sunday, the day's on Friday. */
function sessionsOn(date: number): DatedSession[] {
  const weekday = new Date(date).getUTCDay();
  const dated: DatedSession[] = [];
  sessions.forEach(({ start, end }, index) => {
    const isEvening = start >= globexOpen;
    if (weekday === 6 || (weekday === 0 && !isEvening) || (weekday === 5 && isEvening)) return;
    dated.push({ index, start: inNewYork(date, start), end: inNewYork(date, end) });
  });
  return dated;
}

/** The named sessions under the bars of the chart. The forming bar covers only the time traded so far. */
export function sessionBands(
  bars: readonly Bar[],
  frame: Pick<Frame, 'key' | 'minutes'>,
  current: Bar | undefined,
  now: number,
): SessionBand[] {
  const bands: SessionBand[] = [];
  const latest: (SessionBand | undefined)[] = [];
  let date = NaN;
  let text = '';
  let nextDate = -Infinity;
  let dated: DatedSession[] = [];

  bars.forEach((bar, index) => {
    const start = bar.time;
    let end = barEndExclusive(frame, bar);
    if (bar.time === current?.time) end = Math.min(end, Math.max(start + 1, now));
    for (let cursor = start; cursor < end; ) {
      if (Number.isNaN(date) || cursor < date || cursor >= nextDate) {
        const day = newYorkDate(cursor);
        date = inNewYork(day, 0);
        nextDate = inNewYork(day + calendarDay, 0);
        text = dateText(day);
        dated = sessionsOn(day);
      }
      const limit = Math.min(end, nextDate);
      for (const session of dated) {
        const firstTime = Math.max(cursor, session.start);
        const lastTime = Math.min(limit, session.end);
        if (firstTime >= lastTime) continue;
        const left = index + (firstTime - start) / (end - start);
        const right = index + (lastTime - start) / (end - start);
        const endsSession = lastTime === session.end;
        const band = latest[session.index];
        if (band?.date === text && band.lastTime === firstTime && Math.abs(band.right - left) < 1e-6) {
          band.right = right;
          band.lastTime = lastTime;
          band.endsSession = endsSession;
          continue;
        }
        const next: SessionBand = {
          date: text,
          left,
          right,
          firstTime,
          lastTime,
          label: sessions[session.index].label,
          short: sessionBandLabels[session.index],
          lane: sessionLane(session.index),
          startsSession: firstTime === session.start,
          endsSession,
        };
        latest[session.index] = next;
        bands.push(next);
      }
      cursor = limit;
    }
  });
  return bands;
}

/** The opening price of the futures session or of the New York cash session. */
export interface OpeningLevel extends ChartLevel {
  /** The opening time and which opening it is, for the opening tests only. */
  time?: number;
  opening?: 'globex' | 'ny';
}

/** What the last hour did with an opening price. */
export interface OpeningTest extends OpeningLevel {
  /** The minute that came back to the price. */
  test?: Bar;
  /** 1 when the level held or was won back upwards, -1 downwards, 0 without a confirmed reaction. */
  direction: number;
  result: string;
}

type OpeningSeries = MinuteSeries & Pick<BarSeries, 'indicatorHistory' | 'chartArchive'>;
type DailyOpeningSeries = Pick<BarSeries, 'closed' | 'current' | 'indicatorHistory' | 'replay'>;

/** The bar that starts exactly at a time and knows its open, from the forming bar and then the lists in order. */
function openingBar(current: Bar | undefined, lists: (readonly Bar[] | undefined)[], time: number) {
  if (current?.time === time) return current;
  for (const list of lists) {
    const bar = list && barAtTime(list, time);
    if (bar && Number.isFinite(bar.o)) return bar;
  }
  return undefined;
}

/**
 * The opening prices known at `reference` of the futures day that it belongs to: 18:00 first, then 09:30. The daily
 * series may give the first one when its minute is not known.
 */
export function sessionOpeningLevels(
  minute: OpeningSeries,
  daily: DailyOpeningSeries | undefined,
  reference: number,
  testLevels = false,
): OpeningLevel[] {
  if (!Number.isFinite(reference)) return [];
  const { start, end } = globexBounds(reference);
  const openings = [
    { opening: 'globex', time: start, text: 'Open Globex 18 h 00' },
    {
      opening: 'ny',
      time: inNewYork(newYorkDate(end), cashOpen),
      text: testLevels ? 'Open NY 9 h 30' : 'Open 09h30',
    },
  ] as const;
  const levels: OpeningLevel[] = [];
  for (const { opening, time, text } of openings) {
    if (time > reference) continue;
    let bar = openingBar(
      minute.current,
      [minute.sessionMinutes, minute.closed, minute.indicatorHistory, minute.chartArchive],
      time,
    );
    if (!bar && opening === 'globex' && daily && !daily.replay) {
      const day = openingBar(daily.current, [daily.closed, daily.indicatorHistory], time);
      // A live day that was observed from a later time doesn't know the session's open.
      if (day && (day.observedFrom ?? time) <= time) bar = day;
    }
    if (!bar || !Number.isFinite(bar.o)) continue;
    const level: OpeningLevel = {
      label: text,
      tag: text,
      price: bar.o,
      color: '#ffffff',
      kind: 'session-open',
    };
    levels.push(testLevels ? { ...level, time, opening } : level);
  }
  return levels;
}

/** Whether price came back to the opening prices in the last hour, and whether they held. */
export function sessionOpeningTests(
  minute: OpeningSeries,
  reference: number,
  tickSize: number,
  lastPrice?: number,
): OpeningTest[] {
  if (!(tickSize > 0)) return [];
  const { current } = minute;
  const recent = minuteHistory(minute)
    .slice(-61)
    .filter(
      bar =>
        isWholeBar(bar) &&
        bar.time !== current?.time &&
        bar.time + minuteLength <= reference &&
        reference - bar.time <= 61 * minuteLength,
    );
  const sideOf = (difference: number) => (Math.abs(difference) >= tickSize ? Math.sign(difference) : 0);

  return sessionOpeningLevels(minute, undefined, reference, true).map(level => {
    const { price } = level;
    const openTime = level.time!;
    const touches = (bar: Bar) => bar.l <= price + tickSize && bar.h >= price - tickSize;
    const reading: OpeningTest = { ...level, direction: 0, result: 'Aucun retest récent' };

    const index = recent.findLastIndex(bar => bar.time > openTime && touches(bar));
    if (index >= 0) {
      const test = recent[index];
      const previous = recent[index - 1];
      const before = previous?.time === test.time - minuteLength ? sideOf(previous.c - price) : 0;
      const after = sideOf(test.c - price);
      const later = Number.isFinite(lastPrice) ? sideOf(lastPrice! - price) : after;
      reading.test = test;
      reading.direction = before !== 0 && after === later ? after : 0;
      reading.result = testResult(reading.direction, before === after);
    }

    const isRunning =
      current &&
      current.time > openTime &&
      current.time <= reference &&
      reference < current.time + minuteLength &&
      !current.empty &&
      !current.synthetic;
    if (reading.direction === 0 && isRunning && touches(current)) {
      reading.test = current;
      reading.result = 'Test en cours';
    }
    return reading;
  });
}

function testResult(direction: number, held: boolean): string {
  if (direction === 0) return 'Test sans rejet confirmé';
  if (held) return direction > 0 ? 'Support testé et tenu' : 'Résistance testée et tenue';
  return direction > 0 ? 'Reprise haussière en clôture' : 'Cassure baissière en clôture';
}
