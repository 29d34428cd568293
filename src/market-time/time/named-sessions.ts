import type { NamedSession } from '../types';

// Label, New York start and end, short label of the chart band. The order is the session's number everywhere.
const schedule = [
  ['Pre NY', '07:00', '08:30', 'Pre NY'],
  ['Economic Data / Earnings Before Open', '08:00', '09:30', 'Éco / Rés.'],
  ['NY / London', '09:30', '11:30', 'NY / Ldn'],
  ['NY Midtime', '11:30', '13:00', 'NY Midi'],
  ['NY Afternoon', '13:00', '15:00', 'NY PM'],
  ['NY Power Hour', '15:00', '16:00', 'Power'],
  ['NY MOC', '15:50', '16:00', 'MOC'],
  ['NY Close', '16:00', '17:00', 'NY Close'],
  ['Aussie Session', '18:00', '20:00', 'Aussie'],
  ['Asia Session', '20:00', '00:00', 'Asia'],
  ['Asia After Lunch', '00:00', '02:00', 'Asia AL'],
  ['Pre Europe Session', '02:00', '03:00', 'Pré Europe'],
  ['Europe Session', '03:00', '07:00', 'Europe'],
] as const;

function minuteOfDay(text: string): number {
  const [hour, minute] = text.split(':').map(Number);
  return hour * 60 + minute;
}

/** The named New York sessions. Each belongs to one New York date; some overlap. */
export const sessions: readonly NamedSession[] = schedule.map(([label, from, to]) => ({
  label,
  from,
  to,
  start: minuteOfDay(from),
  end: minuteOfDay(to) || 1440,
}));

/** The short labels of the sessions on the chart. */
export const sessionBandLabels: readonly string[] = schedule.map(row => row[3]);

/** The chart lane of a session: those that lie inside another one take the second lane. */
export const sessionLane = (index: number) => (index === 1 || index === 6 ? 1 : 0);

/** Whether a minute of the New York day lies in a session. */
export function inside(session: Pick<NamedSession, 'start' | 'end'>, minute: number): boolean {
  return minute >= session.start && minute < session.end;
}
