/*
 * Paints the traded volume of each candle as cells at its price levels, stronger where more was
 * traded. The scale is measured once per drawing and decides for all candles alike between split
 * cells with numbers and one cell in the colour of the larger side. Strength is relative to the
 * largest level of the same candle, so it can't be compared between candles.
 */
import type { FootprintLevel, FootprintLevels } from '../../market-time/types';
import { tradedVolume } from '../../shell/formats';
import { axisFont } from '../palette';
import type { Surface } from '../types';
import { clipToPlot } from './segments';

const colors = { sell: '#aa3e51', buy: '#267b64', neutral: '#3765aa', text: '#f2f6ff' };
/** Free pixels on each side of a candle's wick. */
const wickRoom = 3;
const leastRow = 12;
const leastHalf = 26;

/** Draws the traded volume inside the candles: sold and bought where there is room for numbers, else who prevailed. */
export function drawFootprint(
  surface: Surface,
  rows: readonly (FootprintLevels | undefined)[],
  tickSize: number,
): void {
  const { context, top, bottom, spacing, x, y, box } = surface;
  const tickHeight = y(0) - y(tickSize);
  const height = Math.max(1, tickHeight - 1);
  // Two halves and 3 pixels on each side of the wick leave 2 pixels between neighbours. At a
  // spacing of 60 a half is 26 wide, just enough for numbers.
  const half = Math.max(0.25, (spacing - 8) / 2);
  const hasNumbers = tickHeight >= leastRow && half >= leastHalf;
  clipToPlot(surface);

  rows.forEach((levels, index) => {
    if (!levels?.size) return;
    const centre = x(index);
    let largest = 0;
    for (const { total } of levels.values()) largest = Math.max(largest, total);

    function cell(volume: number, left: number, width: number, middle: number, color: string): void {
      if (!(volume > 0)) return;
      // A volume of 50 where the largest level has 200 gets 0.25 + 0.17 = 0.42. Full opacity
      // returns before the number is written, or it would fade with its cell.
      context.globalAlpha = 0.25 + (0.68 * volume) / largest;
      box(left, middle - height / 2, width, height, color);
      context.globalAlpha = 1;
      if (!hasNumbers) return;
      context.font = axisFont;
      context.textAlign = 'center';
      context.fillStyle = colors.text;
      context.fillText(tradedVolume(volume), left + width / 2, middle + 3.5, width - 3);
    }

    for (const level of levels.values()) {
      const middle = y(level.price);
      if (!(middle >= top && middle <= bottom)) continue;
      // Once part of a level has no known side, its whole total goes to the right half in the
      // neutral colour.
      const { sell, buy, unknown, total } = level;
      if (!hasNumbers) {
        const width = Math.max(1, spacing - 2);
        cell(total, centre - width / 2, width, middle, sideColor(level));
      } else if (unknown) cell(total, centre + wickRoom, half, middle, colors.neutral);
      else {
        cell(sell, centre - half - wickRoom, half, middle, colors.sell);
        cell(buy, centre + wickRoom, half, middle, colors.buy);
      }
    }
  });
}

function sideColor({ sell, buy, unknown }: FootprintLevel): string {
  if (unknown || sell === buy) return colors.neutral;
  return sell > buy ? colors.sell : colors.buy;
}
