/*
 * Ties the sizing dialog of the page to the policy that holds its settings and to the function
 * that computes a snapshot from them. An entry is checked, handed to the policy, and followed by a
 * sync, which writes the effective settings into the controls and then repaints the results. One
 * warning text is shared by these steps and shown at the next repaint, so it has to be set before
 * that. Repainting and syncing do nothing while the dialog is closed.
 */
import { render } from 'lit-html';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import type { SizingField } from '../settings';
import type { SizingSettings } from '../types';
import type { SizingPolicy } from './policy';
import { reasonItems, sizingRows } from './rows';
import { optionalFields, readSetting, refusalOf, sizingFields } from './saved-settings';
import type { SizingSnapshot } from './snapshot';
import { type SizingView, sizingTexts, sizingView } from './texts';

/** The dialog "Taille de position". */
export interface SizingDialog {
  readonly open: boolean;
  /** Repaints it while it is open. */
  update(): void;
  /** Writes the settings into its fields, and repaints. */
  sync(): void;
}

/** Makes the dialog in which the trader sets his sizing and sees what it gives. It sends no order. */
export function setupPositionSizing(
  policy: SizingPolicy,
  read: (settings: SizingSettings) => SizingSnapshot,
): SizingDialog {
  const button = $('market-position-sizing-button')!;
  const dialog = $<HTMLDialogElement>('market-position-sizing-dialog')!;
  const place = (name: string) => dialog.querySelector<HTMLElement>(`[data-place="${name}"]`)!;
  // The settings' own names serve as the name attributes of the inputs, so renaming one means
  // renaming the other.
  const control = (name: keyof SizingSettings) => dialog.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
  let warning = '';

  function snapshotOf(settings: SizingSettings): SizingSnapshot {
    try {
      return read(settings);
    } catch (error) {
      // A failed calculation must not stop the repaint: the message goes to the warning, and a
      // snapshot with only a reason takes the place of the result.
      warning = (error instanceof Error && error.message) || 'Calcul indisponible.';
      return { reasons: ['Analyse momentanément indisponible.'] };
    }
  }

  function paintFields(view: SizingView, { simulationFallback }: SizingSnapshot): void {
    place('prop-firm').hidden = control('accountType').disabled = !view.isTyped;
    place('budgets').hidden = Boolean(simulationFallback) || !view.simulated || view.isCustom;
    control('manualAvailableMargin').disabled = !view.isCustom || view.onlyPropFirms;
    control('accountSize').required = view.lacksCapital;
    control('accountSize').ariaInvalid = String(view.lacksCapital);
    control('manualAvailableDrawdown').required = view.needsDrawdown;
    control('manualAvailableDrawdown').ariaInvalid = String(view.lacksDrawdown);
  }

  function update(): void {
    if (!dialog.open) return;
    const settings = policy.effective();
    // Has to come before the texts are built, since a failure in here sets the warning that they
    // receive.
    const snapshot = snapshotOf(settings);
    const view = sizingView(snapshot, settings);
    for (const [name, text] of Object.entries(sizingTexts(snapshot, view, settings, warning)))
      paintText(place(name), text);
    const { grade = '—' } = snapshot;
    paintText(place('grade'), grade);
    // The band is the first character of the grade, so A+, A and A- share one.
    place('grade-box').dataset.band = grade[0];
    place('grade-box').ariaLabel = `Note selon règles : ${grade}`;
    paintFields(view, snapshot);
    render(reasonItems(snapshot.reasons), place('reasons'));
    render(sizingRows(view), place('rows'));
  }

  /** What each field was last given: a change from elsewhere leaves alone what the trader is typing. */
  const written = new Map<SizingField, string>();
  function sync(): void {
    if (!dialog.open) return;
    const settings = policy.effective();
    const isCustom = settings.mode === 'custom';
    control('mode').value = settings.mode;
    control('accountType').checked = settings.accountType === 'prop-firm';
    place('custom').hidden = !isCustom;
    for (const field of sizingFields) {
      // Brings a single value, a list and a missing value to one form: 2 gives "2", the list 1, 2
      // gives "1 ; 2", and undefined gives an empty text.
      const text = [settings[field] ?? []].flat().join(' ; ');
      // Compares with the text last written, not with what the field shows, so a half-typed entry
      // survives a sync that brings no new value.
      if (written.get(field) !== text) control(field).value = text;
      written.set(field, text);
      control(field).disabled = !isCustom;
    }
    update();
  }

  function accept(fields: Partial<SizingSettings>): void {
    warning = '';
    // The failure arrives after the caller has gone on, so it needs a repaint of its own to show
    // the warning.
    policy.change(fields).catch(() => {
      warning = 'Réglages conservés pour cette session ; sauvegarde locale indisponible.';
      update();
    });
  }

  function takeEntry(field: SizingField): void {
    const input = control(field);
    const value = input.validity.valid ? readSetting(field, input.value) : undefined;
    // A browser reports an empty value for input it cannot parse; without the badInput test such
    // an entry would count as clearing the field.
    const isCleared = optionalFields.includes(field) && !input.value.trim() && !input.validity.badInput;
    // Forgetting the last text makes the sync below rewrite the field, so a refused entry gives
    // way to the setting in force.
    written.delete(field);
    if (value !== undefined || isCleared) accept({ [field]: value });
    else warning = refusalOf(field);
    sync();
  }

  for (const field of sizingFields) control(field).addEventListener('change', () => takeEntry(field));
  control('accountType').addEventListener('change', () =>
    accept({ accountType: control('accountType').checked ? 'prop-firm' : undefined }),
  );
  control('mode').addEventListener('change', () => {
    const isCustom = control('mode').value === 'custom';
    place('parameters').toggleAttribute('open', isCustom);
    accept({ mode: isCustom ? 'custom' : 'auto' });
  });
  button.addEventListener('click', () => {
    try {
      if (!dialog.open) dialog.showModal();
    } catch {
      warning = 'La fenêtre de taille de position ne peut pas s’ouvrir.';
    }
    button.ariaExpanded = String(dialog.open);
    // Each click on the button starts afresh: all fields are rewritten, and text left from an
    // earlier visit goes.
    written.clear();
    sync();
  });
  // This event also follows a close with the Escape key, so the button's state and the focus are
  // restored here rather than in a click handler.
  dialog.addEventListener('close', () => {
    button.ariaExpanded = 'false';
    button.focus();
  });
  return {
    // A getter, so that callers see the present state and not the one at setup.
    get open() {
      return dialog.open;
    },
    update,
    sync,
  };
}
