/*
 * Feeds the results of the journal's closings to the shared variation histograms, with one panel
 * for `bull` and one for `bear`. The outcome of the latest drawing is kept, and `result` hands it
 * on, for instance to the PDF export; before the first `draw` it is undefined.
 */
import type { Side } from '../../distribution/collector';
import type { VariationDistributionResult } from '../../distribution/distribution';
import { drawVariationDistribution } from '../../distribution/panels';
import { amount } from '../figures/formats';
import { resultOf } from '../figures/result';
import type { Parts } from './parts';
import type { TradeSelection } from './selection';

/** The histograms of the journal's gains and losses, drawn again only when these change. */
export function createResultDistribution(part: Parts) {
  const panel = (side: Side) => ({
    canvas: part<HTMLCanvasElement>(`distribution-${side}`),
    stats: part(`distribution-stats-${side}`),
  });
  let drawn = '';
  let result: VariationDistributionResult | undefined;
  return {
    result: () => result,
    draw({ journal, unit }: TradeSelection): void {
      const values = journal.map(resultOf);
      // The values are joined by commas: 5 and -2 in USD give `usd 5,-2`. The order counts too, so
      // a new sort draws again. The unit is part of the text, so even an empty journal is drawn
      // the first time and shows its empty messages.
      const signature = `${unit} ${values}`;
      if (signature === drawn) return;
      drawn = signature;
      const samples = values.map(value => ({ value }));
      result = drawVariationDistribution({ bull: panel('bull'), bear: panel('bear') }, samples, {
        axisLabel: unit === 'usd' ? 'PnL net par clôture (USD)' : 'PnL par clôture (points × contrats)',
        formatValue: value => amount(value, unit),
        empty: { bull: 'Aucune clôture gagnante.', bear: 'Aucune clôture perdante.' },
        countLabel: 'clôture(s)',
        showDeviation: true,
      });
    },
  };
}
