import {
  chartStructurePivots,
  type StructurePivot,
  type SwingField,
} from '../../market-time/structure/patterns';
import type { Bar } from '../../market-time/types';
import { number } from '../../shell/formats';
import { chartBars } from '../chart-data';
import { pivotRoom } from '../geometry';
import { palette, pivotFont } from '../palette';
import { type ChartInput, type ChartLayer, type Surface, slots } from '../types';
import { isFree } from './plot-texts';

const colors = { up: '#72df9a', down: '#ff9eab' };
const boxHeight = 14;
const step = boxHeight + 1;
const steps = 3;
/** Closed candles before the displayed ones that a replay looks at. */
const replayHistory = 500;

/** How swing highs and lows are found and which of them are named. */
export interface StructureLabels {
  visible: boolean;
  /** Candles on each side that a swing must stand out from. */
  left: number;
  right: number;
  labels: readonly string[];
}

/** Names the swing highs and lows of the displayed candles with their prices. */
export function structureLayer(read: () => StructureLabels | undefined): ChartLayer {
  return {
    id: 'structure',
    order: 50,
    plan(input) {
      const options = read();
      if (!options?.visible || !options.labels.length) return undefined;
      const pivots = shownPivots(input, options);
      return {
        pivotPadding: true,
        paint: [
          [
            slots.structure,
            surface => {
              for (const [pivot, index] of pivots) {
                const isUp = pivot.label === 'HH' || pivot.label === 'HL';
                drawStructureLabel(surface, pivot, surface.x(index), isUp ? colors.up : colors.down);
              }
            },
          ],
        ],
      };
    },
  };
}

/** The swings of the displayed candles with their places there, the newest first. */
function shownPivots(
  input: ChartInput,
  { left, right, labels }: StructureLabels,
): [StructurePivot, number][] {
  const { source, bars, endTime, replay, memo } = input;
  const { closed, chartArchive, revision, current } = source;
  // The whole history is searched once: a swing is named after the one before it, which may lie far back.
  const deps = [closed, closed.length, chartArchive, revision, current?.time, left, right, labels.join()];
  const history = memo('swings', [...deps, replay && bars.length, replay && endTime], () => {
    const all = replay ? chartBars(source, bars.length + replayHistory, endTime) : chartBars(source);
    const known = all.at(-1) === current ? all.slice(0, -1) : all;
    const pivots = new Map<Bar, StructurePivot[]>();
    for (const pivot of chartStructurePivots(known, left, right, labels))
      pivots.set(pivot.bar, [...(pivots.get(pivot.bar) ?? []), pivot]);
    return { bars: known, pivots };
  });
  const shown: [StructurePivot, number][] = [];
  for (let place = bars.length - 1; place >= 0; place--)
    for (const pivot of history.pivots.get(bars[place]) ?? []) {
      // Looking back, only candles on screen may have confirmed a swing.
      if (endTime === undefined || history.bars[pivot.index + right].time <= endTime)
        shown.push([pivot, place]);
    }
  return shown;
}

/** A swing that gets a label: `field` may be missing where the label tells the side. */
export interface LabelledPivot {
  price: number;
  label?: string;
  field?: SwingField;
}

/**
 * Writes the name and the price of a swing in a box beside it, unless it stands there already. All swings on the
 * candles share the free places; where none is left the swing keeps no label.
 */
export function drawStructureLabel(
  surface: Surface,
  { price, label = '', field }: LabelledPivot,
  origin: number,
  color: string,
): void {
  const { left, right, top, bottom, taken, y, measure } = surface;
  const tip = y(price);
  if (!(tip >= top && tip <= bottom)) return;
  const text = `${label} ${number(price)}`;
  const width = measure(text, pivotFont) + 8;
  const centre = Math.min(right - width / 2, Math.max(left + width / 2, origin));
  if (taken.some(other => other.text === text && Math.abs((other.left + other.right) / 2 - centre) < 1))
    return;
  const isAbove = field === 'h' || ['HH', 'LH', 'EQH'].includes(label);

  for (let row = 0; row < steps; row++) {
    const boxTop = isAbove ? tip - 20 - row * step : tip + 5 + row * step;
    const place = {
      left: centre - width / 2,
      right: centre + width / 2,
      top: boxTop,
      bottom: boxTop + boxHeight,
    };
    if (place.top < 0 || place.bottom > bottom + pivotRoom) return;
    if (!isFree(surface, place)) continue;
    surface.line(origin, tip, origin, isAbove ? place.bottom : place.top, color);
    taken.push({
      ...place,
      text,
      write() {
        surface.box(place.left, place.top, width, boxHeight, color);
        surface.text(text, centre, place.top + 10, { color: palette.ink, align: 'center', font: pivotFont });
      },
    });
    return;
  }
}
