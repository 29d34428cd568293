/*
 * Turns one stats report into the bytes of a PDF and can offer them as a download. Each section
 * builder returns one page or a list, and the results are joined in the order in which the file
 * shows them. Sections whose figures are absent from the report add no page.
 */
import { downloadPdf, encodePages } from '../../pdf/file';
import type { PdfPage } from '../../pdf/page';
import { tablePages } from '../../pdf/sections';
import { dayNet } from '../figures/calendar';
import { calendarPage } from './calendar-page';
import { closingPages } from './closing-pages';
import { distributionPage } from './distribution-page';
import { durationPages } from './duration-pages';
import { overviewPage } from './overview-page';
import type { StatsReport } from './report';

function sessionPages({ sessions, amount }: StatsReport): PdfPage[] {
  if (!sessions) return [];
  const rows = sessions.map(([day, row]) => {
    // The raw numbers are kept beside their formatted text because the tones take them, with 0 for
    // the day and the count. Cells and tones must stay equally long and in the header's order.
    const results = [row.long, row.short, dayNet(row)];
    return { cells: [day, row.count, ...results.map(amount)], tones: [0, 0, ...results] };
  });
  const headers = ['Séance · NY', 'Clôtures', 'Long', 'Short', 'PnL'];
  return tablePages('Résultats par séance de négociation', headers, rows);
}

/** The file of a report. */
export function createStatsPdf(report: StatsReport): Uint8Array<ArrayBuffer> {
  const { bins, distribution, month } = report;
  return encodePages([
    overviewPage(report),
    ...(bins ? durationPages(report, bins) : []),
    ...(distribution ? [distributionPage(report, distribution)] : []),
    ...(month ? [calendarPage(report, month)] : []),
    ...sessionPages(report),
    ...closingPages(report),
  ]);
}

/** Offers a report as a download of the window whose page is given. */
export function downloadStatsPdf(report: StatsReport, filename: string, doc: Document): void {
  downloadPdf(createStatsPdf(report), filename, doc);
}
