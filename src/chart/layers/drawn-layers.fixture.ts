import { minute } from '../../market-time/time/clock';
import type { Bar, BarSeries } from '../../market-time/types';
import { createChart } from '../chart';
import { chartCutoff, chartUnit } from '../chart-input';
import { createChartView } from '../chart-view';
import { recordingCanvas } from '../recording-canvas.fixture';
import type { ChartInput, ChartLayer } from '../types';

/** Candles that only know their close, for tests. */
export function candles(start: number, closes: readonly number[], minutes = 1): Bar[] {
  return closes.map((c, index) => ({ time: start + index * minutes * minute, o: c, h: c, l: c, c, v: 10 }));
}

/** What one drawing of a chart of `bars` shows, for tests; the last candle still forms. */
export function drawingOf(bars: readonly Bar[], more: Partial<ChartInput> = {}): ChartInput {
  const unitKey = more.unitKey ?? '1m';
  const unit = chartUnit(unitKey);
  const source: BarSeries = { closed: bars.slice(0, -1), current: bars.at(-1), revision: 1 };
  const now = bars[bars.length - 1].time + minute / 2;
  return {
    source,
    bars,
    unitKey,
    unit,
    now,
    cutoff: chartCutoff(unit, more.bars?.at(-1), now),
    live: true,
    replay: false,
    tickSize: 0.25,
    equity: false,
    readOnly: false,
    overlays: {},
    series: new Map([[unitKey, source]]),
    levelSources: [],
    memo: (_key, _deps, compute) => compute(),
    ...more,
  };
}

/** Draws layers on a canvas that takes notes, for tests. */
export function drawLayers(layers: readonly ChartLayer[], input: ChartInput) {
  const screen = recordingCanvas(1000, 600);
  const view = createChartView(() => {});
  const chart = createChart({ canvas: screen.canvas, view });
  for (const layer of layers) chart.layer({ ...layer, after: undefined });
  const layout = chart.draw(input)!;
  return { ...screen, layout, view };
}
