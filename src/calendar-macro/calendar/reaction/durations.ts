import { secondFrames } from '../../../market-time/time/frames';

/** The minutes over which the move after a release is measured. */
export const ecoDurations = [1, 2, 3, 5, 10, 15, 30, 60, 120, 240];

/** All horizons in minutes: those of the second candles, then the others. */
const reactionHorizons: readonly number[] = [...secondFrames.map(({ minutes }) => minutes!), ...ecoDurations];

/** A horizon in words: "30 s", "15 min", "4 h". */
export function economicDurationLabel(minutes: number): string {
  if (minutes < 1) return `${Math.round(minutes * 60)} s`;
  return minutes < 60 ? `${minutes} min` : `${minutes / 60} h`;
}

/** Fills a select with the horizons; those of the second candles can be switched off. */
export function fillHorizons(select: HTMLSelectElement, chosen: number): void {
  select.replaceChildren(
    ...reactionHorizons.map(minutes => new Option(economicDurationLabel(minutes), String(minutes))),
  );
  select.value = String(chosen);
}

/** Allows or forbids the horizons of the second candles; a forbidden choice becomes five minutes. */
export function allowSeconds(select: HTMLSelectElement, allowed: boolean): void {
  for (const option of select.options) if (Number(option.value) < 1) option.disabled = !allowed;
  if (!allowed && Number(select.value) < 1) select.value = '5';
}
