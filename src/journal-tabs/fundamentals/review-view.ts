/*
 * Draws the long-term review: its conclusion, its table of top companies and the step being read.
 * Clicks on the buttons go to the audio reader, which holds the position; the reader answers
 * through `renderReview`, which paints its whole state again. The reader itself is returned, so
 * the caller feeds it reports and stops it. The one thing remembered here is the company last
 * marked, which decides when the table is unfolded.
 */
import { html, render } from 'lit-html';
import { percent, plain, signed } from '../../providers/fundamentals/flip/figures';
import { isHalfCovered } from '../../providers/fundamentals/flip/flip';
import type { FundamentalReviewReport } from '../../providers/fundamentals/flip/review';
import type { TopRow } from '../../providers/fundamentals/flip/review-ranking';
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { createFundamentalAudio, type ReaderState, type StepReader } from '../audio/step-reader';
import type { Voices } from '../audio/voices';
import { cells } from '../company/parts';
import { toneOf } from '../texts';
import type { CompanyName } from './company-table';
import { stamp } from './texts';

/**
 * The row carries its symbol as data, by which `renderReview` finds and marks it while its company
 * is being read. A company whose coverage doesn't pass `isHalfCovered` keeps its rank but has a
 * warning beside its label.
 */
function topRow(row: TopRow, named: CompanyName) {
  const { symbol, name, label, coverage, evidence } = row;
  const { source, asOf } = evidence.fundamentals;
  return html`<tr data-symbol=${symbol} data-direction=${toneOf(row.direction)}
    title="${row.detail} · ${source || 'Source non fournie'} · relevé ${stamp(asOf)} NY">
    <td>${row.rank}</td><td class="pane-words">${named(row, `${symbol} · ${name}`)}</td>
    <td class="pane-signed">${label}${isHalfCovered(coverage) ? '' : ' · données insuffisantes'}</td>
    ${cells([`${plain(row.weight)} %`, signed(row.score), `${signed(row.contribution)} pts`, percent(coverage)])}
  </tr>`;
}

/** Connects the long-term review with its voice and its arrows. */
export function createReviewView(
  $: Lookup,
  voices: Voices,
  named: CompanyName,
): StepReader<FundamentalReviewReport> {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`market-fundamental-${name}`)!;
  const button = (name: string) => part<HTMLButtonElement>(name);
  let markedSymbol: string | undefined;

  // The time shown is the report's own, not the current one, because the report stays the same
  // while it is read aloud.
  function drawReport({ asOf, conclusion, direction, rows }: FundamentalReviewReport): void {
    paintText(
      part('review-time'),
      `Instantané de l’analyse · ${stamp(asOf)} NY · figé pendant la lecture audio`,
    );
    paintText(part('long-term'), conclusion);
    part('long-term').dataset.direction = toneOf(direction);
    // With 7 rows the line reads "Top 7/10" and ends with this sentence; with ten it ends without
    // it.
    const shortage = rows.length < 10 ? ' Relevés insuffisants pour compléter dix sociétés.' : '';
    paintText(
      part('top-count'),
      `Top ${rows.length}/10 · classement par impact absolu sur le score structurel du Nasdaq-100. Score propre et poids de l’indice affichés séparément.${shortage}`,
    );
    render(
      rows.map(row => topRow(row, named)),
      part('top-rows'),
    );
  }

  function renderReview({
    supported,
    active,
    report,
    index,
    message,
  }: ReaderState<FundamentalReviewReport>): void {
    // Without a report the list is empty and `step` is undefined, which blanks the title and the
    // text and disables both arrows.
    const steps = report?.steps ?? [];
    const step = steps.at(index);
    button('audio').setAttribute('aria-pressed', String(active));
    button('audio').disabled = !supported;
    button('previous').disabled = !step || index === 0;
    // With 5 steps the last index is 4, so 4 >= 4 disables this arrow; with no steps the bound is
    // -1 and index 0 is already past it.
    button('next').disabled = index >= steps.length - 1;
    const idle = supported
      ? 'Prêt · Audio lit les étapes et termine par la conclusion long terme.'
      : 'Synthèse vocale indisponible · lecture des étapes avec les flèches.';
    // A message from the reader goes before the idle text. Without speech only the audio button is
    // disabled, since the arrows still work through the steps.
    paintText(part('audio-status'), message || idle);
    paintText(part('step-title'), step ? `Étape ${index + 1}/${steps.length} · ${step.title}` : '');
    paintText(part('step-text'), step?.text ?? '');
    if (report) drawReport(report);
    // Runs after `drawReport`, so that rows rendered just now are marked too. An element with a
    // component is compared by that alone, the others by their symbol.
    for (const marked of part('panel').querySelectorAll<HTMLElement>('[data-component], [data-symbol]')) {
      const { component, symbol } = marked.dataset;
      marked.toggleAttribute(
        'data-reading',
        component ? component === step?.component : symbol === step?.symbol,
      );
    }
    // Only on arriving at a company: the trader may fold the table again.
    if (step?.symbol && step.symbol !== markedSymbol) part<HTMLDetailsElement>('top').open = true;
    // A step without a company clears this, so coming back to the same company later unfolds the
    // table again.
    markedSymbol = step?.symbol;
  }

  const reader = createFundamentalAudio({
    voices,
    onChange: renderReview,
    reasons: { otherVoice: 'Lecture fondamentale arrêtée pour changer de mode.', left: 'Lecture arrêtée.' },
  });
  // One button both starts and stops; the reader's own state decides which, so no second flag can
  // disagree with it.
  button('audio').addEventListener('click', () => (reader.active ? reader.stop() : reader.start()));
  button('previous').addEventListener('click', () => reader.navigate(-1));
  button('next').addEventListener('click', () => reader.navigate(1));
  button('restart').addEventListener('click', () => reader.start());
  return reader;
}
