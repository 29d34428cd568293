/*
 * Lays out titled pages and tables as drawing commands, measured from the top of the page.
 * `tablePages` wraps the cells to their column widths first, because the number of lines decides
 * the height of a row and thus where a page ends. `beginPage` and `write` share `pages` and `top`:
 * drawing goes to the last page pushed, and `top` is where the next row starts.
 */
import { colors, type PdfPage, page, pageCommands, toneColor } from './page';
import { fitText, wrap } from './text';

/** Begins a page with a title. */
export function sectionPage(title: string, subtitle = ''): PdfPage {
  const section = pageCommands();
  section.rect(page.left, 26, page.inside, 4, colors.blue);
  section.text(page.left, 55, title, 20, colors.ink, true);
  if (subtitle) section.text(page.left, 75, fitText(subtitle, 9, page.inside), 9, colors.muted);
  return section;
}

/** A row of a table: a text for each column, and numbers whose sign colours them. */
export interface PdfRow {
  cells: readonly (string | number)[];
  tones?: readonly number[];
}

const headerTop = 91;
const lowestRow = 562;

/** Sets a table over as many pages as it needs, with its header on each. `weights` share out the width. */
export function tablePages(
  title: string,
  headers: readonly string[],
  rows: readonly PdfRow[],
  weights: readonly number[] = headers.map(() => 1),
  subtitle = '',
): PdfPage[] {
  const size = headers.length > 10 ? 7.5 : 9;
  const sum = weights.reduce((total, weight) => total + weight, 0);
  // Weights count only in proportion: 1 and 3 give a quarter and three quarters of the width.
  const widths = weights.map(weight => (page.inside * weight) / sum);
  const starts = widths.map((_, index) =>
    widths.slice(0, index).reduce((at, width) => at + width, page.left),
  );
  // The 10 taken off leaves 5 on each side of the text, in step with the offset of 5 in `write`.
  const linesOf = (cells: readonly (string | number)[]) =>
    cells.map((cell, column) => wrap(cell, size, widths[column] - 10));
  // Counts at least one line, so a row of empty cells keeps its height.
  const heightOf = (cells: string[][]) => 10 * Math.max(1, ...cells.map(lines => lines.length));

  const titles = linesOf(headers);
  const headerHeight = heightOf(titles) + 10;
  const pages: PdfPage[] = [];
  let top = 0;
  function write(cells: string[][], from: number, color: (column: number) => string, bold: boolean): void {
    for (const [column, lines] of cells.entries())
      for (const [index, line] of lines.entries())
        pages.at(-1)!.text(starts[column] + 5, from + 10 * index, line, size, color(column), bold);
  }

  function beginPage(): void {
    // On the first page this is 0, which the filter below drops along with an empty subtitle.
    const next = pages.length && `Suite · ${pages.length + 1}`;
    const section = sectionPage(title, [subtitle, next].filter(Boolean).join(' · '));
    // Must come before `write`, which draws on the last page of the list.
    pages.push(section);
    section.rect(page.left, headerTop, page.inside, headerHeight, colors.blue);
    write(titles, headerTop + 12, () => colors.white, true);
    top = headerTop + headerHeight;
  }

  beginPage();
  rows.forEach(({ cells, tones }, index) => {
    const lines = linesOf(cells);
    const height = heightOf(lines) + 7;
    // A row isn't split: with `top` at 543, one of height 27 would end at 570, past 562, and moves
    // to a new page.
    if (top + height > lowestRow) beginPage();
    // The band is drawn before the text, which would otherwise be covered. Its parity follows the
    // whole table, not the page.
    if (index % 2 === 0) pages.at(-1)!.rect(page.left, top, page.inside, height, colors.pale);
    write(lines, top + 11, column => toneColor(tones?.[column]), false);
    top += height;
  });
  if (!rows.length)
    pages[0].text(page.left + 5, top + 18, 'Aucun résultat dans cette sélection.', 10, colors.muted);
  return pages;
}
