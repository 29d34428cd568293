import { alertDate, minuteClock, moment, preciseClock } from '../formats';

/** A stretch of time in which the page didn't run, so that nothing was watched. */
export interface Pause {
  from: number;
  to: number;
  /** The app had ended. */
  isClosed?: boolean;
}

/** A busy page is late by less. */
const shortestPause = 15_000;

/** Finds the pauses of a page that looks at the clock every second. */
export function createPauseWatch(start: number): (now: number) => Pause | undefined {
  let seen = start;
  return now => {
    const pause = { from: seen, to: now };
    seen = now;
    return pause.to - pause.from >= shortestPause ? pause : undefined;
  };
}

const day = moment({ month: 'long', day: 'numeric' });
const dayAndClock = (time: number) => `${day(time)} ${minuteClock(time)}`;

/** Tells the trader when nothing was watched. */
export function describePauses(pauses: Pause[]): string {
  const isOneDay = (from: number, to: number) => alertDate(from) === alertDate(to);
  const span = ({ from, to }: Pause) =>
    isOneDay(from, to)
      ? `de ${preciseClock(from)} à ${preciseClock(to)}`
      : `du ${dayAndClock(from)} au ${dayAndClock(to)}`;
  const within = (from: number, to: number) =>
    isOneDay(from, to)
      ? `entre ${preciseClock(from)} et ${preciseClock(to)}`
      : `entre le ${dayAndClock(from)} et le ${dayAndClock(to)}`;
  const when =
    pauses.length > 3
      ? `${pauses.length} fois ${within(pauses[0].from, pauses.at(-1)!.to)}`
      : pauses.map(span).join(', puis ');
  const closed = pauses.filter(({ isClosed }) => isClosed).length;
  const state = !closed ? 'en veille' : closed === pauses.length ? 'fermée' : 'fermée ou en veille';
  return `L’application était ${state} ${when} (New York). Aucune alerte ni aucun TP/SL local n’a été surveillé pendant ce temps.`;
}
