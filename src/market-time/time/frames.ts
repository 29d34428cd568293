import type { Frame } from '../types';

/** Bars that a merge keeps by default, and the cap of closed 100-tick and daily bars. */
export const historyLimit = 420;
/** One-minute bars kept for the sessions. */
export const sessionHistoryLimit = 4500;
/** Five-minute bars asked for the session archive. */
export const sessionArchiveLimit = 20_000;
/** One-minute bars loaded before the start of a replay. */
export const replayMinuteContextBars = 10_500;
/** Closed bars kept where the stretch of a unit is read, and for the second units. */
export const stretchHistoryLimit = 640;

/** The units of 5 to 30 seconds. */
export const secondFrames: readonly Frame[] = [5, 10, 15, 30].map(size => ({
  key: `${size}s`,
  label: `${size} s`,
  unit: 1,
  size,
  minutes: size / 60,
}));

/** The units of the chart and the tables; the last one is the day. */
export const frames: readonly Frame[] = [
  { key: 'tick', label: '100 ticks' },
  ...secondFrames,
  { key: '1m', label: '1 min', unit: 2, size: 1, minutes: 1 },
  { key: '5m', label: '5 min', unit: 2, size: 5, minutes: 5 },
  { key: '15m', label: '15 min', unit: 2, size: 15, minutes: 15 },
  { key: '30m', label: '30 min', unit: 2, size: 30, minutes: 30 },
  { key: '1h', label: '1 h', unit: 3, size: 1, minutes: 60 },
  { key: '2h', label: '2 h', unit: 3, size: 2, minutes: 120 },
  { key: '4h', label: '4 h', unit: 3, size: 4, minutes: 240 },
  { key: '1d', label: '1 j', unit: 4, size: 1, minutes: 1440 },
];

/** Windows of minutes that end now and slide with the clock. */
export const rollingFrames: readonly Frame[] = [
  { key: 'last-30m', label: '30 min continu', minutes: 30, rolling: true },
  { key: 'last-1h', label: 'Dernière heure', minutes: 60, rolling: true },
  { key: 'last-2h', label: '2 dernières heures', minutes: 120, rolling: true },
  { key: 'last-4h', label: '4 dernières heures', minutes: 240, rolling: true },
];

/** The same windows under the labels of the alerts. */
export const rollingAlertFrames: readonly Frame[] = rollingFrames.map(frame => {
  const minutes = frame.minutes!;
  return { ...frame, label: minutes < 60 ? `${minutes} min continu` : `${minutes / 60} h continu` };
});

/** Windows of some days and the trading week. */
export const multiDayFrames: readonly Frame[] = [
  { key: 'last-2d', label: '2 J continu', rolling: true, days: 2 },
  { key: 'last-3d', label: '3 J continu', rolling: true, days: 3 },
  { key: 'last-5d', label: '5 J continu', rolling: true, days: 5 },
  { key: 'week', label: '1 semaine', rolling: true, week: true },
];

/** Every unit that is built from daily bars. */
export const aggregateDayFrames: readonly Frame[] = [
  ...multiDayFrames,
  { key: 'two-weeks', label: '2 semaines', rolling: true, period: 'fortnight' },
  { key: 'last-2-weeks', label: '2 semaines continu', rolling: true, days: 10 },
  { key: 'month', label: '1 mois', rolling: true, period: 'month' },
  { key: 'last-month', label: '1 mois continu', rolling: true, period: 'trailing-month' },
];

/** The rows of the indicator tables: each unit with its rolling twin, then the multi-day units. */
export const indicatorFrames: readonly Frame[] = [
  ...frames.flatMap(frame => [
    frame,
    ...rollingFrames.filter(rolling => frame.minutes !== undefined && rolling.minutes === frame.minutes),
  ]),
  ...aggregateDayFrames,
];

/**
 * Whether a unit is built from daily bars. The fixed units of a replay carry their length in `period`, so only a
 * named period counts.
 */
export function isMultiDay(frame: { days?: number; week?: boolean; period?: string | number }): boolean {
  return Boolean(frame.days || frame.week || typeof frame.period === 'string');
}
