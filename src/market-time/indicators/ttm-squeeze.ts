import { soundRange } from '../candles/bars';
import { readPrices } from '../candles/price-rows';
import type { Bar } from '../types';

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

/** The last value of the least-squares line through the inputs from a place on. */
function regressionEnd(inputs: Float64Array, from: number, length: number): number {
  const centre = (length - 1) / 2;
  const origin = inputs[from];
  let covariance = 0;
  let sum = 0;
  // Measured from the first one, inputs that are all equal give exactly that value.
  for (let position = 1; position < length; position++) {
    const input = inputs[from + position] - origin;
    covariance += (position - centre) * input;
    sum += input;
  }
  const variance = (length * (length * length - 1)) / 12;
  return origin + sum / length + (covariance / variance) * centre;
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
  const bandsAt = squeezeBands(bars, length);
  const inputs = new Float64Array(bars.length);
  /** Sound bars in an unbroken run that ends here. */
  let sound = 0;

  bars.forEach((bar, index) => {
    sound = soundRange(bar) ? sound + 1 : 0;
    if (sound < length) {
      values.push(undefined);
      return;
    }
    const first = index + 1 - length;
    const { middle, bbUpper, bbLower, kcUpper, kcLower } = bandsAt(first);
    inputs[index] = bar.c - middle;
    let momentum = sound >= 2 * length - 1 ? regressionEnd(inputs, first, length) : undefined;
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

/** Reads the bands of the window that begins at a bar. All units with a squeeze ask for all of theirs at a full minute. */
function squeezeBands(bars: readonly Bar[], length: number) {
  const { h: highs, l: lows, c: closes } = readPrices(bars);
  return (first: number) => {
    // Measured from the first close: a flat market then has no width at all.
    const origin = closes[first];
    let highest = highs[first];
    let lowest = lows[first];
    let closeSum = 0;
    let squares = 0;
    let typicalSum = 0;
    let rangeSum = 0;
    for (let at = first; at < first + length; at++) {
      const high = highs[at];
      const low = lows[at];
      const close = closes[at] - origin;
      if (high > highest) highest = high;
      if (low < lowest) lowest = low;
      closeSum += close;
      squares += close * close;
      typicalSum += (high - origin + (low - origin) + close) / 3;
      rangeSum += high - low;
    }
    const mean = closeSum / length;
    const average = origin + mean;
    const deviation = Math.sqrt(Math.max(0, squares / length - mean * mean));
    const typical = origin + typicalSum / length;
    const range = rangeSum / length;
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
