import type { CanvasSize } from './canvas-size';

/** Pixels that stay free between what is followed and the edge of the box. */
const margin = 12;

/**
 * Many labels make a chart higher than its box, and the market could lie out of sight. The follower gets the heights
 * of the last price's label and of the newest candle, and answers where the box has to scroll, if at all. It rests
 * while the trader has scrolled away from them.
 */
export function createPriceFollower() {
  let known: CanvasSize | undefined;
  let isAway = false;

  return (size: CanvasSize, labelY: number, candleY: number): number | undefined => {
    const { height, boxHeight = height, boxTop = 0 } = size;
    const hasScrolled = known?.height === height && known.boxTop !== boxTop;
    known = size;
    const room = boxHeight - 2 * margin;
    // In a crowded column the label may stand too far from its candle to see both.
    const heights = Math.abs(labelY - candleY) < room - margin ? [labelY, candleY] : [labelY];
    if (height <= boxHeight || heights.every(y => y >= boxTop + margin && y <= boxTop + margin + room)) {
      isAway = false;
      return undefined;
    }
    isAway ||= hasScrolled;
    if (isAway) return undefined;
    const middle = (heights[0] + heights.at(-1)!) / 2;
    const top = Math.round(Math.max(0, Math.min(height - boxHeight, middle - boxHeight / 2)));
    return top === Math.round(boxTop) ? undefined : top;
  };
}
