import { $ } from '../shell/lookup';
import { paintHidden } from '../shell/paint';
import type { ChartMoment } from './chart-input';
import type { ChartTool } from './chart-tools';
import type { ChartView } from './chart-view';

/**
 * The price cursor and the button that switches it. A mouse or a pen moves it by hovering, a finger only while it
 * presses the chart.
 */
export function setupChartPointer(view: ChartView, requestChart: () => void) {
  const button = $<HTMLButtonElement>('chart-price-cursor')!;
  const hint = $('chart-cursor-hint')!;

  button.addEventListener('click', () => {
    const enabled = !view.priceCursorEnabled;
    view.setPriceCursor(enabled);
    button.setAttribute('aria-pressed', String(enabled));
    // With this class a finger moves the cursor and not the page.
    $('live-chart')!.classList.toggle('price-cursor-active', enabled);
    requestChart();
  });

  const follow = (event: PointerEvent) => {
    if (view.priceCursorEnabled && view.selectChartCandle(event)) requestChart();
  };
  const tool: ChartTool = {
    press(event) {
      if (!view.priceCursorEnabled) return undefined;
      follow(event);
      return { move: follow, end: released => released && follow(released) };
    },
    hover(event) {
      const isHovering = event.isPrimary && event.pointerType !== 'touch' && event.buttons === 0;
      if (isHovering) follow(event);
      return view.priceCursorEnabled;
    },
  };

  return {
    tool,
    /** Shows what the cursor reads, unless something else stands in the chart's place. */
    showHint({ future }: Pick<ChartMoment, 'future'>): void {
      paintHidden(hint, !view.priceCursorEnabled || future !== undefined);
    },
  };
}
