/*
 * Sets the closings as a table of 24 rows a page, repeating title, range and column headers on
 * each page. The cells arrive as finished text in the order of `columns`, so this code only
 * places, fits and colours them. A change to the cells' order or number has to be made in
 * `columns` too.
 */
import { colors, type PdfPage, page, pageCommands, toneColor } from '../../pdf/page';
import { fitText } from '../../pdf/text';
import type { StatsReport } from './report';

const columns: readonly { label: string; width: number; color?: string }[] = [
  { label: 'Clôture', width: 54 },
  { label: 'Contrat', width: 54 },
  { label: 'Sens', width: 36 },
  { label: 'Qté', width: 24 },
  { label: 'Entrée · NY', width: 90 },
  { label: 'Sortie · NY', width: 90 },
  { label: 'Durée', width: 60 },
  { label: 'Prix entrée', width: 58 },
  { label: 'Prix sortie', width: 58 },
  { label: 'MAE', width: 64, color: colors.red },
  { label: 'MFE', width: 64, color: colors.green },
  { label: 'PnL', width: 76 },
];
/**
 * Left edge of each column: the sum of the widths before it, from 4 inside the margin. The second
 * starts at 4 + 54 = 58 from the margin.
 */
const starts = columns.map((_, index) =>
  columns.slice(0, index).reduce((x, { width }) => x + width, page.left + 4),
);
/**
 * Rows are 19 high from 99 on, so 24 of them end at 99 + 24 × 19 = 555.
 */
const rowsOfPage = 24;

function writeRow(target: PdfPage, { cells, tone }: StatsReport['rows'][number], top: number): void {
  columns.forEach(({ width, color }, column) => {
    const isResult = column === columns.length - 1;
    // An excursion has its points on one line and its dollars on another.
    const lines = color ? cells[column].split(' · ') : [cells[column]];
    // The last column takes the tone of the result, and a column with a colour of its own keeps
    // it.
    const ink = isResult ? toneColor(tone) : color;
    lines.forEach((line, index) => {
      // Two lines sit at 7 and 15 below the row's top, a single one at 12.
      const y = top + (lines.length > 1 ? 7 + 8 * index : 12);
      target.text(starts[column], y, fitText(line, 7.5, width - 8), 7.5, ink, isResult);
    });
  });
}

/** The list of the closings; no page without any. */
export function closingPages({ rows, journalDay, journalSort, excursions }: StatsReport): PdfPage[] {
  // 50 closings give 3 pages, the last with `first` = 48 and the range 49 to 50.
  return Array.from({ length: Math.ceil(rows.length / rowsOfPage) }, (_, number) => {
    const first = number * rowsOfPage;
    const shown = rows.slice(first, first + rowsOfPage);
    const target = pageCommands();
    const range = `Clôtures ${first + 1} à ${first + shown.length} sur ${rows.length}`;
    target.text(page.left, 45, 'Détail des clôtures', 19, colors.ink, true);
    target.text(page.left, 64, [range, journalDay, journalSort].filter(Boolean).join(' · '), 9, colors.muted);
    // A count of 0 is still printed; an absent one is not.
    if (Number.isFinite(excursions))
      target.text(575, 64, `MAE/MFE disponibles · ${excursions} / ${rows.length}`, 8, colors.muted);
    target.rect(page.left, 79, page.inside, 20, colors.blue);
    for (const [column, { label }] of columns.entries())
      target.text(starts[column], 92, label, 8, colors.white, true);
    shown.forEach((row, index) => {
      const top = 99 + 19 * index;
      if (index % 2 === 0) target.rect(page.left, top, page.inside, 19, colors.pale);
      writeRow(target, row, top);
    });
    return target;
  });
}
