import { frames } from '../../../market-time/time/frames';
import type { TouchDeadline } from '../types';

/** The units whose past can be asked. */
export const potFrames = frames.filter(({ minutes }) => minutes !== undefined);

/** A time or a number of bars within which a price must be touched. */
export interface PotHorizon {
  value: string;
  text: string;
  deadline: TouchDeadline;
}

const times = [
  [15, '15 min'],
  [30, '30 min'],
  [60, '1 h'],
  [120, '2 h'],
  [240, '4 h'],
  [480, '8 h'],
  [1440, '1 jour'],
] as const;

/** The horizons of the POT, in their order. */
export const potHorizons: readonly PotHorizon[] = [
  ...times.map(([minutes, label]) => ({
    value: `time:${minutes}`,
    text: `${label} max.`,
    deadline: { ms: minutes * 60_000 },
  })),
  ...[1, 3, 5, 10, 20, 30].map(count => ({
    value: String(count),
    text: `${count} bougie${count > 1 ? 's' : ''} max.`,
    deadline: { count },
  })),
];
