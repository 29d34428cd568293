import { type ChartInput, type ChartLayer, type Surface, slots } from '../../../chart/types';
import { candleBounds } from '../../../market-time/time/clock';
import type { Bar, Frame, Span } from '../../../market-time/types';
import { clamp } from '../../../shell/values/clamp';
import type { ConsensusLogRow } from '../types';
import { proposalName } from './texts';

/** Places among the candles, in candles: 2.5 is the middle of the third. */
export interface PlottedSpan {
  from: number;
  to: number;
}

/** Where the zone of a proposal stands, in pixels. */
export interface ConsensusZone {
  left: number;
  width: number;
  top: number;
  bottom: number;
}

const colors = { 1: '#8aebba', '-1': '#ffacb9' } as const;
const captionGround = '#152132';
const captionFont = 'bold 11px system-ui';
const captionHeight = 19;
const leastWidth = 2;

function barSpan(frame: Frame, bar: Bar): Span {
  return frame.key === 'tick' ? { start: bar.time, end: bar.endTime ?? bar.time } : candleBounds(frame, bar);
}

/** Where a span of time lies over the candles; nothing when none of them holds a part of it. */
export function plottedSpan(
  bars: readonly Bar[],
  frame: Frame,
  { start, end }: Span,
): PlottedSpan | undefined {
  let from: number | undefined;
  let to: number | undefined;
  bars.forEach((bar, index) => {
    const span = barSpan(frame, bar);
    const length = span.end - span.start;
    const first = Math.max(start, span.start);
    const last = Math.min(end, span.end);
    if (!(length >= 0 && first <= last)) return;
    // A bar that only touches the span holds nothing of it; a single trade stands in the middle of its candle.
    if (length && first === last && end > start) return;
    const placeOf = (time: number) => index + (length ? (time - span.start) / length : 0.5);
    from ??= placeOf(first);
    to = placeOf(last);
  });
  return from === undefined || to === undefined ? undefined : { from, to };
}

/** The time that a proposal covers on a chart; nothing when it began after what the chart knows. */
function visibleSpan(
  { start, end, lastSeen }: ConsensusLogRow,
  { now, cutoff }: ChartInput,
): Span | undefined {
  const last = Math.min(end ?? lastSeen, now, cutoff);
  return last >= start ? { start, end: last } : undefined;
}

/** The box of a proposal: over its candles, from its stop to its target as far as the prices are on the chart. */
export function consensusLogGeometry(
  { side, stop, target }: Pick<ConsensusLogRow, 'side' | 'stop' | 'target'>,
  { from, to }: PlottedSpan,
  surface: Pick<Surface, 'left' | 'candleRight' | 'top' | 'bottom' | 'spacing' | 'y'>,
): ConsensusZone {
  const { left, candleRight: right, top, bottom, spacing, y } = surface;
  const startX = clamp(left + from * spacing, left, right);
  const endX = clamp(left + to * spacing, startX, right);
  const width = Math.min(Math.max(leastWidth, endX - startX), right - left);
  const box = { left: clamp((startX + endX - width) / 2, left, right - width), width };
  const [upper, lower] = side > 0 ? [y(target), y(stop)] : [y(stop), y(target)];
  if (!(lower > top && upper < bottom)) return { ...box, top, bottom };
  return { ...box, top: Math.max(top, upper), bottom: Math.min(bottom, lower) };
}

function drawCaption(surface: Surface, zone: ConsensusZone, texts: readonly string[], color: string): void {
  const { context, left, candleRight, top, bottom, measure, box } = surface;
  const room = candleRight - left;
  const text = texts.find(each => measure(each, captionFont) + 12 <= room) ?? texts[texts.length - 1];
  const width = Math.min(room, measure(text, captionFont) + 12);
  const start = clamp(zone.left, left, candleRight - width);
  const height = clamp(zone.top + 3, top, bottom - captionHeight - 1);
  box(start, height, width, captionHeight, captionGround);
  context.strokeRect(start, height, width, captionHeight);
  Object.assign(context, {
    font: captionFont,
    fillStyle: color,
    textAlign: 'center',
    textBaseline: 'middle',
  });
  context.fillText(text, start + width / 2, height + captionHeight / 2, Math.max(1, width - 8));
}

function drawZone(surface: Surface, row: ConsensusLogRow, span: PlottedSpan, texts: readonly string[]): void {
  const { context, left, candleRight, top, bottom } = surface;
  if (candleRight <= left || bottom <= top) return;
  const zone = consensusLogGeometry(row, span, surface);
  const color = colors[row.side];
  context.save();
  context.beginPath();
  context.rect(left, top, candleRight - left, bottom - top);
  context.clip();
  context.setLineDash([]);
  context.lineWidth = 1.5;
  context.strokeStyle = color;
  context.fillStyle = `${color}26`;
  context.fillRect(zone.left, zone.top, zone.width, zone.bottom - zone.top);
  context.strokeRect(zone.left, zone.top, zone.width, zone.bottom - zone.top);
  drawCaption(surface, zone, texts, color);
  context.restore();
}

/**
 * The chosen proposal of the consensus log over its candles. After each drawing `drawn` tells the proposal and whether
 * the chart holds its candles.
 */
export function consensusZoneLayer(
  read: () => ConsensusLogRow | undefined,
  drawn: (row: ConsensusLogRow | undefined, shown: boolean) => void,
): ChartLayer {
  let shown = false;
  return {
    id: 'consensus zone',
    order: 60,
    plan(input) {
      const row = read();
      const span = row && visibleSpan(row, input);
      const place = span && input.unit && plottedSpan(input.bars, input.unit, span);
      shown = place !== undefined;
      if (!place) return undefined;
      const name = proposalName(row);
      const full = `Consensus · ${name}${row.technicalRisk?.allowed === false ? ' · Filtré' : ''}`;
      return {
        paint: [[slots.consensus, surface => drawZone(surface, row, place, [full, name])]],
        label: `${full}.`,
      };
    },
    after: layout => drawn(read(), shown && layout !== undefined),
  };
}
