import { roundToTick } from '../market-time/levels/price-grid';
import type { Bar } from '../market-time/types';
import { number } from '../shell/formats';
import { $ } from '../shell/lookup';
import { clamp } from '../shell/values/clamp';
import type { ChartHit, ChartPlot } from './types';

/** Where a pointer stands in the browser's window. */
export type PointerPlace = Pick<PointerEvent, 'clientX' | 'clientY'>;

/** Reads prices at the heights of one pointer, with the chart's place of that moment. */
export interface PricePicker {
  /** The price at a height of the window, on the contract's grid. */
  priceAt(clientY: number): number;
  /** Pixels of the screen between the pointer and the line of a price. */
  distanceFrom(price: number): number;
}

/** Where a control of a price line stands on the canvas. */
export interface PriceAnchor {
  y: number;
  left: number;
  top: number;
  bottom: number;
  maxWidth: number;
}

/** What the main canvas remembers between two drawings: the selection, the price cursor and the last mapping. */
export interface ChartView {
  /** The mapping of the last drawing; absent until a drawing has its geometry. */
  readonly plot: ChartPlot | undefined;
  readonly visibleBars: readonly Bar[];
  readonly selectedBar: Bar | undefined;
  readonly priceCursorEnabled: boolean;
  readonly cursorPrice: number | undefined;
  setPriceCursor(enabled: boolean): void;
  /** Starts a drawing: gives the selected bar and forgets a selection that belongs to another unit or scope. */
  chartSelection(bars: readonly Bar[], key: string, scope: unknown): Bar | undefined;
  /** Tells where the drawing under way stands, and what lies under a point of it. */
  place(
    canvas: HTMLCanvasElement,
    plot: ChartPlot,
    hit?: (x: number, y: number) => ChartHit | undefined,
  ): void;
  /** Selects under the pointer; true when that changed something to draw. */
  selectChartCandle(event: PointerPlace): boolean;
  /** Absent outside the plot and where no order can be placed. */
  chartPricePicker(event: PointerPlace): PricePicker | undefined;
  chartPriceAt(event: PointerPlace): number | undefined;
  chartPriceAnchor(price: number): PriceAnchor | undefined;
}

const idleHint = 'Survole ou touche le graphique pour lire le prix.';

function writeCursorHint(text: string): void {
  const line = $('chart-cursor-hint');
  if (line) line.textContent = text;
}

/** The height of a price on a plot. */
export function plotY({ bottom, top, lower, span }: ChartPlot, price: number): number {
  return bottom - ((price - lower) * (bottom - top)) / span;
}

/** The memory of one main canvas, shared by all that draw on it. */
export function createChartView(writeHint: (text: string) => void = writeCursorHint): ChartView {
  let canvas: HTMLCanvasElement | undefined;
  let plot: ChartPlot | undefined;
  let hitAt: ((x: number, y: number) => ChartHit | undefined) | undefined;
  let visibleBars: readonly Bar[] = [];
  let selectedKey: string | undefined;
  let selectedScope: unknown;
  let selectedBar: Bar | undefined;
  let selectedHit: ChartHit | undefined;
  let priceCursorEnabled = false;
  let cursorPrice: number | undefined;

  /** 100-tick candles may share a start time; bars of other units are replaced by refreshed ones. */
  const isSelected = (bar: Bar) =>
    selectedKey === 'tick' ? bar === selectedBar : bar.time === selectedBar?.time;

  function forgetHit(): void {
    selectedHit?.forget?.();
    selectedHit = undefined;
  }

  function clearCursor(): void {
    cursorPrice = undefined;
    writeHint(idleHint);
  }

  /** The canvas may be scaled on the screen: its own pixels are those of its layout. */
  function screenScale() {
    const box = canvas?.getBoundingClientRect();
    if (!canvas || !box?.width || !box.height) return undefined;
    const { left, top } = box;
    return { left, top, x: canvas.clientWidth / box.width, y: canvas.clientHeight / box.height };
  }

  function locate({ clientX, clientY }: PointerPlace) {
    const scale = screenScale();
    return scale && { x: (clientX - scale.left) * scale.x, y: (clientY - scale.top) * scale.y, scale };
  }

  function priceAtY({ top, bottom, lower, span, tickSize = Number.NaN }: ChartPlot, y: number): number {
    const price = lower + ((bottom - clamp(y, top, bottom)) / (bottom - top)) * span;
    return roundToTick(price, tickSize);
  }

  function moveCursor(shown: ChartPlot, y: number): boolean {
    const price = priceAtY(shown, y);
    if (price === cursorPrice) return false;
    cursorPrice = price;
    writeHint(`Prix sélectionné · ${number(price)}`);
    return true;
  }

  function chartPricePicker(event: PointerPlace): PricePicker | undefined {
    const shown = plot;
    const pointer = locate(event);
    if (!shown || shown.readOnly || !visibleBars.length || !pointer) return undefined;
    const { left, right, top, bottom } = shown;
    const { x, y, scale } = pointer;
    if (x < left || x > right || y < top || y > bottom || bottom <= top) return undefined;
    return {
      priceAt: clientY => priceAtY(shown, (clientY - scale.top) * scale.y),
      distanceFrom: price => Math.abs(plotY(shown, price) - y) / scale.y,
    };
  }

  return {
    get plot() {
      return plot;
    },
    get visibleBars() {
      return visibleBars;
    },
    get selectedBar() {
      return selectedBar;
    },
    get priceCursorEnabled() {
      return priceCursorEnabled;
    },
    get cursorPrice() {
      return cursorPrice;
    },

    setPriceCursor(enabled) {
      priceCursorEnabled = enabled;
      forgetHit();
      if (!enabled) selectedBar = undefined;
      clearCursor();
    },

    chartSelection(bars, key, scope) {
      const moved = key !== selectedKey || scope !== selectedScope;
      if (moved) selectedBar = undefined;
      if (cursorPrice !== undefined && (moved || !bars.length)) clearCursor();
      plot = undefined;
      hitAt = undefined;
      selectedKey = key;
      selectedScope = scope;
      visibleBars = bars;
      selectedBar &&= bars.find(isSelected);
      if (!selectedBar) forgetHit();
      return selectedBar;
    },

    place(drawn, mapping, hit) {
      canvas = drawn;
      plot = mapping;
      hitAt = hit;
    },

    selectChartCandle(event) {
      const pointer = locate(event);
      if (!plot || !visibleBars.length || !pointer) return false;
      if (plot.readOnly && !priceCursorEnabled) return false;
      const { left, right, top, bottom, candleWidth } = plot;
      const { y } = pointer;
      const x = pointer.x - left;
      if (x < 0 || x > right - left || candleWidth <= 0) return false;

      let changed = false;
      if (priceCursorEnabled) {
        if (bottom <= top) return false;
        changed = moveCursor(plot, y);
      } else {
        const hit = y >= top && y <= bottom ? hitAt?.(pointer.x, y) : undefined;
        if (!hit && x >= candleWidth) return false;
        forgetHit();
        if (hit) {
          selectedHit = hit;
          selectedBar = hit.bar ?? selectedBar;
          hit.select();
          return true;
        }
      }

      const index = Math.floor((x / candleWidth) * visibleBars.length);
      const bar = visibleBars[clamp(index, 0, visibleBars.length - 1)];
      const again = selectedBar !== undefined && isSelected(bar);
      if (again && priceCursorEnabled) return changed;
      selectedBar = again ? undefined : bar;
      return true;
    },

    chartPricePicker,

    chartPriceAt: event => chartPricePicker(event)?.priceAt(event.clientY),

    chartPriceAnchor(price) {
      if (!plot || plot.readOnly || !Number.isFinite(price) || !visibleBars.length) return undefined;
      const { top, bottom, candleWidth } = plot;
      const y = plotY(plot, price);
      if (!(y >= top && y <= bottom)) return undefined;
      // Not the canvas's own width: reading it would lay the page out in the middle of every pass.
      const room = (plot.width ?? canvas!.clientWidth) - plot.left - 4;
      const maxWidth = Math.min(room, Math.max(168, candleWidth * 0.55));
      return { y, left: plot.left + 6, top, bottom, maxWidth };
    },
  };
}
