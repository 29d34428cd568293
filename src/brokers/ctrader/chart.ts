import { drawSessionChart } from '../../chart/quick-views/session-chart';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { runChart } from './chart-run';
import type { CTraderConnection } from './connection';
import { type ChartPicture, emptyPicture } from './picture';
import type { CTraderSymbol } from './symbols';

/** The chart section of the dialog. Gives back what tells it the symbol to follow, or that there is none. */
export function setupCTraderChart(chart: CTraderConnection['chart']): (symbol?: CTraderSymbol) => void {
  const canvas = $<HTMLCanvasElement>('ctrader-chart')!;
  const unit = $<HTMLSelectElement>('ctrader-chart-frame')!;
  let picture = emptyPicture;
  let run: { symbol: CTraderSymbol; period: string; end: AbortController } | undefined;

  function draw(): void {
    const { candles, tickSize, showDates, formatPrice } = picture;
    drawSessionChart(canvas, candles, tickSize, { showDates, formatPrice });
  }

  function show(next: ChartPicture): void {
    picture = next;
    for (const line of ['quote', 'status', 'annotation'] as const)
      paintText($(`ctrader-chart-${line}`)!, picture[line]);
    draw();
  }

  function follow(symbol?: CTraderSymbol): void {
    const period = unit.value;
    if (run?.symbol === symbol && (!run || run.period === period)) return;
    run?.end.abort();
    run = symbol && { symbol, period, end: new AbortController() };
    if (run) void runChart(chart, { ...run, signal: run.end.signal }, show);
    else show(emptyPicture);
  }

  unit.addEventListener('change', () => follow(run?.symbol));
  new ResizeObserver(draw).observe(canvas);
  return follow;
}
