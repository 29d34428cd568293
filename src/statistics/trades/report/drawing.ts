/*
 * Shared drawing helpers for the report's pages. Both take the page to draw on and measure
 * downwards from its top.
 */
import { colors, type PdfPage, page, toneColor } from '../../pdf/page';
import { fitText } from '../../pdf/text';
import type { MetricTile } from '../figures/tiles';

/** Sets figures in four columns and returns where they end. */
export function tilesAt(target: PdfPage, tiles: readonly MetricTile[], top: number): number {
  // Fills row by row: the fifth tile, index 4, is back at the left margin and 39 lower.
  tiles.forEach(([label, value, tone], index) => {
    const x = page.left + (index % 4) * 184;
    const y = top + Math.floor(index / 4) * 39;
    target.rect(x, y, 176, 35, colors.pale);
    target.text(x + 8, y + 12, fitText(label, 7.5, 160), 7.5, colors.muted);
    target.text(x + 8, y + 26, fitText(String(value), 10, 160), 10, toneColor(tone), true);
  });
  // Counts a begun row as full: 9 tiles take 3 rows and return `top` + 117, while none return
  // `top` itself.
  return top + Math.ceil(tiles.length / 4) * 39;
}

/** Draws a level line. */
export function rule(target: PdfPage, left: number, right: number, top: number, color: string): void {
  const ends = [left, right].map(x => [x, top] as const);
  target.path(ends, color);
}
