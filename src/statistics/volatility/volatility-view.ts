/*
 * Shows a volatility summary as one table per side and a distribution drawing. `show` fills the
 * tables and reveals the results, `clear` hides and empties them, and `complete` forces out the
 * rows that the long tables have not written yet. The elements are looked up by ids ending in the
 * side's name, so the page must contain them.
 */
import { html } from 'lit-html';
import { decimal, whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { type Side, sides } from '../distribution/collector';
import { drawVariationDistribution } from '../distribution/panels';
import { createLongTable } from '../long-table';
import { bucketRows, type Selection } from '../selection/selection';
import type { VolatilitySummary, VolatilityTally } from './ranges';

const figure = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

const panelOf = (side: Side) => ({
  canvas: $<HTMLCanvasElement>(`volatility-chart-${side}`)!,
  stats: $(`volatility-stats-${side}`)!,
  extremes: $(`volatility-extremes-${side}`)!,
});

function tallyRow(label: string, { count, points, percent, maxPoints, maxPercent }: VolatilityTally) {
  // The tally stores sums, so means are worked out here: ranges of 5 and 7 points give a sum of
  // 12, a count of 2, a mean of 6 and a maximum of 7. The count is at least 1, because a tally is
  // created when its first period is added.
  return html`<tr><th scope="row">${label}</th><td>${whole(count)}</td><td>${figure(points / count)}</td><td>${figure(percent / count)}</td><td>${figure(maxPoints)}</td><td>${figure(maxPercent)}</td></tr>`;
}

/** The table and the distribution of each side. */
export function createVolatilityView() {
  const results = $('volatility-distribution')!;
  const tables = sides.map(side => ({
    side,
    box: $(`volatility-table-${side}`)!,
    body: createLongTable($(`volatility-results-${side}`)!),
  }));
  return {
    clear(): void {
      results.hidden = true;
      for (const { body } of tables) body.clear();
    },
    show({ bySide, distribution }: VolatilitySummary, selection: Selection): void {
      // The order is worked out once from both sides together, so the tables list their shared
      // buckets in the same sequence.
      const order = bucketRows(selection, bySide, 'Toutes les périodes');
      for (const { side, box, body } of tables) {
        const tallies = bySide[side];
        box.hidden = !tallies.size;
        // Buckets without a period on this side are left out, which also makes the later
        // `get(bucket)!` hold.
        const rows = order.filter(([bucket]) => tallies.has(bucket));
        body.show(rows, ([bucket, label]) => tallyRow(label, tallies.get(bucket)!));
      }
      // Revealed before drawing, since a canvas inside a hidden element has no layout size.
      results.hidden = false;
      drawVariationDistribution({ bull: panelOf('bull'), bear: panelOf('bear') }, distribution);
    },
    /** Writes the rows that nobody has scrolled to yet. */
    complete(): void {
      for (const { body } of tables) body.complete();
    },
  };
}

/** The status line of a result that counts a period. */
export function describeVolatility(
  name: string,
  { first, last, total, distribution }: VolatilitySummary,
): string {
  return `${name} · ${first} au ${last} · ${whole(total)} période(s) · ${whole(distribution.neutral)} neutre(s)`;
}
