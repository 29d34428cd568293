/*
 * Turns what a dashboard shows into a PDF when its button is clicked. The texts and pictures are
 * read from the page's elements at that moment, not from the data behind them. The pages are
 * gathered in order, first the overview, then the visible tables, then the explanatory notes, and
 * only the full list is encoded, because the footers need the total count.
 */
import { dateText, newYorkDate } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import type { DashboardPaper } from '../dashboards';
import { drawBars, drawSidePanel, sideColor } from './dashboard-figures';
import { choiceLines, eligible, tableRow, textOf } from './dashboard-reading';
import { downloadPdf, encodePages } from './file';
import { colors, type PdfPage, page } from './page';
import { sectionPage, tablePages } from './sections';
import { wrap } from './text';

/** The first page: what was chosen, and the distribution as two sides or as bars. */
export function dashboardOverview(dialog: HTMLElement, config: DashboardPaper): PdfPage {
  const overview = sectionPage(config.title, textOf($(config.status)));
  let top = 97;
  for (const line of wrap(choiceLines(dialog, config.filters).join('\n'), 9, page.inside)) {
    overview.text(page.left, top, line, 9, colors.muted);
    top += 12;
  }
  // Each line of choices moves the start of the figures down: two lines end at 121, so the figures
  // begin at 139.
  top += 18;
  // Hidden sides are filtered out before the columns are numbered, so a second side shown alone
  // moves to the left column.
  const panels = [...dialog.querySelectorAll<HTMLElement>('.volatility-side')].filter(eligible);
  for (const [column, panel] of panels.entries()) drawSidePanel(overview, panel, column, top);
  if (config.bars) drawBars(overview, $(config.bars)!, sideColor(dialog.dataset.direction), top);
  return overview;
}

/** The pages of a table of the dashboard. */
export function dashboardTable(body: HTMLElement, title: string, subtitle: string): PdfPage[] {
  const headers = [...(body.closest('table')?.tHead?.rows[0].cells ?? [])].map(textOf);
  const rows = [...(body as HTMLTableSectionElement).rows].map(tableRow);
  return tablePages(title, headers, rows, undefined, subtitle);
}

/** The file of what a dashboard shows at this moment. */
export function createDashboardPdf(dialog: HTMLElement, config: DashboardPaper): Uint8Array<ArrayBuffer> {
  const pages = [dashboardOverview(dialog, config)];
  for (const [id, title] of config.tables) {
    const body = $(id)!;
    // A table inside a hidden block counts as hidden too.
    if (eligible(body)) pages.push(...dashboardTable(body, title, config.title));
  }
  // Notes in a closed `details` are included, since their text is read whether it is unfolded or
  // not.
  const notes = [...dialog.querySelectorAll('details.detail > p')];
  if (notes.length) {
    const section = sectionPage('Calculs et données', config.title);
    let top = 105;
    for (const note of notes) {
      for (const line of wrap(textOf(note), 11, page.inside)) {
        section.text(page.left, top, line, 11, colors.muted);
        top += 16;
      }
      top += 12;
    }
    pages.push(section);
  }
  return encodePages(pages);
}

/** Connects the button "Exporter en PDF" of a dashboard. */
export function setupDashboardPdf(
  config: DashboardPaper,
  { dialog, button, status }: Record<'dialog' | 'button' | 'status', HTMLElement>,
): void {
  button.addEventListener('click', () => {
    // Clears the message of an earlier failure before the new attempt.
    status.textContent = '';
    try {
      const date = dateText(newYorkDate(Date.now()));
      // Each space or slash becomes its own hyphen, so "A / B" gives "A---B".
      const name = `${config.title.replace(/[ /]/g, '-')}-${date}.pdf`;
      downloadPdf(createDashboardPdf(dialog, config), name, dialog.ownerDocument);
    } catch {
      status.textContent = 'Impossible de générer le PDF.';
    }
  });
}
