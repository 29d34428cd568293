import type { CandlePrices } from '../search/types';

/** Fills the room of what is only projected. */
export const forecastTint = '#7196c01a';

/** The colours of what rises and of what falls. */
export const forecastColors = { rising: '#2bc578', falling: '#f06474' } as const;

/** Even a flat candle stays visible. */
const leastBody = 5;

/** Green for a candle that doesn't fall, else red. */
export const forecastCandleColor = ({ o, c }: CandlePrices): string =>
  c >= o ? forecastColors.rising : forecastColors.falling;

/** Width of a projected candle's body in a slot of so many pixels. */
export const projectedBodyWidth = (slot: number): number =>
  Math.max(1, Math.min(12, 0.9 * slot, Math.max(3, 0.84 * slot)));

/** A candle that never traded: its pale edge tells it from the real ones. */
export function drawProjectedCandle(
  context: CanvasRenderingContext2D,
  candle: CandlePrices,
  { x, y, width }: { x: number; y: (price: number) => number; width: number },
): void {
  const { o, h, l, c } = candle;
  const height = Math.max(leastBody, Math.abs(y(o) - y(c)));
  const top = (y(o) + y(c) - height) / 2;
  context.setLineDash([]);
  context.strokeStyle = c >= o ? '#93edbf' : '#ffb6bf';
  context.lineWidth = Math.min(2, 0.72 * width);
  context.beginPath();
  context.moveTo(x, y(h));
  context.lineTo(x, y(l));
  context.stroke();
  context.fillStyle = forecastCandleColor(candle);
  context.fillRect(x - width / 2, top, width, height);
  if (width < 3) return;
  context.lineWidth = 0.8;
  context.strokeRect(x - width / 2 + 0.5, top + 0.5, width - 1, height - 1);
}
