import { mean, runningMean } from './means';
import type { Bar } from './types';

/** Name of the squeeze panel among the overlays of a unit. */
export const squeezeOverlay = 'TTM Squeeze';

/** Bars in the window of the bands, and momentum inputs in its regression. */
export const squeezeLength = 20;

/** The squeeze at one bar. */
export interface SqueezeValue {
  time: number;
  /** The Bollinger bands lie strictly inside the Keltner channel. */
  squeeze: boolean;
  /** The first bar after a squeeze. */
  release: boolean;
  /** Absent during its warm-up, like `direction`; `rising` also needs the momentum before. */
  momentum?: number;
  direction?: number;
  rising?: boolean;
  bbUpper: number;
  bbLower: number;
  kcUpper: number;
  kcLower: number;
  color: string;
}

function isSound({ h, l, c }: Bar): boolean {
  // A close between finite extremes is finite itself.
  return Number.isFinite(h) && Number.isFinite(l) && l <= c && c <= h;
}

/** The last value of the least-squares line through the inputs. */
function regressionEnd(inputs: readonly number[]): number {
  const centre = (inputs.length - 1) / 2;
  let covariance = 0;
  let variance = 0;
  for (let position = 0; position < inputs.length; position++) {
    const distance = position - centre;
    covariance += distance * inputs[position];
    variance += distance * distance;
  }
  return mean(inputs) + (covariance / variance) * centre;
}

function momentumColor(momentum: number | undefined, rising: boolean | undefined): string {
  if (momentum !== undefined && momentum >= 0) return rising === false ? '#357a58' : '#79e4ba';
  return rising ? '#a95461' : '#ff718a';
}

/**
 * The squeeze at every bar; a bar whose window is too short or holds an unsound bar has no value. Fails with a range
 * error when the length is not a whole number of at least 2.
 */
export function ttmSqueezeSeries(bars: readonly Bar[], length = squeezeLength): (SqueezeValue | undefined)[] {
  if (!Number.isInteger(length) || length < 2) throw new RangeError('Période TTM Squeeze invalide.');
  const values: (SqueezeValue | undefined)[] = [];
  let bandsAt = squeezeBands(length);
  // The inputs of the unbroken run of windows that ends at this bar, at most `length` of them.
  let inputs: number[] = [];

  bars.forEach((bar, index) => {
    const sound = isSound(bar);
    if (!sound) {
      bandsAt = squeezeBands(length);
      inputs = [];
    }
    const bands = sound ? bandsAt(bars, index) : undefined;
    if (!bands) {
      values.push(undefined);
      return;
    }
    const { middle, bbUpper, bbLower, kcUpper, kcLower } = bands;
    inputs.push(bar.c - middle);
    if (inputs.length > length) inputs.shift();
    let momentum = inputs.length === length ? regressionEnd(inputs) : undefined;
    if (momentum !== undefined && Math.abs(momentum) < 1e-10) momentum = 0;

    const previous = values[index - 1];
    const squeeze = bbUpper < kcUpper && bbLower > kcLower;
    const rising =
      momentum === undefined || previous?.momentum === undefined ? undefined : momentum > previous.momentum;
    values.push({
      time: bar.time,
      squeeze,
      release: !squeeze && previous?.squeeze === true,
      momentum,
      direction: momentum === undefined ? undefined : Math.sign(momentum),
      rising,
      bbUpper,
      bbLower,
      kcUpper,
      kcLower,
      color: momentumColor(momentum, rising),
    });
  });
  return values;
}

/** Reads sound bars one after the other; there are bands once there are `length` of them. */
function squeezeBands(length: number) {
  const closeMean = runningMean(length);
  const typicalMean = runningMean(length);
  const rangeMean = runningMean(length);
  return (bars: readonly Bar[], index: number) => {
    const { h, l, c } = bars[index];
    const average = closeMean(c);
    const typical = typicalMean((h + l + c) / 3);
    const range = rangeMean(h - l);
    if (average === undefined || typical === undefined || range === undefined) return undefined;
    let squares = 0;
    let highest = h;
    let lowest = l;
    for (let at = index + 1 - length; at <= index; at++) {
      const bar = bars[at];
      squares += (bar.c - average) ** 2;
      highest = Math.max(highest, bar.h);
      lowest = Math.min(lowest, bar.l);
    }
    const deviation = Math.sqrt(squares / length);
    return {
      /** What the momentum measures the close against. */
      middle: ((highest + lowest) / 2 + average) / 2,
      bbUpper: average + 2 * deviation,
      bbLower: average - 2 * deviation,
      kcUpper: typical + 1.5 * range,
      kcLower: typical - 1.5 * range,
    };
  };
}
