import { html, render } from 'lit-html';
import { $ } from '../../shell/lookup';
import { offerChoices } from '../../shell/offer-choices';
import { paintText } from '../../shell/paint';
import { analyzeOptions } from './analysis';
import type { OptionsChain } from './chain';
import { optionFigure as figure } from './prices';
import { changeOptionsSettings, type OptionsSettings } from './settings';
import { expiryChoices, interestText, monthChoices, qualityText, rowQualityText, statusText } from './texts';
import type { AnalysedRow, OptionContract, OptionPriceMetrics } from './types';

const percentOf = (fraction: number | undefined) => (fraction ?? NaN) * 100;

function legCells(leg: OptionContract, { mid, change, intrinsic, extrinsic }: OptionPriceMetrics) {
  const hint = `Intrinsèque ${figure(intrinsic)} · extrinsèque ${figure(extrinsic)} · prix théorique affichable séparément dans les données TWS`;
  const cell = (value: number | undefined) => html`<td>${figure(value)}</td>`;
  return html`${[leg.bid, leg.ask, leg.last].map(cell)}<td title=${hint}>${figure(mid)}</td>
    ${[change, leg.volume, leg.oi, percentOf(leg.iv)].map(cell)}`;
}

function strikeLine(row: AnalysedRow, isAtTheMoney: boolean, now: number) {
  return html`<tr class=${isAtTheMoney ? 'options-atm' : ''}>
    <th scope="row">${figure(row.strike)}</th>
    ${legCells(row.call, row.callPrice)}${legCells(row.put, row.putPrice)}
    <td>${figure(row.volumeRatio)}</td><td>${figure(row.oiRatio)}</td>
    <td>${figure(percentOf(row.put.iv) - percentOf(row.call.iv))}</td>
    <td>${rowQualityText(row, now)}</td>
  </tr>`;
}

/** Shows the chain strike by strike and takes the trader's choices. Gives back what draws it. */
export function setupOptionsDialog(chain: OptionsChain, save: (settings: OptionsSettings) => void) {
  const form = $<HTMLFormElement>('options-analysis-controls')!;
  const field = (name: keyof OptionsSettings) => form.elements.namedItem(name) as HTMLInputElement;
  const list = (name: keyof OptionsSettings) => form.elements.namedItem(name) as HTMLSelectElement;
  const [status, summary, quality, interest, body] = ['status', 'summary', 'quality', 'oi', 'rows'].map(
    name => $(`options-analysis-${name}`)!,
  );
  let shown: OptionsSettings | undefined;

  function draw(): void {
    const state = chain.state();
    const { settings } = state;
    offerChoices(list('futureMonth'), monthChoices(state));
    offerChoices(list('expiry'), expiryChoices(state));
    // Written once a change: a poll must not undo what the trader is typing.
    if (settings !== shown) {
      shown = settings;
      for (const name of ['symbol', 'futureMonth', 'expiry', 'strikes', 'weight', 'baseline'] as const)
        field(name).value = String(settings[name]);
      field('enabled').checked = settings.enabled;
    }

    const now = Date.now();
    const analysis = analyzeOptions(state.reply, settings, now);
    const { rows, spot } = analysis;
    const [nearest] = spot
      ? rows.toSorted((a, b) => Math.abs(a.strike - spot) - Math.abs(b.strike - spot))
      : [];
    paintText(status, statusText(state));
    paintText(summary, analysis.text);
    paintText(quality, qualityText(state, analysis));
    paintText(interest, interestText(state, analysis));
    render(
      rows.map(row => strikeLine(row, row === nearest, now)),
      body,
    );
  }

  form.addEventListener('submit', event => event.preventDefault());
  form.addEventListener('change', () => {
    const settings = changeOptionsSettings(chain.state().settings, {
      ...Object.fromEntries(new FormData(form)),
      enabled: field('enabled').checked,
      weight: field('weight').valueAsNumber,
      baseline: field('baseline').valueAsNumber,
    });
    save(settings);
  });
  $('options-analysis-refresh')!.addEventListener('click', chain.recentre);
  return draw;
}
