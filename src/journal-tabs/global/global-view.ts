/*
 * Paints a finished reading into the elements of the Global tab and keeps no state. Plain
 * sentences go through a table of element names and texts, while the blocks and the technical
 * units are rendered as rows and list items. Colours come from data-direction attributes, set from
 * the sign of the values.
 */
import { html, render } from 'lit-html';
import { macroHorizons } from '../../calendar-macro/model/horizons';
import { counted } from '../../shell/french';
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { amount, newYork, signed, toneOf } from '../texts';
import type { GlobalBlock } from './blend';
import type { GlobalReading } from './reading';
import type { TechnicalUnitReading } from './technical';

/**
 * Coloured by the contribution and not by the block's own score, so a block that uses no weight
 * shows no side.
 */
const blockRow = (block: GlobalBlock) => html`<tr data-direction=${toneOf(block.contribution)}>
  <th scope="row">${block.label}</th>
  <td>${amount(block.base)} %</td>
  <td>${amount(block.allocated)} %</td>
  <td>${amount(block.used)} %</td>
  <td>${signed(block.score)} / 100</td>
  <td class="pane-signed">${signed(block.contribution)} pts</td>
  <td class="pane-words">${block.reason}</td>
</tr>`;

function unitItem({ label, weight, score, quality, bars, status, asOf }: TechnicalUnitReading) {
  // A unit without a closed bar has no closing time, and the phrase is dropped.
  const close = asOf === undefined ? '' : ` · clôture ${newYork(asOf)}`;
  // The product is 0 for an unusable unit, which keeps it neutral; its score is shown as a dash
  // because the 0 wasn't measured.
  return html`<li data-direction=${toneOf(score * quality)}><b>${label}</b> · poids technique ${amount(weight)} % · score ${quality ? signed(score) : '—'} · couverture/fraîcheur ${amount(quality * 100)} % · ${counted(bars, 'bougie')} · ${status}${close}</li>`;
}

/** Writes the blend of one horizon. */
export function drawGlobal($: Lookup, { input, analysis }: GlobalReading): void {
  const { profile, scope, now, countries } = input;
  // The elements are taken as present, so a name used here must exist in the page behind the
  // prefix "market-global-".
  const part = (name: string) => $(`market-global-${name}`)!;
  const macro = macroHorizons[profile.macro].label.toLowerCase();
  // Empty when nothing is due, which both blanks the warning and hides it below.
  const coming = analysis.upcoming.map(({ title, time }) => `${title} · ${newYork(time)}`).join(' ; ');
  // The keys are the ends of element ids and not just labels; renaming one breaks its lookup.
  const texts = {
    bias: `${profile.label} · ${analysis.label}`,
    score: `Score ${signed(analysis.score)} / 100`,
    status: `${analysis.status} Couverture effective ${amount(analysis.coverage * 100)} %.`,
    summary: analysis.analysis,
    adaptation: analysis.adaptation,
    time: `${scope} · ${newYork(now)} · macro ${macro} · pays cochés dans Macro éco : ${countries.join(', ') || 'aucun'}`,
    'event-risk':
      coming &&
      `Publication majeure dans les 30 prochaines minutes : ${coming}. Résultat inconnu : aucune direction anticipée dans le score.`,
  };
  for (const [name, text] of Object.entries(texts)) paintText(part(name), text);
  paintHidden(part('event-risk'), !coming);
  paintAttribute(part('panel'), 'data-direction', toneOf(analysis.direction));
  // Must match the id that connectHorizonTabs gives to the tab button of the same horizon.
  paintAttribute(part('analysis'), 'aria-labelledby', `market-global-horizon-${profile.key}`);
  render(analysis.blocks.map(blockRow), part('blocks'));
  // Without a technical reading this renders undefined, which empties the list and leaves no units
  // of an earlier drawing.
  render(input.technical?.units.map(unitItem), part('units'));
}
