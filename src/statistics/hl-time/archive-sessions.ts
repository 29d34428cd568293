/*
 * Fetches the built-in table of NQ sessions and turns each compact tuple into the session shape
 * that the rest of the dashboard uses. Concurrent and later callers share one request, held in a
 * module variable.
 */
import { minute } from '../../market-time/time/clock';
import type { ExtremeMark, SessionExtremes } from './sessions';

/** A session of the built-in table; minutes count from the opening at 18:00. */
type ArchiveRow = [
  date: string,
  high: number,
  highMinute: number,
  highVolume: number,
  low: number,
  lowMinute: number,
  lowVolume: number,
  open: number,
  close: number,
];

function sessionOf(row: ArchiveRow): SessionExtremes {
  const [date, high, highMinute, highVolume, low, lowMinute, lowVolume, open, close] = row;
  // The table counts minutes and the sessions count milliseconds: minute 930 becomes 55,800,000,
  // which is 09:30 in New York.
  const mark = (price: number, minutes: number, volume: number): ExtremeMark => ({
    date,
    price,
    elapsed: minutes * minute,
    volume,
    precision: 'Minute',
  });
  const extremes = { high: mark(high, highMinute, highVolume), low: mark(low, lowMinute, lowVolume) };
  return { date, open, close, first: 0, last: 0, ...extremes };
}

async function fetchSessions(): Promise<SessionExtremes[]> {
  const reply = await fetch(new URL('./hl-time-nq.json?no-inline', import.meta.url));
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
  return ((await reply.json()) as ArchiveRow[]).map(sessionOf);
}

let request: Promise<SessionExtremes[]> | undefined;

/** The sessions of the built-in NQ table, fetched once unless that fails. */
export function archiveSessions(): Promise<SessionExtremes[]> {
  request ??= fetchSessions().catch(cause => {
    // A rejected promise left here would be given to later callers too, so a failure empties the
    // slot and the next call fetches again.
    request = undefined;
    throw new Error('Archive HL Time indisponible.', { cause });
  });
  return request;
}
