import { hour, minute } from '../../market-time/time/clock';

/** How long the wires' headlines are kept. */
const wireWindow = 36 * hour;

/** How far the computer's clock may lag behind a source's. */
export const clockTolerance = minute;

/** Whether a value is a time of the last 36 hours. */
export const isRecent = (time: unknown, now: number): time is number =>
  typeof time === 'number' && time >= now - wireWindow && time <= now + clockTolerance;
