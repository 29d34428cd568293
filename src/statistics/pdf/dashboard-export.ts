import { dateText, newYorkDate } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import { downloadPdf, encodePages } from './file';
import { colors, type PdfPage, page } from './page';
import { type PdfRow, sectionPage, tablePages } from './sections';
import { wrap } from './text';

/** How a dashboard is put on paper. */
export interface ExportedDashboard {
  /** Id of its dialog without "-dialog". */
  id: string;
  title: string;
  status: string;
  /** Finds the choices that the first page names. */
  filters: string;
  bars: string;
  tables: readonly [body: string, title: string][];
}

const dashboards: readonly ExportedDashboard[] = [
  {
    id: 'average-stats',
    title: 'EMA/SMA Stat',
    status: 'average-stat-summary',
    filters: '.average-stat-filters select',
    bars: 'average-stat-chart',
    tables: [['average-stat-rows', 'Statistiques des croisements']],
  },
  {
    id: 'breakout',
    title: 'Breakout Stat',
    status: 'breakout-threshold-status',
    filters: '.breakout-filters select',
    bars: 'breakout-distribution',
    tables: [['breakout-thresholds', 'Seuils et délais de continuation']],
  },
];

const textOf = (node: Node | null | undefined) => node?.textContent?.trim() ?? '';
const eligible = (element: Element) => !element.closest('[hidden]');

/** A choice as the trader reads it: its name and the chosen text. */
function filterText(select: HTMLSelectElement): string {
  const value = textOf(select.selectedOptions[0]);
  const own = [...(select.closest('label')?.childNodes ?? [])].filter(
    node => node.nodeType === Node.TEXT_NODE,
  );
  return value && `${own.map(textOf).filter(Boolean).join(' ')} ${value}`.trim();
}

/** The first page: what was chosen, and the distribution as bars. */
export function dashboardOverview(dialog: HTMLElement, config: ExportedDashboard): PdfPage {
  const overview = sectionPage(config.title, textOf($(config.status)));
  let top = 97;
  const filters = [...dialog.querySelectorAll<HTMLSelectElement>(config.filters)].map(filterText);
  for (const line of wrap(filters.filter(Boolean).join(' · '), 9, page.inside)) {
    overview.text(page.left, top, line, 9, colors.muted);
    top += 12;
  }
  top += 18;

  overview.text(page.left, top, 'Distribution du mouvement', 14, colors.ink, true);
  const items = [...$(config.bars)!.children];
  const color = dialog.dataset.direction === 'bear' ? colors.red : colors.green;
  items.forEach((item, index) => {
    const [label, track, value] = item.children;
    const line = top + 13 + 17 * index;
    const share = Number.parseFloat((track.firstElementChild as HTMLElement).style.width) / 100;
    overview.text(page.left, line + 11, textOf(label), 9);
    overview.rect(195, line + 3, 490, 9, colors.pale);
    if (share > 0) overview.rect(195, line + 3, 490 * Math.min(1, share), 9, color);
    overview.text(695, line + 11, textOf(value), 9, color, true);
  });
  if (!items.length)
    overview.text(page.left, top + 23, 'Aucune distribution pour cette sélection.', 10, colors.muted);
  return overview;
}

/** The pages of a table of the dashboard. */
export function dashboardTable(body: HTMLElement, title: string, subtitle: string): PdfPage[] {
  const headers = [...(body.closest('table')?.tHead?.rows[0].cells ?? [])].map(textOf);
  const rows = [...(body as HTMLTableSectionElement).rows].map(
    ({ cells }): PdfRow => ({ cells: [...cells].map(textOf) }),
  );
  return tablePages(title, headers, rows, undefined, subtitle);
}

/** The file of what a dashboard shows at this moment. */
export function createDashboardPdf(dialog: HTMLElement, config: ExportedDashboard): Uint8Array<ArrayBuffer> {
  const pages = [dashboardOverview(dialog, config)];
  for (const [id, title] of config.tables) {
    const body = $(id)!;
    if (eligible(body)) pages.push(...dashboardTable(body, title, config.title));
  }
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

/** Connects the buttons "Exporter en PDF" of the dashboards. */
export function setupDashboardPdfExports(doc: Document): void {
  for (const config of dashboards) {
    const dialog = doc.getElementById(`${config.id}-dialog`)!;
    const status = dialog.querySelector('.dashboard-pdf-status')!;
    dialog.querySelector('.dashboard-pdf-export')!.addEventListener('click', () => {
      status.textContent = '';
      try {
        const date = dateText(newYorkDate(Date.now()));
        const name = `${config.title.replace(/[ /]/g, '-')}-${date}.pdf`;
        downloadPdf(createDashboardPdf(dialog, config), name, dialog.ownerDocument);
      } catch {
        status.textContent = 'Impossible de générer le PDF.';
      }
    });
  }
}
