import { calendarDay, inNewYork } from '../../market-time/time/clock';
import type { Bar, Frame } from '../../market-time/types';
import { readStatisticsMinutes } from '../minutes/history-minutes';
import { intradayCandles } from '../minutes/intraday-candles';
import { localMinuteReader, sessionLength } from '../minutes/session-minutes';
import type { StatisticsRecord } from './record';

const minuteLength = 60_000;

/** Takes a trading day of a kept history: its bars of the asked unit and its minutes. */
export type SessionVisitor = (bars: Bar[], minutes: Bar[]) => void;

/** Which trading dates a period holds: "all", the last years ("3y", "5y", "10y") or one year. */
function periodTest(period: string, lastDate: string): (date: string) => boolean {
  const years = /^(\d+)y$/.exec(period)?.[1];
  if (years) {
    const first = Number(lastDate.slice(0, 4)) - Number(years) + 1;
    return date => Number(date.slice(0, 4)) >= first;
  }
  return /^\d{4}$/.test(period) ? date => date.startsWith(period) : () => true;
}

/** Joins minutes to bars of `width` milliseconds from the session's open on; the last one ends with the session. */
function sessionBars(minutes: readonly Bar[], start: number, width: number): Bar[] {
  const end = start + sessionLength * minuteLength;
  const bars: Bar[] = [];
  for (const { time, o, h, l, c } of minutes) {
    const barStart = start + Math.floor((time - start) / width) * width;
    const bar = bars.at(-1);
    if (bar?.time === barStart) {
      if (h > bar.h) bar.h = h;
      if (l < bar.l) bar.l = l;
      bar.c = c;
    } else bars.push({ time: barStart, endTime: Math.min(barStart + width, end), o, h, l, c });
  }
  return bars;
}

/** Reads the trading days of a kept history from the oldest on, one at a time. */
export async function readImportedSessions(
  record: StatisticsRecord,
  frame: Frame,
  period: string,
  onSession: SessionVisitor,
  report: (percent: number) => void,
): Promise<void> {
  let session = '';
  let start = 0;
  let minutes: Bar[] = [];

  function flush(): void {
    if (!minutes.length) return;
    minutes.sort((a, b) => a.time - b.time);
    onSession(sessionBars(minutes, start, frame.minutes! * minuteLength), minutes);
    minutes = [];
  }

  const accepts = periodTest(period, record.rows.at(-1)?.[0] ?? '');
  const candles = intradayCandles(1, accepts, (date, minute, o, h, l, c) => {
    if (date !== session) {
      flush();
      // Bars that run backwards would give believable, wrong figures.
      if (date < session) throw new Error('Trie le fichier par date et heure avant l’analyse en minutes.');
      session = date;
      start = inNewYork(Date.parse(date) - calendarDay, 18 * 60);
    }
    minutes.push({ time: start + minute * minuteLength, o, h, l, c });
  });
  await readStatisticsMinutes(record, report, undefined, localMinuteReader(candles.add));
  candles.finish();
  flush();
}
