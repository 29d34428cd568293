/*
 * Lets the trader choose who protects an account and at which distances, then stores both. Opening
 * notes the account and fills the form from the saved settings through a draft; submitting checks
 * the form, asks the draft what has changed and writes only that. The source belongs to one
 * account, but the distances are shared by all of them.
 */
import { changedMeanwhile, createDraft, saveOnSubmit } from '../../shell/draft';
import { $ } from '../../shell/lookup';
import { buildTargetRows, fillTargetRows, readTargetRows } from '../targets/target-rows';
import type { ZirivezAccount } from '../types';
import { accountName } from '../zirivez/records';
import { levelsError, type ProtectionSettings, type SavedProtection } from './protection-settings';
import type { ProtectionSource } from './types';

/** The dialog "Régler TP/SL · VevozudU". It is bound to the account for which it was opened. */
export function createTargetsDialog(
  settings: ProtectionSettings,
  account: () => ZirivezAccount | undefined,
  discardDrafts: () => void,
) {
  const dialog = $<HTMLDialogElement>('zirivez-targets-dialog')!;
  const choice = $<HTMLSelectElement>('zirivez-targets-source')!;
  const distances = $('zirivez-target-distance-rows')!;
  const status = $('zirivez-targets-status')!;
  const rows = buildTargetRows(distances);
  // Set on opening and compared on saving, so that a form filled for one account is never stored
  // for another.
  let zirivezTargetAccount: number | undefined;

  function renderZirivezTargetSource(): void {
    distances.hidden = choice.value === 'platform';
    for (const help of dialog.querySelectorAll<HTMLElement>('[data-sources]'))
      help.hidden = !help.dataset.sources!.includes(choice.value);
  }

  // Overwrites only the parts it is given. The visible rows are redrawn by hand, since setting a
  // select's value from code fires no change event.
  function fill({ source, levels }: Partial<SavedProtection>): void {
    if (source) choice.value = source;
    renderZirivezTargetSource();
    if (levels) fillTargetRows(rows, levels, 'ticks');
  }

  const read = (): SavedProtection => ({
    source: choice.value as ProtectionSource,
    levels: readTargetRows(rows),
  });

  const draft = createDraft<SavedProtection>({ read, fill });
  const saved = (id: number): SavedProtection => ({ source: settings.source(id), levels: settings.levels() });

  function open(): void {
    const shown = account();
    // A second click while the dialog is open must not refill the form over what has been typed.
    if (dialog.open || !shown) return;
    zirivezTargetAccount = shown.id;
    $('zirivez-targets-account')!.textContent = accountName(shown);
    draft.open(saved(shown.id));
    status.textContent = '';
    dialog.showModal();
  }

  // Gives the reason why nothing was saved, or nothing once the values are stored and the dialog
  // is closed.
  async function save(): Promise<string | undefined> {
    const id = account()?.id;
    if (id === undefined || id !== zirivezTargetAccount)
      return 'Le compte a changé. Rouvre les réglages TP/SL.';
    const { source, levels } = read();
    // Under 'platform' the distance rows are hidden, so they are neither checked nor stored.
    // Passing undefined levels makes the settings leave out that key, and the distances of the
    // other accounts stay.
    const hasLevels = source !== 'platform';
    const error = hasLevels && levelsError(source, levels);
    if (error) return error;
    const changes = draft.changes(saved(id));
    if (!changes) return changedMeanwhile;
    try {
      await settings.save(id, { source: changes.source, levels: hasLevels ? changes.levels : undefined });
    } catch {
      return 'Impossible d’enregistrer les distances TP/SL.';
    }
    // Reached only after the write has succeeded; a failed one leaves the dialog open with its
    // values.
    discardDrafts();
    dialog.close();
  }

  for (const id of ['dom-zirivez-targets', 'chart-open-zirivez-protection'])
    $(id)!.addEventListener('click', open);
  choice.addEventListener('change', renderZirivezTargetSource);
  saveOnSubmit($('zirivez-targets-form')!, status, save);

  return {
    close: () => dialog.close(),
    /** The settings have changed, maybe in another window. */
    follow(): void {
      // Compares with the account the dialog was opened for, not the one shown now.
      if (dialog.open && zirivezTargetAccount !== undefined) draft.follow(saved(zirivezTargetAccount));
    },
  };
}
