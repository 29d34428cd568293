import { secondFrames } from '../../market-time/time/frames';
import type { Horizon } from './calendar';

/** How long a measured period lasts: a fixed width in minutes, or a window that trails each session. */
export interface StatisticsDuration extends Horizon {
  key: string;
  label: string;
  minutes?: number;
}

/** The durations of the market dashboards. Here "1min" is a minute and "1m" a month. */
export const statisticsDurations: readonly StatisticsDuration[] = [
  ...secondFrames,
  ...[1, 5, 15, 30].map(minutes => ({ key: `${minutes}min`, label: `${minutes} min`, minutes })),
  ...[1, 2, 4].map(hours => ({ key: `${hours}h`, label: `${hours} h`, minutes: 60 * hours })),
  { key: '1d', label: '1 jour', sessions: 1 },
  { key: '2d', label: '2 jours continus', sessions: 2 },
  { key: '3d', label: '3 jours continus', sessions: 3 },
  { key: '5d', label: '5 jours continus', sessions: 5 },
  { key: '2w', label: '2 semaines continues', sessions: 10 },
  { key: '1m', label: '1 mois continu', months: 1 },
  { key: '2m', label: '2 mois continus', months: 2 },
  { key: '3m', label: '3 mois continus', months: 3 },
  { key: '1y', label: '1 an continu', months: 12 },
];

/** The durations without a fixed width, by key. */
export const horizons: ReadonlyMap<string, StatisticsDuration> = new Map(
  statisticsDurations.filter(({ minutes }) => !minutes).map(duration => [duration.key, duration]),
);

/** The categories by which periods are grouped and filtered. */
export type Category = 'hour' | 'weekday' | 'day' | 'monthWeek' | 'yearWeek' | 'month';

/** A category, the start of a candle in its session, or everything together. */
export type Grouping = Category | 'slot' | 'all';

/** The values of a category in their order, and how they are written. */
export interface Group {
  label: string;
  values: readonly number[];
  display(value: number): string;
}

/** A number in at least two digits. */
export const twoDigits = (value: number): string => String(value).padStart(2, '0');

const upTo = (last: number) => Array.from({ length: last }, (_, index) => index + 1);

const named = (label: string, names: readonly string[]): Group => ({
  label,
  values: upTo(names.length),
  display: value => names[value - 1],
});

/** Every category, in the order of the form. */
export const groups: Record<Category, Group> = {
  hour: {
    label: 'Heure NY',
    values: upTo(23).map(place => (17 + place) % 24),
    display: hour => `${twoDigits(hour)} h`,
  },
  weekday: named('Jour de la semaine', ['Lundi', 'Mardi', 'Mercredi', 'Jeudi', 'Vendredi']),
  day: { label: 'Jour du mois', values: upTo(31), display: String },
  monthWeek: named('Semaine du mois', ['1–7', '8–14', '15–21', '22–28', '29–31']),
  yearWeek: { label: 'Semaine de l’année (ISO)', values: upTo(53), display: week => `S${twoDigits(week)}` },
  month: named('Mois de l’année', [
    'Janvier',
    'Février',
    'Mars',
    'Avril',
    'Mai',
    'Juin',
    'Juillet',
    'Août',
    'Septembre',
    'Octobre',
    'Novembre',
    'Décembre',
  ]),
};
