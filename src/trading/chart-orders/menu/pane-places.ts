import { clamp } from '../../../shell/values/clamp';

/** Width and height in pixels of the chart's layout. */
export interface Size {
  width: number;
  height: number;
}

/** The corner of the pane of types. Where the options would fit on neither side, it moves to the nearer edge. */
export function typePanePlace(x: number, y: number, pane: Size, chart: Size) {
  const farthest = chart.width - pane.width;
  const left = clamp(x, 0, farthest);
  const isSqueezed = left < pane.width && farthest - left < pane.width;
  const edge = x < chart.width / 2 ? 0 : farthest;
  return { left: isSqueezed ? edge : left, top: clamp(y, 0, chart.height - pane.height) };
}

/** The corner of the pane of options, beside the chosen type. */
export function optionPanePlace(
  types: { left: number; width: number },
  buttonTop: number,
  pane: Size,
  chart: Size,
) {
  const right = types.left + types.width;
  return {
    left: chart.width - right >= pane.width ? right : Math.max(0, types.left - pane.width),
    top: clamp(buttonTop, 0, chart.height - pane.height),
  };
}
