import { $ } from '../../shell/lookup';
import { buildTargetRows, fillTargetRows, readTargetRows } from '../targets/target-rows';
import type { ZirivezAccount } from '../types';
import { accountName } from '../zirivez/records';
import { levelsError, type ProtectionSettings } from './protection-settings';
import type { ProtectionSource } from './types';

/** The dialog "Régler TP/SL · VevozudU". It is bound to the account for which it was opened. */
export function createTargetsDialog(
  settings: ProtectionSettings,
  account: () => ZirivezAccount | undefined,
  saved: () => void,
) {
  const dialog = $<HTMLDialogElement>('zirivez-targets-dialog')!;
  const choice = $<HTMLSelectElement>('zirivez-targets-source')!;
  const distances = $('zirivez-target-distance-rows')!;
  const status = $('zirivez-targets-status')!;
  const saveButton = $<HTMLButtonElement>('save-zirivez-targets')!;
  const rows = buildTargetRows(distances);
  let zirivezTargetAccount: number | undefined;

  function renderZirivezTargetSource(): void {
    distances.hidden = choice.value === 'platform';
    for (const help of dialog.querySelectorAll<HTMLElement>('[data-sources]'))
      help.hidden = !help.dataset.sources!.includes(choice.value);
  }

  function open(): void {
    const shown = account();
    if (dialog.open || !shown) return;
    zirivezTargetAccount = shown.id;
    $('zirivez-targets-account')!.textContent = accountName(shown);
    choice.value = settings.source(shown.id);
    renderZirivezTargetSource();
    fillTargetRows(rows, settings.levels());
    for (const { input, select } of rows) if (!input.value) select.value = 'ticks';
    status.textContent = '';
    dialog.showModal();
  }

  async function save(): Promise<string | undefined> {
    const id = account()?.id;
    if (id === undefined || id !== zirivezTargetAccount)
      return 'Le compte a changé. Rouvre les réglages TP/SL.';
    const source = choice.value as ProtectionSource;
    // What a number field can't read looks empty, and the level would be dropped without a word.
    const unreadable = rows
      .filter(({ input }) => input.validity.badInput)
      .map(({ tag }) => ({ tag, value: Number.NaN, unit: 'ticks' as const }));
    const levels = source === 'platform' ? settings.levels() : [...readTargetRows(rows), ...unreadable];
    const error = levelsError(source, levels);
    if (error) return error;
    try {
      await settings.save(id, source, levels);
    } catch {
      return 'Impossible d’enregistrer les distances TP/SL.';
    }
    saved();
    dialog.close();
  }

  for (const id of ['dom-zirivez-targets', 'chart-open-zirivez-protection'])
    $(id)!.addEventListener('click', open);
  choice.addEventListener('change', renderZirivezTargetSource);
  $('close-zirivez-targets')!.addEventListener('click', () => dialog.close());
  $('zirivez-targets-form')!.addEventListener('submit', async event => {
    event.preventDefault();
    if (saveButton.disabled) return;
    saveButton.disabled = true;
    status.textContent = (await save()) ?? '';
    saveButton.disabled = false;
  });

  return { close: () => dialog.close() };
}
