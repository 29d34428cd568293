import { calendarDate } from '../../market-time/time/wall-time';
import {
  type EventMoment,
  type FinvizEvent,
  joinEvents,
  nasdaqSymbols,
} from '../../providers/finviz/events/event';
import { minuteClock, preciseClock } from '../../shell/formats';

const timings = { bmo: 'Avant l’ouverture', amc: 'Après la clôture', dmt: 'Pendant la séance' };

/** When on its day an announcement comes. */
export function earningTimeLabel({ time, timePrecision, timing }: EventMoment): string {
  if (time !== undefined) return `${(timePrecision === 'second' ? preciseClock : minuteClock)(time)} NY`;
  return timing ? timings[timing] : 'Horaire à confirmer';
}

/** An announcement in one line. */
export function describeNasdaqFinvizEarning(event: FinvizEvent): string {
  return `${event.date} · ${earningTimeLabel(event)}`;
}

const textOrder = (a: string, b: string) => (a < b ? -1 : Number(a > b));

/** Joins the announcements of the quotes with those of the calendar, whose word counts, by date and time. */
export function nasdaqFinvizEarningRows(
  quoted: readonly FinvizEvent[],
  calendar: readonly FinvizEvent[],
): FinvizEvent[] {
  const rows = new Map<string, FinvizEvent>();
  for (const event of [...quoted, ...calendar]) {
    const { source, kind, symbol, date } = event ?? {};
    const isEarnings = source === 'Finviz' && kind === 'earnings' && nasdaqSymbols.has(symbol);
    if (!isEarnings || calendarDate(String(date)) === undefined) continue;
    const key = `${date} ${symbol}`;
    const known = rows.get(key);
    rows.set(key, known ? joinEvents(known, event) : event);
  }
  const timeOf = ({ time }: FinvizEvent) => time ?? Number.MAX_VALUE;
  return [...rows.values()].sort(
    (a, b) => textOrder(a.date, b.date) || timeOf(a) - timeOf(b) || textOrder(a.symbol, b.symbol),
  );
}

/** The next announcement of each company. One of today whose results are out has passed. */
export function nextEarnings(rows: readonly FinvizEvent[], today: string): Map<string, FinvizEvent> {
  const next = new Map<string, FinvizEvent>();
  for (const event of rows) {
    const isOut = event.date === today && (event.epsActual ?? event.revenueActual) !== undefined;
    if (event.date >= today && !isOut && !next.has(event.symbol)) next.set(event.symbol, event);
  }
  return next;
}
