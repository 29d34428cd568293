import type { Bar, ChartLevel } from '../market-time/types';
import type { ChartView } from './chart-view';
import type { Rows } from './geometry';
import { crisp } from './geometry';
import type { Placed } from './level-labels';
import { palette, textFont } from './palette';
import type { ChartFacts, ChartInput, LevelMark, Surface } from './types';

/** A label of the price column with its finished texts. */
export interface PriceLabel extends Pick<ChartLevel, 'price' | 'color' | 'kind'> {
  line: LevelMark['line'];
  name: string;
  value: string;
  font: string;
}

/** The surface with all that the chart's own drawing needs besides. */
export interface Drawing extends Surface, Pen {
  readonly input: ChartInput;
  readonly facts: ChartFacts;
  readonly view: ChartView;
  readonly rows: Rows;
  readonly lastVolume: string;
  readonly marks: readonly LevelMark[];
  readonly labels: readonly Placed<PriceLabel>[];
}

/** Draws sharp lines, candles and texts in layout pixels. */
export interface Pen extends Pick<Surface, 'context' | 'text' | 'line' | 'measure' | 'box' | 'isOutside'> {
  /** `bodyWidth` and `wick` in pixels; `y` gives the height of a price. */
  candle(x: number, bar: Bar, y: (price: number) => number, bodyWidth: number, wick?: number): void;
  /** A text in dark ink on a filled box, centred in it. */
  badge(text: string, left: number, top: number, width: number, height: number, font: string): void;
}

/** Measuring costs more than drawing, and nearly every text of a frame stood in the one before. */
const widths = new Map<string, Map<string, number>>();

/** The rows of a drawing that have pixels, in layout pixels. */
export interface Band {
  top: number;
  bottom: number;
}

const everything: Band = { top: -Infinity, bottom: Infinity };

/** No text is higher. */
const textHeight = 40;

/** The colour of a candle by its direction. */
function candleColor({ o, c }: Pick<Bar, 'o' | 'c'>): string {
  if (c > o) return palette.up;
  return c < o ? palette.down : palette.flat;
}

/**
 * So many layout pixels are a whole number of the screen's at 125, 150 and 175 %. A canvas of another size is stretched
 * by a pixel, which blurs it.
 */
export const pixelStep = 4;

/** The next size at which a canvas is sharp. */
export const wholePixels = (size: number): number => Math.ceil(size / pixelStep) * pixelStep;

/** Gives a canvas the pixels that its screen shows for its layout size, and empties it. Answers the pixel ratio. */
export function clearCanvas(
  canvas: HTMLCanvasElement,
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
): number {
  const ratio = canvas.ownerDocument.defaultView?.devicePixelRatio || 1;
  const columns = Math.round(width * ratio);
  const rows = Math.round(height * ratio);
  if (canvas.width !== columns) canvas.width = columns;
  if (canvas.height !== rows) canvas.height = rows;
  // Also drops the clips and styles that a failed drawing left behind.
  context.reset();
  context.scale(ratio, ratio);
  return ratio;
}

/** The drawing tools of a canvas with a given pixel ratio. They skip what lies outside the band. */
export function createPen(context: CanvasRenderingContext2D, ratio: number, band = everything): Pen {
  const isOutside = (from: number, to: number) => to < band.top || from > band.bottom;
  const pen: Pen = {
    context,
    isOutside,

    text(text, x, y, { color = palette.text, align = 'left', font = textFont } = {}) {
      if (isOutside(y - textHeight, y + textHeight)) return;
      context.font = font;
      context.textAlign = align;
      context.fillStyle = color;
      context.fillText(text, x, Math.round(y * ratio) / ratio);
    },

    line(x1, y1, x2, y2, color, dash = [], width = 1) {
      if (isOutside(Math.min(y1, y2) - width, Math.max(y1, y2) + width)) return;
      const straight = x1 === x2 || y1 === y2;
      const shiftX = x1 === x2 ? crisp(x1, width, ratio) - x1 : 0;
      const shiftY = y1 === y2 ? crisp(y1, width, ratio) - y1 : 0;
      context.strokeStyle = color;
      context.lineWidth = straight ? Math.max(1, Math.round(width * ratio)) / ratio : width;
      context.setLineDash(dash as number[]);
      context.beginPath();
      context.moveTo(x1 + shiftX, y1 + shiftY);
      context.lineTo(x2 + shiftX, y2 + shiftY);
      context.stroke();
      if (dash.length) context.setLineDash([]);
    },

    candle(x, bar, y, bodyWidth, wick = 1) {
      const thin = Math.max(1, Math.round(wick * ratio));
      let wide = Math.max(thin, Math.round(bodyWidth * ratio));
      // The wick stands exactly in the middle of the body.
      if ((wide - thin) % 2) wide--;
      const left = Math.round(x * ratio - thin / 2);
      const block = (from: number, to: number, start: number, width: number) => {
        const top = Math.round(y(from) * ratio);
        const height = Math.max(Math.round(ratio), Math.round(y(to) * ratio) - top);
        context.fillRect(start / ratio, top / ratio, width / ratio, height / ratio);
      };
      context.fillStyle = candleColor(bar);
      block(bar.h, bar.l, left, thin);
      block(Math.max(bar.o, bar.c), Math.min(bar.o, bar.c), left - (wide - thin) / 2, wide);
    },

    measure(text, font) {
      let known = widths.get(font);
      if (!known || known.size >= 4000) widths.set(font, (known = new Map()));
      let width = known.get(text);
      if (width !== undefined) return width;
      const shape = text.replace(/\d/g, '0');
      width = known.get(shape);
      if (width === undefined) {
        context.font = font;
        width = context.measureText(shape).width;
      }
      known.set(shape, width).set(text, width);
      return width;
    },

    box(left, top, width, height, color) {
      if (isOutside(top - 1, top + height + 1)) return;
      const from = Math.round(top * ratio);
      const pixels = Math.max(1, Math.round((top + height) * ratio) - from);
      context.fillStyle = color;
      context.fillRect(
        Math.round(left * ratio) / ratio,
        from / ratio,
        // Rounded by itself, so that columns side by side are equally wide.
        Math.max(1, Math.round(width * ratio)) / ratio,
        pixels / ratio,
      );
    },

    badge(text, left, top, width, height, font) {
      pen.box(left, top, width, height, palette.cursor);
      pen.text(text, left + width / 2, top + height - 5, { color: palette.ink, align: 'center', font });
    },
  };
  return pen;
}
