import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { chartBars } from '../chart-data';
import { alignToBars } from '../indicators/adx';
import type { ClosedStudy } from '../indicators/closed-study';
import { unitDeps } from '../layers/unit-deps';
import { clearCanvas, createPen, type Pen, wholePixels } from '../surface';
import type { ChartInput, ChartLayer, ChartLayout } from '../types';

const laneFont = '10px system-ui';

/** The closed candles of a unit with the value of an indicator at each. */
interface UnitValues<Value> {
  bars: readonly Bar[];
  values: readonly (Value | undefined)[];
}

/** The place of one unit in a panel under the chart, in the columns of the chart above. */
export interface Lane extends Pick<Pen, 'context' | 'text' | 'line' | 'measure'> {
  frame: Frame;
  /** Place of the unit among those of the panel. */
  place: number;
  top: number;
  layout: ChartLayout;
  cutoff: number;
  /**
   * The values of an indicator under the candles on screen: at each, that of the unit's last candle that had closed by
   * its end. `limit` is the number of candles read.
   */
  read<Value, Settings extends unknown[]>(
    study: ClosedStudy<Settings, UnitValues<Value>>,
    limit: number,
    ...settings: Settings
  ): (Value | undefined)[];
  /** A level over the whole width with its label on the right. */
  guide(text: string, y: number, style: GuideStyle): void;
  /** A line through the values; a missing one interrupts it. */
  curve(
    values: readonly (number | undefined)[],
    y: (value: number) => number,
    color: string,
    width: number,
    dash?: readonly number[],
  ): void;
}

/** How a level of a panel looks. */
export interface GuideStyle {
  color: string;
  labelColor: string;
  dash?: readonly number[];
  /** Pixels between the plot and the label. */
  gap?: number;
  /** Pixels by which the label stands below its level. */
  shift?: number;
}

/** A panel under the chart that shows one indicator for all units that have it. */
export interface SubPanel {
  /** Begins the ids of its elements. */
  id: string;
  /** Name of the overlay that selects it for a unit. */
  overlay: string;
  laneHeight: number;
  /** All units stand in one lane. */
  shared?: boolean;
  /** What the panel says until there are candles. */
  waiting: string;
  /** Draws a unit and puts it into words. */
  draw(lane: Lane): string;
  /** Makes the title from those words. */
  title(summaries: readonly string[]): readonly (string | HTMLElement)[];
  /** The trader's settings of the indicator: another record after each change. */
  settings?(): unknown;
}

/** Puts a panel under the chart: it hides with its last unit and when something else stands in the chart's place. */
export function subPanelLayer(panel: SubPanel): ChartLayer {
  let units: Frame[] = [];
  return {
    id: panel.id,
    order: 60,
    plan({ overlays }) {
      units = indicatorFrames.filter(({ key }) => overlays[key]?.includes(panel.overlay));
      return undefined;
    },
    after(layout, input) {
      const section = $(`${panel.id}-panel`);
      const planned = units;
      // Without a new plan the chart is not what is shown.
      units = [];
      if (!section) return;
      paintHidden(section, !planned.length);
      if (planned.length) drawPanel(panel, planned, layout, input);
    },
  };
}

function drawPanel(
  panel: SubPanel,
  units: readonly Frame[],
  layout: ChartLayout | undefined,
  input: ChartInput,
): void {
  const title = $(`${panel.id}-title`)!;
  const canvas = $<HTMLCanvasElement>(`${panel.id}-canvas`)!;
  paintHidden(canvas, !layout || layout.bars.length < 2);
  if (canvas.hidden || !layout) {
    paintText(title, panel.waiting);
    return;
  }
  // The same width as the chart's own canvas: else the columns would not stand under its candles.
  const width = `${layout.width}px`;
  const height = wholePixels(panel.laneHeight * (panel.shared ? 1 : units.length));
  if (canvas.style.width !== width) canvas.style.width = width;
  if (canvas.style.height !== `${height}px`) canvas.style.height = `${height}px`;
  if (layout.width < 40) return;

  const { left, right, spacing } = layout;
  const ratio = canvas.ownerDocument.defaultView?.devicePixelRatio;
  const deps = [...unitDeps(input, [panel.overlay]), panel.settings?.(), width, left, right, spacing, ratio];
  // Closed candles change once in a while, the chart above with every trade.
  const written = input.memo(panel.id, deps, () => drawLanes(panel, canvas, height, units, layout, input));
  const text = written.map(part => (typeof part === 'string' ? part : part.textContent)).join('');
  if (title.textContent !== text) title.replaceChildren(...written);
}

/** Draws all lanes and answers the title. */
function drawLanes(
  panel: SubPanel,
  canvas: HTMLCanvasElement,
  height: number,
  units: readonly Frame[],
  layout: ChartLayout,
  input: ChartInput,
): readonly (string | HTMLElement)[] {
  const context = canvas.getContext('2d');
  if (!context) return [];
  const pen = createPen(context, clearCanvas(canvas, context, layout.width, height));
  const summaries = units.map((frame, place) => {
    const top = panel.shared ? 0 : place * panel.laneHeight;
    return panel.draw(createLane(pen, frame, place, top, layout, input));
  });
  // A shared lane has no room for the words of its units: they stand in the title.
  if (!panel.shared) paintAttribute(canvas, 'aria-label', summaries.join('. '));
  return panel.title(summaries);
}

function createLane(
  pen: Pen,
  frame: Frame,
  place: number,
  top: number,
  layout: ChartLayout,
  { series, source, unitKey, cutoff }: ChartInput,
): Lane {
  const { context, text, line } = pen;
  const { bars, x, left, right } = layout;
  const own = frame.key === unitKey ? source : series.get(frame.key);
  return {
    ...pen,
    frame,
    place,
    top,
    layout,
    cutoff,
    read(study, limit, ...settings) {
      const sample = study(frame, own, cutoff, chartBars, limit, ...settings);
      return alignToBars(frame, sample.bars, bars, layout.frame, cutoff).map(at => sample.values[at]);
    },
    guide(label, y, { color, labelColor, dash, gap = 5, shift = 0 }) {
      line(left, y, right, y, color, dash);
      text(label, right + gap, y + 3 + shift, { color: labelColor, font: laneFont });
    },
    curve(values, y, color, width, dash = []) {
      let isDrawing = false;
      context.beginPath();
      values.forEach((value, index) => {
        if (value === undefined) isDrawing = false;
        else {
          if (isDrawing) context.lineTo(x(index), y(value));
          else context.moveTo(x(index), y(value));
          isDrawing = true;
        }
      });
      context.strokeStyle = color;
      context.lineWidth = width;
      context.setLineDash(dash as number[]);
      context.stroke();
      context.setLineDash([]);
    },
  };
}

/** Writes the words of a unit at the top of its lane; on a phone the last of them may need a second row. */
export function writeSummary(lane: Lane, summary: string, font = laneFont, offset = 13): void {
  const { text, measure, layout, top } = lane;
  const left = layout.left + 4;
  const parts = summary.split(' · ');
  let count = parts.length;
  while (count > 1 && left + measure(parts.slice(0, count).join(' · '), font) > layout.width) count--;
  const style = { color: '#d7e5f5', font };
  text(parts.slice(0, count).join(' · '), left, top + offset, style);
  if (count < parts.length) text(parts.slice(count).join(' · '), left, top + offset + 12, style);
}
