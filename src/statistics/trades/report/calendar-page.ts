/*
 * Draws one month as a grid on a single page: a header row, then a row per week with its weekdays
 * and a sixth box for the week's total. Amounts are written by the report's own `amount`, so the
 * unit is settled before this code runs. Box and text colours follow the sign of the net result.
 */
import { missing } from '../../../shell/formats';
import { colors, type PdfPage, page, toneColor } from '../../pdf/page';
import { sectionPage } from '../../pdf/sections';
import type { CalendarMonth } from '../figures/calendar';
import type { StatsReport } from './report';

const headers = ['Lundi', 'Mardi', 'Mercredi', 'Jeudi', 'Vendredi', 'Semaine'];
const width = page.inside / headers.length;
const note =
  'Les jours visibles vont du lundi au vendredi. Les totaux incluent toutes les clôtures de la période.';

/**
 * A result of exactly zero gets the pale ground, as does a day without closings whose net is zero.
 */
const ground = (net: number) => (net > 0 ? '0.90 0.96 0.92' : net < 0 ? '0.99 0.92 0.93' : colors.pale);

/** The month that the dialog shows. */
export function calendarPage({ amount, journalDay }: StatsReport, month: CalendarMonth): PdfPage {
  const target = sectionPage('Calendrier mensuel du PnL', month.label);
  target.text(page.left, 104, `PnL mensuel · ${amount(month.total)}`, 16, toneColor(month.total), true);
  headers.forEach((header, column) => {
    target.rect(page.left + column * width, 120, width - 2, 21, colors.blue);
    target.text(page.left + column * width + 7, 134, header, 9, colors.white, true);
  });
  month.weeks.forEach((week, row) => {
    // Boxes are 56 high in steps of 58, which leaves a gap of 2. A sixth week starts at 433 and
    // ends at 489, still above the note at 518.
    const top = 143 + 58 * row;
    [...week.weekdays, { ...week, day: 'Total', key: 'week' }].forEach(({ day, key, net, count }, column) => {
      const x = page.left + column * width;
      target.rect(x, top, width - 2, 56, ground(net));
      target.text(x + 7, top + 14, day ?? missing, 9, colors.muted, key === journalDay);
      // A day without closings shows just its number, while the week's total is written even when
      // it is zero.
      if (!count && key !== 'week') return;
      target.text(x + 7, top + 33, amount(net), 10, toneColor(net), true);
      target.text(x + 7, top + 48, `${count} clôture(s)`, 8, colors.muted);
    });
  });
  target.text(page.left, 518, note, 9, colors.muted);
  return target;
}
