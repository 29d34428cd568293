import { makeElement } from '../../../shell/make-element';
import { answerOf } from '../../desk/question';
import type { BiasReview, ProfileId, ReviewBias, ReviewedHorizon } from '../types';

const columns = [
  { title: 'Haussier', name: 'bull', direction: 1 },
  { title: 'Baissier', name: 'bear', direction: -1 },
  { title: 'Neutre', name: 'neutral', direction: 0 },
];

function horizonSection(page: Document, { label, conflict, bias }: ReviewedHorizon): HTMLElement {
  const all = bias?.arguments ?? [];
  const groups = columns.map(({ title, name, direction }) => {
    const items = all
      .filter(argument => (argument.direction ?? 0) === direction)
      .map(({ text }) => makeElement(page, 'li', {}, text));
    const group = makeElement(
      page,
      'div',
      { className: 'outlook-signal-group' },
      makeElement(page, 'h4', {}, title),
      items.length
        ? makeElement(page, 'ul', {}, ...items)
        : makeElement(page, 'p', {}, 'Aucun argument disponible.'),
    );
    group.dataset.direction = name;
    return group;
  });
  const heading = [label, bias?.label ?? 'Analyse indisponible', ...(conflict ? ['À contre-biais'] : [])];
  return makeElement(
    page,
    'section',
    {},
    makeElement(page, 'h3', {}, heading.join(' · ')),
    ...(bias?.context ? [makeElement(page, 'p', { className: 'detail' }, bias.context)] : []),
    makeElement(page, 'div', { className: 'risk-bias-columns' }, ...groups),
  );
}

function buildDialog(
  page: Document,
  request: BiasReview,
  preview: boolean,
  asks: boolean,
): HTMLDialogElement {
  const usualTitle = asks ? 'Avis · ordre à contre-tendance' : 'Ordre bloqué · biais du Journal';
  const title = request.title ?? (preview ? 'Protection contre le biais' : usualTitle);
  const question = request.question ?? 'Veux-tu vraiment passer cet ordre à l’encontre de la tendance ?';
  const dialog = makeElement(
    page,
    'dialog',
    { id: 'risk-bias-review' },
    makeElement(page, 'h2', { id: 'risk-bias-review-title' }, title),
    ...(request.order ? [makeElement(page, 'p', { className: 'risk-bias-order' }, request.order)] : []),
    makeElement(page, 'p', { id: 'risk-bias-review-reason' }, request.message),
    makeElement(
      page,
      'div',
      { className: 'risk-bias-horizons', tabIndex: 0 },
      ...(request.horizons ?? []).map(horizon => horizonSection(page, horizon)),
    ),
    ...(asks ? [makeElement(page, 'p', {}, question)] : []),
    makeElement(
      page,
      'form',
      { method: 'dialog', className: 'actions' },
      makeElement(page, 'button', { value: 'cancel', autofocus: true }, asks ? 'Annuler l’ordre' : 'Fermer'),
      ...(asks ? [makeElement(page, 'button', { value: 'confirm' }, 'Passer cet ordre')] : []),
    ),
  );
  dialog.setAttribute('role', preview ? 'dialog' : 'alertdialog');
  dialog.setAttribute('aria-labelledby', 'risk-bias-review-title');
  dialog.setAttribute('aria-describedby', 'risk-bias-review-reason');
  return dialog;
}

/** The one review of a page. */
export interface BiasOrderDialog {
  review: ReviewBias;
  /** Closes the review of an order as declined, unless it is known to be of another account. */
  dismiss(account?: ProfileId): void;
}

/** Shows why an order goes against the journal's bias, in the document in which the trader is working. */
export function createBiasOrderDialog(documentForTrade: () => Document): BiasOrderDialog {
  let open: { account?: ProfileId; preview: boolean; dialog: HTMLDialogElement } | undefined;
  return {
    async review(request, { preview = false, account } = {}) {
      if (open) return false;
      const asks = request.mode === 'warn' && !preview;
      const dialog = buildDialog(documentForTrade(), request, preview, asks);
      open = { account, preview, dialog };
      const answer = await answerOf(dialog);
      open = undefined;
      return asks && answer === 'confirm';
    },
    dismiss(account) {
      if (!open || open.preview) return;
      if (account !== undefined && String(open.account ?? account) !== String(account)) return;
      // Also when the trader has just confirmed it.
      open.dialog.returnValue = '';
      open.dialog.close();
    },
  };
}
