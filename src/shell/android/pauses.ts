import { alertDate, preciseClock } from '../formats';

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

/** Tells the trader when nothing was watched. */
export function describePauses(pauses: Pause[]): string {
  const span = (from: number, to: number, [first, last]: [string, string]) => {
    const day = alertDate(from) === alertDate(to) ? '' : `${alertDate(from)} `;
    return `${first} ${day}${preciseClock(from)} ${last} ${preciseClock(to)}`;
  };
  const when =
    pauses.length > 3
      ? `${pauses.length} fois ${span(pauses[0].from, pauses.at(-1)!.to, ['entre', 'et'])}`
      : pauses.map(({ from, to }) => span(from, to, ['de', 'à'])).join(', puis ');
  const closed = pauses.filter(({ isClosed }) => isClosed).length;
  const state = !closed ? 'en veille' : closed === pauses.length ? 'fermée' : 'fermée ou en veille';
  return `L’application était ${state} ${when} (New York). Aucune alerte ni aucun TP/SL local n’a été surveillé pendant ce temps.`;
}
