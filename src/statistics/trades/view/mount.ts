/*
 * Builds a second statistics dialog from a deep clone of the first. The ids are renamed, then the
 * title, a label, the buttons and the method text are adapted, and the copy is placed after the
 * original and framed. Cloning copies no event listeners, so the copy arrives without behaviour
 * from the original.
 */
import { frameDialog } from '../../../shell/layout/dialog-frame';
import { makeElement } from '../../../shell/make-element';
import { partsOf } from './parts';

const accountMethod = [
  'Par défaut, le journal charge environ un mois. Les dates Du et Au déterminent l’historique chargé. Les clôtures partielles comptent séparément. Les entrées et les durées sont reconstituées par contrat, dans l’ordre d’exécution. Les frais d’entrée sont inclus dans le PnL net lorsque l’entrée correspondante est retrouvée.',
  'Le MAE et le MFE utilisent les exécutions et les bougies complètes de 1 seconde entre les deux. Le symbole ≈ indique l’utilisation de bougies d’une minute. Les données indisponibles affichent « — ». Le drawdown incluant les positions ouvertes est observé pendant la connexion, pour la séance en cours et lorsque les positions du compte peuvent être valorisées.',
];

/** Makes the account's dialog as a copy of the replay's, which nothing may have filled or added to yet. */
export function mountZirivezStatsDialog(original: HTMLDialogElement): HTMLDialogElement {
  const page = original.ownerDocument;
  const dialog = original.cloneNode(true) as HTMLDialogElement;
  // Must come before `partsOf`, which takes its prefix from the id of the dialog. An id
  // `replay-stats-curve` becomes `zirivez-stats-curve`; otherwise both dialogs would share ids in
  // one document.
  for (const element of [dialog, ...dialog.querySelectorAll('[id]')])
    element.id = element.id.replace('replay-stats', 'zirivez-stats');
  // The loop renames ids only, so this cloned reference has to be set by itself.
  dialog.setAttribute('aria-labelledby', 'zirivez-stats-title');
  const part = partsOf(dialog);
  part('title').textContent = 'VevozudU Stat';
  // Changes only the first child of the parent, the text before the field. Setting the text of the
  // parent itself would remove the select.
  part('session').parentElement!.firstChild!.textContent = 'Contrat ';
  part('next').after(
    makeElement(
      page,
      'button',
      { type: 'button', id: 'zirivez-stats-excursions' },
      'Calculer MAE/MFE de la page',
    ),
    makeElement(page, 'span', { id: 'zirivez-stats-excursion-status', className: 'detail', role: 'status' }),
  );
  // At least one element has to remain after this removal, because the account's paragraphs go in
  // behind the first one.
  for (const paragraph of part('method').querySelectorAll('[data-replay-only]')) paragraph.remove();
  part('method').firstElementChild!.after(...accountMethod.map(text => makeElement(page, 'p', {}, text)));
  original.after(dialog);
  frameDialog(dialog);
  return dialog;
}
