import { html, render } from 'lit-html';
import { decimal, whole } from '../../shell/formats';
import { type CollectedVariations, type Side, sides, type VariationSample } from './collector';
import { type VariationDistributionResult, variationDistribution } from './distribution';
import { drawHistogram, measures } from './histogram';

/** The elements of one side. The parent of `extremes` holds its heading and is hidden with it. */
export interface DistributionPanel {
  canvas: HTMLCanvasElement;
  stats?: HTMLElement;
  extremes?: HTMLElement;
}

/** The words of a distribution, where it isn't one of periods in per cent. */
export interface DistributionOptions {
  axisLabel?: string;
  formatValue?: (value: number) => string;
  empty?: Record<Side, string>;
  countLabel?: string;
  showDeviation?: boolean;
}

const figure = decimal({ maximumFractionDigits: 2, signDisplay: 'negative' });
const percent = (value: number) => `${figure(value)} %`;

/** Fills both panels, on one vertical scale, from values or from a distribution that a thread has worked out. */
export function drawVariationDistribution(
  panels: Record<Side, DistributionPanel>,
  samples: readonly VariationSample[] | CollectedVariations | VariationDistributionResult,
  {
    axisLabel = 'Variation clôture − ouverture (%)',
    formatValue = percent,
    empty = { bull: 'Aucune période haussière.', bear: 'Aucune période baissière.' },
    countLabel = 'période(s)',
    showDeviation = false,
  }: DistributionOptions = {},
): VariationDistributionResult {
  const result = 'groups' in samples ? samples : variationDistribution(samples);
  const heights = Object.values(result.groups).flatMap(({ bars, density }) => [
    ...bars,
    ...density.map(([, height]) => height),
  ]);
  const peak = Math.max(0.000001, ...heights) * 1.08;
  for (const side of sides) {
    const { canvas, stats, extremes } = panels[side];
    const group = result.groups[side];
    canvas.hidden = !group;
    if (extremes) {
      extremes.parentElement!.hidden = !group;
      render(
        group?.extremes.map(({ date, value }) => html`<li>${date} · ${formatValue(value)}</li>`),
        extremes,
      );
    }
    if (!group) {
      if (stats) render(empty[side], stats);
      continue;
    }
    drawHistogram(canvas, result, side, peak, axisLabel);
    if (!stats) continue;
    // As a property: the page's rules refuse styles in the markup.
    const captions = measures.map(
      ({ key, label, color }) =>
        html` · <span .style=${`border-bottom: 2px dashed ${color}; white-space: nowrap`}>${label} ${formatValue(group[key])}</span>`,
    );
    const share = percent((100 * group.count) / result.total);
    const deviation = showDeviation ? ` · Écart type ${formatValue(group.sd)}` : '';
    render(html`<b>${whole(group.count)} ${countLabel} · ${share}</b>${captions}${deviation}`, stats);
  }
  return result;
}
