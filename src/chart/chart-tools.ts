import type { ChartView } from './chart-view';

/** What a tool does with the press that it claimed. */
export interface ChartDrag {
  move(event: PointerEvent): void;
  /** The pointer was let go; without it the press was taken away. */
  end(event?: PointerEvent): void;
  /** The click that follows the release belongs to the drag. */
  swallowsClick?: boolean;
}

/** Something that the trader does with the pointer on the chart. */
export interface ChartTool {
  /** Claims a press of the main button. */
  press?(event: PointerEvent): ChartDrag | undefined;
  /** Follows a pointer over the chart that no tool holds: true when no other tool may. */
  hover?(event: PointerEvent): boolean;
  /** Takes a click: true when no other tool may have it. */
  click?(event: MouseEvent): boolean;
}

/** The tools of the chart, asked in their order; a click that none of them takes selects the candle. */
export function createChartTools(canvas: HTMLCanvasElement, view: ChartView, requestChart: () => void) {
  const tools: { order: number; tool: ChartTool }[] = [];
  let held: { pointer: number; drag: ChartDrag } | undefined;
  let ignoresClick = false;

  const finish = (event?: PointerEvent) => {
    const drag = held?.drag;
    held = undefined;
    if (event) ignoresClick = Boolean(drag?.swallowsClick);
    drag?.end(event);
  };

  canvas.addEventListener('pointerdown', event => {
    if (!event.isPrimary || event.button !== 0) return;
    ignoresClick = false;
    for (const { tool } of tools) {
      const drag = tool.press?.(event);
      if (!drag) continue;
      held = { pointer: event.pointerId, drag };
      canvas.setPointerCapture(event.pointerId);
      return;
    }
  });
  canvas.addEventListener('pointermove', event => {
    if (held?.pointer === event.pointerId) held.drag.move(event);
    else if (!held) tools.some(({ tool }) => tool.hover?.(event));
  });
  canvas.addEventListener('pointerup', event => {
    if (held?.pointer === event.pointerId) finish(event);
  });
  canvas.addEventListener('lostpointercapture', event => {
    if (held?.pointer === event.pointerId) finish();
  });
  canvas.addEventListener('click', event => {
    if (ignoresClick) {
      ignoresClick = false;
      return;
    }
    if (tools.some(({ tool }) => tool.click?.(event))) return;
    if (!view.priceCursorEnabled && view.selectChartCandle(event)) requestChart();
  });

  /** Adds a tool; a lower order is asked first. */
  return function addTool(order: number, tool: ChartTool): void {
    tools.push({ order, tool });
    tools.sort((a, b) => a.order - b.order);
  };
}
