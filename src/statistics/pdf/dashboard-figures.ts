/*
 * Draws the figures of a dashboard's first page, either as side panels with a chart or as a list
 * of bars. Both read their texts and shares from the page's elements and add them to the given PDF
 * page, working downwards from the height they receive.
 */
import { canvasChart } from './canvas-chart';
import { eligible, textOf } from './dashboard-reading';
import { colors, type PdfPage, page } from './page';
import { fitText, wrap } from './text';

const gap = 16;
const columnWidth = (page.inside - gap) / 2;

/** The colour of a side or a direction. */
export const sideColor = (side: string | undefined): string => (side === 'bear' ? colors.red : colors.green);

/** Draws a side of a distribution in a column: its heading, its figures, its picture and its extremes. */
export function drawSidePanel(target: PdfPage, panel: HTMLElement, column: number, from: number): void {
  // The columns are (728 − 16) / 2 = 356 wide, so the second starts at 404 and ends at the right
  // margin, 760.
  const x = page.left + column * (columnWidth + gap);
  const color = sideColor(panel.dataset.side);
  target.text(x, from, textOf(panel.querySelector('h3, h4')), 14, color, true);
  let top = from + 17;
  for (const line of wrap(textOf(panel.querySelector('.volatility-stats')), 9, columnWidth)) {
    target.text(x, top, line, 9);
    top += 11;
  }
  const canvas = panel.querySelector('canvas');
  if (canvas && eligible(canvas)) {
    // Keeps the proportions of the canvas: 712 by 300 pixels become 356 by 150 points. A hidden
    // canvas takes no space.
    const height = (columnWidth * canvas.height) / canvas.width;
    target.image(x, top, columnWidth, height, canvasChart(canvas));
    top += height + 18;
  }
  const extremes = panel.querySelector('.volatility-extremes');
  if (!extremes || !eligible(extremes)) return;
  target.text(x, top, textOf(extremes.querySelector('h4')), 10, color, true);
  for (const [index, item] of extremes.querySelectorAll('li').entries())
    target.text(x, top + 15 + 15 * index, fitText(textOf(item), 9, columnWidth), 9);
}

/** Draws a list of shares as bars. */
export function drawBars(target: PdfPage, list: HTMLElement, color: string, top: number): void {
  target.text(page.left, top, 'Distribution du mouvement', 14, colors.ink, true);
  [...list.children].forEach((item, index) => {
    const [label, track, value] = item.children;
    const line = top + 13 + 17 * index;
    // The share is the bar's inline width read as per cent: "42.5%" gives 0.425 and a bar of
    // 208.25. An unreadable width gives NaN, which fails the test below and leaves the track
    // empty.
    const share = Number.parseFloat((track.firstElementChild as HTMLElement).style.width) / 100;
    target.text(page.left, line + 11, textOf(label), 9);
    target.rect(195, line + 3, 490, 9, colors.pale);
    if (share > 0) target.rect(195, line + 3, 490 * Math.min(1, share), 9, color);
    target.text(695, line + 11, textOf(value), 9, color, true);
  });
  if (!list.children.length)
    target.text(page.left, top + 23, 'Aucune distribution pour cette sélection.', 10, colors.muted);
}
