/*
 * Paints price zones as veiled boxes and structure breaks as horizontal lines, for each unit whose
 * overlays ask for them. `plan` collects the candle series of those units, has the zones detected
 * up to the cutoff and splits them into boxes and marks. Two paint steps then use the same lists:
 * shapes first, names in a slot of their own. Both rely on the same helpers for start, end and
 * visibility, so a shape and its name can't disagree.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import { indicatorFrames } from '../../market-time/time/frames';
import {
  type ChartZone,
  chartZones,
  type StructureMark,
  type ZoneBox,
  zoneKinds,
} from '../detectors/chart-zones';
import { axisFont } from '../palette';
import { type ChartLayer, type Surface, slots } from '../types';
import { nameLine, namesSlot } from './plot-texts';
import { clipToPlot } from './segments';

/**
 * Colours must stay in six-digit form, since the fill is made by appending two digits of opacity
 * to them.
 */
const colors = {
  FVG: { bullish: '#55dcb0', bearish: '#ffa1ac', dash: [3, 3] },
  IFVG: { bullish: '#8ed6ff', bearish: '#dcb6ff', dash: [6, 3] },
  OB: { bullish: '#a3e387', bearish: '#ff9879', dash: [] },
  mark: { bullish: '#86e6b8', bearish: '#ff9d9a' },
} as const;
/** About a sixth of the full colour. */
const veil = '28';
/**
 * In pixels: a box this narrow or narrower is drawn without a name.
 */
const leastNamedWidth = 48;

/** Price gaps, order blocks and breaks of the market structure, of all units that show them. */
export function zonesLayer(): ChartLayer {
  return {
    id: 'zones',
    order: 50,
    plan(input) {
      // A unit without a loaded series is skipped. The chart's own unit is taken from
      // `input.source`, the others from `input.series`.
      const sources = indicatorFrames.flatMap(frame => {
        if (!input.overlays[frame.key]?.some(kind => zoneKinds.includes(kind))) return [];
        const source = frame.key === input.unitKey ? input.source : input.series.get(frame.key);
        return source ? [{ frame, source }] : [];
      });
      if (!sources.length) return undefined;
      const zones = chartZones(sources, input.overlays, input.cutoff);
      // The two shapes are told apart by their fields: boxes carry `tag`, marks carry `kind`. A
      // new sort of zone needs one of them to be painted at all.
      const boxes = zones.filter(zone => 'tag' in zone);
      const marks = zones.filter(zone => 'kind' in zone);
      return {
        label: 'Zones techniques par unité.',
        paint: [
          [slots.zones, surface => drawZones(surface, boxes, marks)],
          [namesSlot, surface => nameZones(surface, boxes, marks)],
        ],
      };
    },
  };
}

type UnitBox = Extract<ChartZone, ZoneBox>;
type UnitMark = Extract<ChartZone, StructureMark>;

/** The middle of the last candle that began by a time, or the left edge. */
function placeOf({ bars, left, x }: Surface, time: number): number {
  // One millisecond more makes a candle that begins exactly at `time` count. With candles at 10:00
  // and 10:05, 10:03 gives the first and 10:05 the second. Units differ, so a time often falls
  // inside a displayed candle.
  const index = firstBarFrom(bars, time + 1) - 1;
  return index < 0 ? left : x(index);
}

function boxStyle({ tag, bullish }: UnitBox): { color: string; dash: readonly number[] } {
  // Tags other than the two gap kinds share the style of `OB`.
  const { dash, ...style } = colors[tag === 'FVG' || tag === 'IFVG' ? tag : 'OB'];
  return { color: bullish ? style.bullish : style.bearish, dash };
}

/**
 * Half a candle to the left, so the box begins at the candle's edge rather than its middle, but
 * never left of the plot.
 */
const boxStart = (surface: Surface, { time }: UnitBox) =>
  Math.max(surface.left, placeOf(surface, time) - surface.spacing / 2);

/** Whether a mark reaches into the plot. */
function isShown({ bars, top, bottom, y }: Surface, { price, end }: UnitMark): boolean {
  const height = y(price);
  // A mark without an end is still open and can't lie before the first candle. `bars` must not be
  // empty here.
  return !(end !== undefined && end < bars[0].time) && height >= top && height <= bottom;
}

const markColor = ({ bullish }: UnitMark) => (bullish ? colors.mark.bullish : colors.mark.bearish);
const markEnd = (surface: Surface, { end }: UnitMark) =>
  end === undefined ? surface.right : placeOf(surface, end);

function drawZones(surface: Surface, boxes: readonly UnitBox[], marks: readonly UnitMark[]): void {
  const { right, y, line, box } = surface;
  clipToPlot(surface);
  for (const zone of boxes) {
    const start = boxStart(surface, zone);
    const high = y(zone.high);
    const low = y(zone.low);
    const { color, dash } = boxStyle(zone);
    // Heights grow downwards, so this skips boxes wholly below or wholly above the plot; one that
    // is partly visible stays and is clipped.
    if (high > surface.bottom || low < surface.top) continue;
    // `#55dcb0` becomes `#55dcb028`: the same colour for fill and edges, only thinner in the fill.
    box(start, high, right - start, low - high, color + veil);
    line(start, high, right, high, color, dash);
    line(start, low, right, low, color, dash);
  }
  for (const mark of marks) {
    if (!isShown(surface, mark)) continue;
    const height = y(mark.price);
    const color = markColor(mark);
    const end = markEnd(surface, mark);
    const hasEnded = mark.end !== undefined;
    // Long dashes mean that the mark has ended, short ones that it still runs to the right edge.
    line(placeOf(surface, mark.time), height, end, height, color, hasEnded ? [6, 2] : [3, 3]);
    // A square of 4 pixels, centred on the point where the mark ended.
    if (hasEnded) box(end - 2, height - 2, 4, 4, color);
  }
}

function nameZones(surface: Surface, boxes: readonly UnitBox[], marks: readonly UnitMark[]): void {
  const { left, right, top, bottom, y, measure } = surface;
  // The newest first: where there is no room for all, they are the ones that count.
  for (const mark of marks.toReversed()) {
    if (!isShown(surface, mark)) continue;
    const { kind, liquidity, unit } = mark;
    // The true height goes to `line`, while the text's own height is held inside the plot, so a
    // name near the border stays readable.
    const height = y(mark.price);
    const text = `${kind === 'Liquidity Sweeps' ? `Sweep ${liquidity}` : kind} · ${unit}`;
    nameLine(surface, {
      text,
      unit,
      x: Math.max(left + measure(text, axisFont) + 4, markEnd(surface, mark) - 4),
      y: Math.max(top + 10, Math.min(bottom - 4, height - 4)),
      line: height,
      color: markColor(mark),
    });
  }
  for (const zone of boxes.toReversed()) {
    const high = y(zone.high);
    // The same limits as in `drawZones`, plus the least width, so no name appears without its box.
    if (right - boxStart(surface, zone) <= leastNamedWidth || high > bottom || y(zone.low) < top) continue;
    nameLine(surface, {
      text: `${zone.tag} · ${zone.unit}`,
      unit: zone.unit,
      x: right - 4,
      y: Math.max(top + 10, high + 9),
      line: high,
      color: boxStyle(zone).color,
    });
  }
}
