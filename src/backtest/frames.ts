import { calendarDay } from '../market-time/time/clock';
import { frames, secondFrames } from '../market-time/time/frames';
import { longestAverage } from '../tables-alerts/conditions/average';

/** Closed bars that each unit of a run keeps: the longest average, and the one before it. */
export const historySize = longestAverage + 1;

const minuteFrames = frames.filter(({ key, minutes = 0 }) => minutes >= 1 && key !== '1d');

/**
 * The units of the backtests: key, label and length in ms. Length 0 is the unit that counts trades; a day is the
 * futures day, whatever its length.
 */
export const testFrames: readonly (readonly [key: string, label: string, duration: number])[] = [
  ['1s', '1 s', 1000],
  ...secondFrames.map(({ key, label, size }) => [key, label, size! * 1000] as const),
  ['100t', '100 ticks', 0],
  ...minuteFrames.map(({ key, label, minutes }) => [key, label, minutes! * 60_000] as const),
  ['1d', '1 jour Globex', calendarDay],
];

/** The length in ms of each unit. */
export const testFrameDurations: ReadonlyMap<string, number> = new Map(
  testFrames.map(([key, , duration]) => [key, duration]),
);

/** Whether a unit can be built from source bars of so many ms, 0 for trades. */
export function supportsFrame(frame: string, resolution: number): boolean {
  return (testFrameDurations.get(frame) ?? -1) >= resolution;
}
