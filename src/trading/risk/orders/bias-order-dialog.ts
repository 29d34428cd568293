/*
 * Shows the reasons behind a bias decision in a dialog and turns the trader's answer into a
 * boolean. One variable shared by review and dismiss remembers the open dialog, so two reviews
 * never overlap and an outside event can end the current one. The result is true only when the
 * review asks a question and the answer is 'confirm'.
 */
import { html, nothing, render } from 'lit-html';
import { makeElement } from '../../../shell/make-element';
import { answerOf } from '../../desk/question';
import type { BiasReview, ProfileId, ReviewBias, ReviewedHorizon } from '../types';

const columns = [
  { title: 'Haussier', name: 'bull', direction: 1 },
  { title: 'Baissier', name: 'bear', direction: -1 },
  { title: 'Neutre', name: 'neutral', direction: 0 },
];

function horizonSection({ label, conflict, bias }: ReviewedHorizon) {
  const all = bias?.arguments ?? [];
  const heading = [label, bias?.label ?? 'Analyse indisponible', ...(conflict ? ['À contre-biais'] : [])];
  const groups = columns.map(({ title, name, direction }) => {
    // An argument without a direction becomes 0 and lands under 'Neutre'. When the bias itself is
    // missing the list is empty, and the three columns show their fallback text.
    const items = all.filter(argument => (argument.direction ?? 0) === direction);
    return html`<div class="outlook-signal-group" data-direction=${name}>
      <h4>${title}</h4>
      ${
        items.length
          ? html`<ul>${items.map(({ text }) => html`<li>${text}</li>`)}</ul>`
          : html`<p>Aucun argument disponible.</p>`
      }
    </div>`;
  });
  return html`<section>
    <h3>${heading.join(' · ')}</h3>
    ${bias?.context ? html`<p class="detail">${bias.context}</p>` : nothing}
    <div class="risk-bias-columns">${groups}</div>
  </section>`;
}

function buildDialog(
  page: Document,
  request: BiasReview,
  preview: boolean,
  asks: boolean,
): HTMLDialogElement {
  // A title carried by the request wins over the preview title, which wins over this one.
  const usualTitle = asks ? 'Avis · ordre à contre-tendance' : 'Ordre bloqué · biais du Journal';
  const title = request.title ?? (preview ? 'Protection contre le biais' : usualTitle);
  const question = request.question ?? 'Veux-tu vraiment passer cet ordre à l’encontre de la tendance ?';
  const dialog = makeElement(page, 'dialog', { id: 'risk-bias-review' });
  dialog.setAttribute('role', preview ? 'dialog' : 'alertdialog');
  dialog.setAttribute('aria-labelledby', 'risk-bias-review-title');
  dialog.setAttribute('aria-describedby', 'risk-bias-review-reason');
  render(
    html`<h2 id="risk-bias-review-title">${title}</h2>
      ${request.order ? html`<p class="risk-bias-order">${request.order}</p>` : nothing}
      <p id="risk-bias-review-reason">${request.message}</p>
      <div class="risk-bias-horizons" tabindex="0">${request.horizons?.map(horizonSection)}</div>
      ${asks ? html`<p>${question}</p>` : nothing}
      <form method="dialog" class="dialog-actions">
        <button value="cancel" autofocus>${asks ? 'Annuler l’ordre' : 'Fermer'}</button>
        ${asks ? html`<button value="confirm">Passer cet ordre</button>` : nothing}
      </form>`,
    dialog,
  );
  return dialog;
}

/** Shows why an order goes against the journal's bias, in the document in which the trader is working. */
export function createBiasOrderDialog(documentForTrade: () => Document) {
  // Set from the moment a dialog is built until its answer arrives; undefined means that a new
  // review may start.
  let open: { account?: ProfileId; preview: boolean; dialog: HTMLDialogElement } | undefined;
  const review: ReviewBias = async (request, { preview = false, account } = {}) => {
    // A request made while another is open is declined without being shown, and the caller can't
    // tell this from a refusal by the trader.
    if (open) return false;
    // A preview or a blocked order gets only the closing button, so its review resolves to false
    // however it ends.
    const asks = request.mode === 'warn' && !preview;
    const dialog = buildDialog(documentForTrade(), request, preview, asks);
    // Stored before the await, because dismiss has to find the dialog while the answer is still
    // pending.
    open = { account, preview, dialog };
    const answer = await answerOf(dialog);
    open = undefined;
    return asks && answer === 'confirm';
  };
  return {
    review,
    /** Closes the review of an order as declined, unless it is known to be of another account. */
    dismiss(account?: ProfileId): void {
      if (!open || open.preview) return;
      // A review opened without an account takes the given one and so matches: dismissing account
      // 7 closes a review of 7 or of no account, but leaves one of 8. The ids are compared as
      // text, so 7 and '7' are equal.
      if (account !== undefined && String(open.account ?? account) !== String(account)) return;
      // Also when the trader has just confirmed it.
      open.dialog.returnValue = '';
      open.dialog.close();
    },
  };
}
