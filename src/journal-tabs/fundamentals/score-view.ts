/*
 * Paints a reading of the flip into the panel: bias, score, coverage, a card for each component
 * and three lists of arguments. The returned function does this anew on each call, but the line
 * about a turned bias depends on the call before. That earlier reading is the only state kept, so
 * readings have to be passed in the order in which they are made.
 */
import { html, render } from 'lit-html';
import { percent, plain, signed } from '../../providers/fundamentals/flip/figures';
import type { FlipBlock, FundamentalFlipModel } from '../../providers/fundamentals/flip/types';
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';
import { toneOf } from '../texts';
import type { FlipReading } from './evidence';
import { argumentsOf, coverageText, distributionText, stamp, timeText } from './texts';

/** Makes what draws the score, its blocks and its arguments; it tells when the bias of one market has turned. */
export function createScoreView(
  $: Lookup,
  openBlock: (block: FlipBlock) => void,
): (reading: FlipReading, scope: string) => void {
  const part = (name: string) => $(`market-fundamental-${name}`)!;
  // Set by `drawTransition` alone, on each call, whether or not a turn was told.
  let previous: { scope: string; model: FundamentalFlipModel } | undefined;

  function drawTransition(model: FundamentalFlipModel, scope: string): void {
    // A replay that begins, ends or is wound back doesn't go on from the reading before.
    const goesOn =
      previous?.scope === scope &&
      previous.model.replay === model.replay &&
      previous.model.asOf <= model.asOf;
    // Has to be taken before `previous` is overwritten, or the model would be compared with
    // itself.
    const before = goesOn ? previous?.model : undefined;
    previous = { scope, model };
    // Three outcomes: a fresh start clears the line, a turn between two covered readings writes
    // it, and anything else leaves the old text. So a turn from 1 to -1 stays visible while later
    // readings remain at -1.
    if (!before) paintText(part('transition'), '');
    else if (before.coverage && model.coverage && before.direction !== model.direction)
      paintText(
        part('transition'),
        `Évolution du biais fondamental : ${before.label} → ${model.label} · ${stamp(model.asOf)} NY`,
      );
    // Follows the text actually there, as the branches above may have left it untouched.
    part('transition').hidden = !part('transition').textContent;
  }

  return (reading, scope) => {
    const { model } = reading;
    drawTransition(model, scope);
    paintAttribute(part('panel'), 'data-direction', toneOf(model.direction));
    paintText(part('bias'), `Biais fondamental ${model.label.toLowerCase()}`);
    paintText(part('score'), `Score ${signed(model.score)} / 100`);
    paintText(part('coverage'), coverageText(reading));
    paintText(part('time'), timeText(reading));
    paintText($('market-flip-distribution')!, distributionText(model));
    // A score within 0.05 of zero gets the neutral tone: 0.04 and -0.04 are both coloured as 0,
    // while 0.05 keeps its sign.
    const cards = model.components.map(
      ({ key, label, score, weight, coverage }) => html`<button type="button" data-component=${key}
        data-direction=${toneOf(Math.abs(score) < 0.05 ? 0 : score)} aria-haspopup="dialog"
        aria-controls="market-fundamental-details" @click=${() => openBlock(key)}><b>${label}</b>
        <span class="pane-signed">${signed(score)} pts · poids ${plain(weight)} % · couverture ${percent(coverage)}</span></button>`,
    );
    render(cards, $('market-flip-components')!);
    // The tone of the direction also names the list's element, so the texts of `toneOf` and the
    // ids in the page must agree.
    for (const direction of [1, -1, 0])
      render(
        argumentsOf(model, direction).map(text => html`<li>${text}</li>`),
        $(`market-flip-${toneOf(direction)}`)!,
      );
  };
}
