import { html, render, type TemplateResult } from 'lit-html';
import { missing, number, pct } from '../shell/formats';
import type { Durations } from './durations';
import { distributionLabel, type MovementUnit } from './movement';

/** Five cells: median, mean, minimum, maximum and mode. */
export function durationCells(durations: Durations | undefined): TemplateResult[] {
  const { median, mean, min, max, mode } = durations ?? {};
  return [median, mean, min, max, mode].map(
    value => html`<td>${value === undefined ? missing : `${number(value)} min`}</td>`,
  );
}

/** Draws the share of each bin as a bar; nothing without cases. */
export function drawPointsDistribution(
  list: HTMLElement,
  bins: readonly number[],
  total: number,
  unit: MovementUnit,
): void {
  const items = bins.map((count, bin) => {
    const share = (100 * count) / total;
    // As a property: the page's rules refuse styles in the markup.
    return html`<li>
      <span>${distributionLabel(bin, unit)}</span>
      <span class="breakout-bar-track" aria-hidden="true"><span .style=${`width: ${share}%`}></span></span>
      <b>${pct(share)}</b>
    </li>`;
  });
  render(total ? items : [], list);
}
