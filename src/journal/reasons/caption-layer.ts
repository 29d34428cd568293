/*
 * Draws the labels of opened reasons as small boxes at the top of the chart, one row per caption.
 * `plan` picks the captions whose time lies within the known bars, and the paint step then
 * shortens, places and colours them. Nothing is painted when no caption remains.
 */
import { palette, textFont } from '../../chart/palette';
import { knownUntil } from '../../chart/series/viewed-time';
import { type ChartLayer, type Surface, slots } from '../../chart/types';
import { firstBarFrom } from '../../market-time/candles/bars';
import type { ShownFocus } from '../chart/focus';
import type { VisualCue } from '../types';

type Caption = NonNullable<VisualCue['argumentCaption']>;

const rowHeight = 18;
const boxHeight = 16;
const leastWidth = 36;
const ground = '#101923f2';

const colorOf = (side: number) => (side > 0 ? palette.up : side < 0 ? palette.down : palette.flat);

/** The longest beginning of a text that has room. */
function shorten({ measure }: Surface, text: string, room: number): string {
  if (measure(text, textFont) <= room) return text;
  // The full text is known not to fit, so the search begins one character shorter. At length 0 the
  // ellipsis alone comes back, whatever its width.
  let length = text.length - 1;
  while (length > 0 && measure(`${text.slice(0, length)}…`, textFont) > room) length--;
  return `${text.slice(0, length)}…`;
}

function drawCaptions(surface: Surface, captions: readonly Caption[]): void {
  const { bars, left, candleRight, top, bottom, x, measure, box } = surface;
  // The 16 pixels are the 10 of padding added to the text width and a margin of 3 on both sides.
  const room = candleRight - left - 16;
  if (room < leastWidth) return;
  // A height of 100 gives floor(94 / 18) = 5 rows; captions beyond them are left out.
  const rows = Math.max(0, Math.floor((bottom - top - 6) / rowHeight));
  captions.slice(0, rows).forEach(({ label, side, time }, row) => {
    const text = shorten(surface, label, room);
    const width = measure(text, textFont) + 10;
    // Searching from `time + 1` and stepping back one gives the last bar that starts at or before
    // the time, so a caption from the middle of a bar lands on that bar.
    const centre = x(firstBarFrom(bars, time + 1) - 1);
    const start = Math.max(left + 3, Math.min(candleRight - width - 3, centre - width / 2));
    const height = top + 4 + row * rowHeight;
    box(start, height, width, boxHeight, ground);
    surface.text(text, start + 5, height + 11, { color: colorOf(side), font: textFont });
  });
}

/** The opened reasons that have no picture, written over the candle of their time. */
export function argumentCaptionLayer(read: () => ShownFocus): ChartLayer {
  return {
    id: 'argument captions',
    order: 60,
    plan(input) {
      const { bars, now } = input;
      const until = Math.min(knownUntil(input) - 1, now);
      // Without bars the comparison with undefined is false, so no caption passes.
      const captions = read().reasons.flatMap(({ argumentCaption: caption }) =>
        caption?.label && caption.time >= bars[0]?.time && caption.time <= until ? [caption] : [],
      );
      return captions.length
        ? { paint: [[slots.captions, surface => drawCaptions(surface, captions)]] }
        : undefined;
    },
  };
}
