/*
 * Shows the distribution as a table with one row per bin and one column per weekday after the
 * total. Each draw renders the headings, hands the rows to the long table, which lays them out in
 * portions, and returns the status text. Headings and cells are both built from the same weekday
 * list, which keeps the columns aligned. Clearing empties the rows but leaves the headings.
 */
import { html, render } from 'lit-html';
import { whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { createLongTable } from '../long-table';
import { groups } from '../selection/choices';
import { hlTimeDistributionBins, type Side } from './bins';
import { clockLabel, type DistributionView } from './selection';

/** The extremes of each hour or minute, in all and by weekday. */
export function createWeekdayView(): DistributionView {
  const table = createLongTable($('hl-time-distribution-rows')!);
  return {
    element: $('hl-time-distribution-weekdays')!,
    clear: table.clear,
    draw({ days, weekday }, choice) {
      const { sides, hideZeros } = choice;
      const weekdays = weekday ? [Number(weekday)] : groups.weekday.values;
      const titles = ['Heure NY', 'Total', ...weekdays.map(day => groups.weekday.display(day))];
      render(
        titles.map(title => html`<th scope="col">${title}</th>`),
        $('hl-time-distribution-columns')!,
      );

      const bins = hlTimeDistributionBins(days, choice);
      // Index 0 of a side holds its total and the weekday numbers index the rest. A bin stays if
      // any chosen side has a count, so 0 / 3 is shown even when zeros are hidden.
      const shown = bins.filter(bin => !hideZeros || sides.some(side => bin[side][0]));
      table.show(shown, bin => {
        const cells = [0, ...weekdays].map(day => sides.map(side => whole(bin[side][day])).join(' / '));
        return html`<tr><th scope="row">${clockLabel(bin.minute)}</th>${cells.map(text => html`<td>${text}</td>`)}</tr>`;
      });

      // Sums all bins, not just the rows laid out so far.
      const total = (side: Side) => whole(bins.reduce((sum, bin) => sum + bin[side][0], 0));
      const parts = [
        `${whole(days.length)} séance(s) analysée(s)`,
        sides.includes('high') && `${total('high')} haut(s)`,
        sides.includes('low') && `${total('low')} bas`,
        sides.length > 1 && 'Chaque cellule affiche Hauts / Bas',
        !shown.length && 'Aucun résultat à afficher',
      ];
      return parts.filter(Boolean).join(' · ');
    },
  };
}
