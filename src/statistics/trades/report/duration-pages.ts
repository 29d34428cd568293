/*
 * Draws the open positions as tiles, then one row per duration bin with a bar for the number of
 * closings and one for the share of wins. The method text starts under the bars and flows onto
 * further pages, so the result holds one page or more. The bars' page is made even without open
 * positions; it then has no tiles.
 */
import { colors, type PdfPage, page } from '../../pdf/page';
import { sectionPage } from '../../pdf/sections';
import { wrap } from '../../pdf/text';
import type { DurationBin } from '../figures/duration-bins';
import { percent } from '../figures/formats';
import { tilesAt } from './drawing';
import type { StatsReport } from './report';

const methodTitle = 'Calculs et données';
const lowestLine = 564;

/** Sets the method under the bars, and what has no room there on further pages, which it returns. */
function writeMethod(first: PdfPage, paragraphs: readonly string[]): PdfPage[] {
  const more: PdfPage[] = [];
  first.text(page.left, 414, methodTitle, 13, colors.ink, true);
  let top = 431;
  for (const paragraph of paragraphs) {
    const lines = wrap(paragraph, 9, page.inside);
    // Paragraphs stay whole: if the last line would fall below `lowestLine`, the entire paragraph
    // moves to a new page. From 100 on, a page has room for 43 lines, so a paragraph must not be
    // longer than that.
    if (top + 11 * (lines.length - 1) > lowestLine) {
      more.push(sectionPage(methodTitle, 'Suite'));
      top = 100;
    }
    for (const line of lines) {
      // Writes on the newest further page, or on the first while there is none.
      (more.at(-1) ?? first).text(page.left, top, line, 9, colors.muted);
      top += 11;
    }
    top += 5;
  }
  return more;
}

/** The open positions, the closings by held time and the method. */
export function durationPages({ open, methodology }: StatsReport, bins: readonly DurationBin[]): PdfPage[] {
  const target = sectionPage('Pendant les trades', open?.scope);
  tilesAt(target, open?.tiles ?? [], 90);
  target.text(page.left, 153, 'Clôtures et taux de réussite par durée', 15, colors.ink, true);
  target.text(144, 175, 'Nombre de clôtures', 9, colors.muted, true);
  target.text(441, 175, 'Taux de réussite', 9, colors.muted, true);
  // At least 1, so that bins without closings give a share of 0 and not 0 / 0.
  const most = Math.max(1, ...bins.map(({ count }) => count));
  bins.forEach(({ label, count, wins }, index) => {
    // Rows of 19 from 183 on: twelve bins end at 411, just above the method's title at 414.
    const top = 183 + 19 * index;
    const bar = (x: number, share: number, value: string | number, color: string) => {
      target.rect(x, top + 3, 206, 8, colors.pale);
      if (share) target.rect(x, top + 3, 206 * share, 8, color);
      target.text(x + 213, top + 10, value, 9, colors.ink, true);
    };
    target.text(page.left, top + 10, label, 9);
    bar(144, count / most, count, colors.blue);
    // An empty bin yields a share of 0, for which `bar` draws just the pale track.
    bar(441, count && wins / count, percent(wins / count), colors.green);
  });
  return [target, ...(methodology?.length ? writeMethod(target, methodology) : [])];
}
