import { sessionClock } from '../../market-time/time/clock';
import { inside, sessions } from '../../market-time/time/named-sessions';

/** Units, in minutes, whose next bar the archives have counted. */
export const archiveFrames: readonly number[] = [1, 5, 15, 30, 60, 120, 240];

/** One of the times of day by which the outcomes of bars are counted. */
export interface SessionContext {
  key: string;
  label: string;
}

/** The times of day that hold a minute, each absent where it has none. */
export interface SessionContexts {
  session?: SessionContext;
  hour: SessionContext;
  window?: SessionContext;
  release?: SessionContext;
}

// Key, first and last minute (exclusive) of the New York day, label.
const windows = [
  ['pre300', 165, 180, 'avant l’ouverture Europe de 3 h'],
  ['post300', 180, 195, 'après l’ouverture Europe de 3 h'],
  ['pre1500', 885, 900, 'avant le Power Hour de 15 h'],
  ['post1500', 900, 915, 'début du Power Hour'],
  ['pre1550', 935, 950, 'avant le MOC de 15 h 50'],
  ['post1550', 950, 960, 'MOC de 15 h 50 à 16 h'],
  ['pre2000', 1185, 1200, 'avant l’ouverture Asie de 20 h'],
  ['post2000', 1200, 1215, 'après l’ouverture Asie de 20 h'],
  ['pre830', 495, 510, 'avant 8 h 30'],
  ['post830', 510, 525, 'après 8 h 30'],
  ['pre900', 525, 540, 'avant 9 h'],
  ['post900', 540, 555, 'après 9 h'],
  ['pre930', 555, 570, 'avant l’ouverture NY de 9 h 30'],
  ['post930', 570, 585, 'après l’ouverture NY de 9 h 30'],
] as const;

const releaseWindows: readonly string[] = ['pre830', 'post830'];

/** The times of day that hold a minute of the New York day. */
export function sessionContexts(minute: number, isReleaseDay: boolean): SessionContexts {
  const length = (index: number) => sessions[index].end - sessions[index].start;
  const [session] = [...sessions.keys()]
    .filter(index => inside(sessions[index], minute))
    .sort((a, b) => length(a) - length(b));
  const hour = Math.floor(minute / 60);
  const found = windows.find(([, from, to]) => minute >= from && minute < to);
  const window = found && { key: found[0], label: found[3] };
  return {
    session: session === undefined ? undefined : { key: `s${session}`, label: sessions[session].label },
    hour: { key: `h${hour}`, label: `${hour} h NY` },
    window,
    release:
      isReleaseDay && window && releaseWindows.includes(window.key)
        ? { key: `${window.key}econ`, label: `${window.label} · publication prévue` }
        : undefined,
  };
}

/** Reads the days with an official release at 08:30 New York; each row of the schedule begins with a UTC time text. */
export function releaseDays(schedule: readonly (readonly [time: string, ...unknown[]])[]) {
  const days = new Set<string>();
  for (const [time] of schedule) {
    const { date, minute } = sessionClock(Date.parse(time));
    if (minute === 510) days.add(date);
  }
  return (date: string): boolean => days.has(date);
}
