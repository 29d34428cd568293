import {
  calendarDay,
  dateText,
  globexSession,
  inNewYork,
  isWeekend,
  minute,
} from '../../src/market-time/time/clock';
import { sessionMinutes } from '../market/day-shape';
import { sceneHistoryFrom } from '../market/scene';
import type { Tape } from '../market/tape';
import { tradedMinutes } from '../market/trading-days';
import type { SampleFile } from './samples';

/** A file of NQ minutes, as the archive describes one. */
export interface NqMinutes {
  name: string;
  /** Start of the first minute and of the last one. */
  start: string;
  end: string;
  count: number;
}

const usualYears = 2;
const opening = 18 * 60;

/** When the session of a trading date opens. */
export const openOf = (date: number) => inNewYork(date - calendarDay, opening);
/** When it closes. */
export const closeOf = (date: number) => openOf(date) + tradedMinutes(date) * minute;

/** The trading dates of some years, up to the last close before a time. */
function tradingDates(time: number, years: number): number[] {
  const today = globexSession(time).date;
  const dates: number[] = [];
  for (let date = today - Math.round(years * 365.25) * calendarDay; date <= today; date += calendarDay)
    if (!isWeekend(date) && tradedMinutes(date) && closeOf(date) <= time) dates.push(date);
  return dates;
}

/** The years of the archive that is loaded from the start: with the scene, enough of them to calibrate proposals. */
export const sampleYears = (time: number, scene = false): number =>
  Math.max(usualYears, scene ? Math.ceil((time - sceneHistoryFrom) / (36.525 * calendarDay)) / 10 : 0);

/** What the file of some years holds at a time. */
export function describeNqMinutes(time: number, years = usualYears): NqMinutes {
  const dates = tradingDates(time, years);
  const [first, last] = [dates[0], dates.at(-1)!];
  return {
    name: `NQ_1min_simule_${dateText(first)}_${dateText(last)}.csv`,
    start: new Date(openOf(first)).toISOString(),
    end: new Date(closeOf(last) - minute).toISOString(),
    count: dates.reduce((sum, date) => sum + tradedMinutes(date), 0),
  };
}

const clocks = Array.from({ length: 24 * 60 }, (_, at) => new Date(at * minute).toISOString().slice(11, 19));

function linesOf(tape: Tape, date: number): string {
  const [evening, day] = [dateText(date - calendarDay), dateText(date)];
  const open = openOf(date);
  return tape
    .bars({ offset: 0, volume: 'nq' }, { ms: minute }, open, closeOf(date), sessionMinutes)
    .map(({ time, o, h, l, c, v }) => {
      const at = opening + (time - open) / minute;
      return `${at < clocks.length ? evening : day} ${clocks[at % clocks.length]},${o},${h},${l},${c},${v}\n`;
    })
    .join('');
}

/** The minutes of the leading NQ contract in New York time. The tape must have no holes. */
export function nqMinutesFile(tape: Tape, time: number, years = usualYears): SampleFile {
  const { name, count } = describeNqMinutes(time, years);
  return {
    name,
    about: `${years} years of NQ minutes (${count.toLocaleString('en-US')}), New York time: for "Historique NQ", "Import données" and "Backtesting".`,
    *content() {
      yield 'DateTime,Open,High,Low,Close,Volume\n';
      for (const date of tradingDates(time, years)) yield linesOf(tape, date);
    },
  };
}
