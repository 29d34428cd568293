import { isWholeBar } from '../candles/bars';
import { chartStructurePivots, type StructurePivot } from '../structure/patterns';
import type { Bar } from '../types';
import { runningMean } from './means';
import { trueRange } from './oscillators';
import { type SqueezeValue, squeezeLength, ttmSqueezeSeries } from './ttm-squeeze';

/** Name of the wave lines among the overlays of a unit. */
export const elliottOverlay = 'Vagues d’Elliott';

/** The squeeze at one bar, with the room that the market takes. */
export interface WideSqueezeValue extends SqueezeValue {
  on: boolean;
  /** Mean true range of the window. */
  atr: number;
  /** Width of the Bollinger bands over that of the Keltner channel, when the latter has one. */
  ratio?: number;
}

/** The squeeze of the last bar in one line. */
export type SqueezeReading =
  | { ready: false; text: string }
  | (WideSqueezeValue & {
      ready: true;
      released: boolean;
      /** 0 during a squeeze, else the sign of the momentum. */
      direction: number;
      accelerating: boolean;
      text: string;
    });

/** The squeeze series with the average true range and the ratio of the widths. */
export function squeezeSeries(
  bars: readonly Bar[],
  length = squeezeLength,
): (WideSqueezeValue | undefined)[] {
  let meanRange = runningMean(length);
  return ttmSqueezeSeries(bars, length).map((value, index) => {
    const bar = bars[index];
    const close = bars[index - 1]?.c;
    const range = Number.isFinite(close) ? trueRange(bar, close) : bar.h - bar.l;
    if (!Number.isFinite(range)) meanRange = runningMean(length);
    const atr = Number.isFinite(range) ? meanRange(range) : undefined;
    if (!value || atr === undefined) return undefined;
    const channel = value.kcUpper - value.kcLower;
    const ratio = channel > 0 ? (value.bbUpper - value.bbLower) / channel : undefined;
    // The values are new and nobody else's: no copy of each.
    return Object.assign(value, { on: value.squeeze, atr, ratio });
  });
}

/** The squeeze of the last bar. */
export function ttmSqueeze(bars: readonly Bar[]): SqueezeReading {
  // One bar more than the momentum needs, so that the last one has a momentum before it.
  const [previous, last] = squeezeSeries(bars.slice(-2 * squeezeLength)).slice(-2);
  const momentum = last?.momentum;
  if (!last || momentum === undefined)
    return { ready: false, text: 'TTM Squeeze · historique insuffisant (39 clôtures minimum)' };
  const side = Math.sign(momentum);
  const accelerating = previous?.momentum !== undefined && Math.abs(momentum) > Math.abs(previous.momentum);
  const state = last.on ? 'compression' : last.release ? 'sortie de compression' : 'hors compression';
  const trend = side > 0 ? 'haussier' : side < 0 ? 'baissier' : 'neutre';
  const pace = accelerating ? 'en accélération' : 'en ralentissement';
  return {
    ...last,
    ready: true,
    released: last.release,
    direction: last.on ? 0 : side,
    accelerating,
    text: `TTM Squeeze · ${state} · momentum ${trend} ${pace}`,
  };
}

/** A swing of an Elliott count. */
export interface WavePoint {
  time: number;
  price: number;
  /** 0 to 5, then A to C. */
  label: string;
}

/** The impulse that the last swings form. Without one there are no points, and the fields below `text` are absent. */
export interface ElliottCount {
  ready: boolean;
  points: WavePoint[];
  text: string;
  side?: 1 | -1;
  /** A count never votes. */
  direction?: 0;
  waves?: WaveCount;
  /** The fifth wave is still to come. */
  forming?: boolean;
  /** Waves of the correction after a complete impulse. */
  correction?: number;
}

type WaveCount = 3 | 4 | 5;

const waveLabels = ['0', '1', '2', '3', '4', '5', 'A', 'B', 'C'];
const leastBars = 20;
/** Bars after which a last swing is too old to count. */
const countLife = 40;

function isUsable(bar: Bar): boolean {
  const { time, h, l } = bar;
  return isWholeBar(bar) && [time, h, l].every(Number.isFinite) && h >= l;
}

/** Swing highs and lows in turn: of several on one side the most extreme, and none from a bar that is both. */
function alternatingPivots(bars: readonly Bar[]): StructurePivot[] {
  const candidates = chartStructurePivots(bars, 2, 2).sort((a, b) => a.index - b.index);
  const kept: StructurePivot[] = [];
  candidates.forEach((pivot, position) => {
    if (candidates[position - 1]?.index === pivot.index || candidates[position + 1]?.index === pivot.index)
      return;
    const last = kept.at(-1);
    if (last?.field !== pivot.field) kept.push(pivot);
    else if (isBeyond(pivot.price, last)) kept[kept.length - 1] = pivot;
  });
  return kept;
}

const isBeyond = (price: number, { field, price: extreme }: StructurePivot) =>
  field === 'h' ? price > extreme : price < extreme;

/** The direction of an impulse that starts at this swing. */
const impulseSide = ({ field }: StructurePivot) => (field === 'l' ? 1 : -1);

/** Whether swings have the proportions of an impulse of so many waves, and of the correction after it. */
function isImpulse(pivots: readonly StructurePivot[], waves: WaveCount, correction = 0): boolean {
  const side = impulseSide(pivots[0]);
  const [p0, p1, p2, p3, p4, p5, a, b, c] = pivots.map(({ price }) => price * side);
  return (
    p1 > p0 &&
    p2 > p0 &&
    p2 < p1 &&
    p3 > p1 &&
    (waves < 4 || (p4 > p1 && p4 < p3)) &&
    (waves < 5 || (p5 > p3 && p3 - p2 >= Math.min(p1 - p0, p5 - p4))) &&
    (correction < 1 || (a < p5 && a > p0)) &&
    (correction < 2 || (b > a && b < p5)) &&
    (correction < 3 || (c < a && c > p0))
  );
}

/** The count that the last swings give for so many waves, unless later bars have undone it. */
function countWaves(
  bars: readonly Bar[],
  swings: readonly StructurePivot[],
  waves: WaveCount,
  correction = 0,
): ElliottCount | undefined {
  const pivots = swings.slice(-(waves + 1 + correction));
  if (!isImpulse(pivots, waves, correction)) return undefined;
  const last = pivots.at(-1)!;
  const later = bars.slice(last.index + 1);
  if (later.length > countLife || later.some(bar => isBeyond(bar[last.field], last))) return undefined;

  const side = impulseSide(pivots[0]);
  const forming = waves < 5;
  const overlap = side > 0 ? 'l' : 'h';
  if (forming && later.some(bar => (bar[overlap] - pivots[1].price) * side <= 0)) return undefined;

  const stage = forming
    ? ' en formation'
    : correction
      ? ` · correction ${waveLabels[5 + correction]}`
      : ' achevée';
  return {
    ready: true,
    points: pivots.map(({ bar, price }, wave) => ({ time: bar.time, price, label: waveLabels[wave] })),
    text: `Elliott · impulsion ${side > 0 ? 'haussière' : 'baissière'} 1–${waves}${stage} · décompte indicatif, pivots confirmés (2 bougies)`,
    side,
    direction: 0,
    waves,
    forming,
    correction,
  };
}

/** The Elliott impulse of the last confirmed swings: the deepest correction first, then the impulses that form. */
export function elliottWaves(bars: readonly Bar[]): ElliottCount {
  const usable = bars.filter(isUsable);
  if (usable.length < leastBars)
    return { ready: false, points: [], text: 'Elliott · historique insuffisant' };
  const swings = alternatingPivots(usable);

  for (let correction = Math.min(3, swings.length - 6); correction >= 0; correction--) {
    const count = countWaves(usable, swings, 5, correction);
    if (count) return count;
  }
  // An impulse whose fifth wave failed may not start a new count inside itself.
  const failed = swings.length >= 6 && isImpulse(swings.slice(-6, -1), 4);
  if (!failed)
    for (const waves of [4, 3] as const) {
      const count = swings.length > waves ? countWaves(usable, swings, waves) : undefined;
      if (count) return count;
    }
  return {
    ready: true,
    points: [],
    text: 'Elliott · aucun décompte valide sur les pivots confirmés',
  };
}
