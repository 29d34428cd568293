/*
 * Keeps which alert types are switched on for each unit and drives the dialog in which they are
 * ticked. The record of choices lives in one shared value: a tick writes to it, and the callback
 * given to that value runs `refresh`, which sets the boxes again from the record. Choices can be
 * read and restored without the dialog, whose elements are looked up only once `fillDialog` runs.
 * From then on `refresh` also applies the filters for unit, indicator and search text, hides
 * sections with nothing left to show, and writes the counts to the status line.
 */
import { counted, plural } from '../../shell/french';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { paint } from '../../shell/paint';
import { createSharedValue, type SharedValue } from '../../shell/shared-value';
import { searchText } from '../../shell/values/search-text';
import {
  type AlertChoices,
  type AlertTypeChoice,
  alertTypeGroups,
  isAlertChosen,
  isWindowScope,
  readAlertChoices,
  withAlertChoice,
} from './alert-choices';
import { alertFrameChoices, alertIndicator, alertIndicators } from './alert-journal';
import { fillTimeframeOptions } from './timeframe-options';
import type { UnitSignalGroup } from './unit-alert-catalogue';

/** The trader's choice of alerts for each unit. */
export interface AlertSelection {
  isEnabled(scope: string, type: string): boolean;
  /** All choices: a new record after each change. */
  choices(): AlertChoices;
  /** Takes over the stored choices. */
  restore(saved: unknown): void;
  /** Fills the dialog, before it is first opened: all its boxes would hold up the first candle. */
  fillDialog(): void;
}

/** Families whose alerts no unit raises. */
const unitlessFamilies = ['targets', 'news', 'publications', 'other'];

interface Choice {
  type: string;
  box: HTMLInputElement;
  label: HTMLLabelElement;
  /**
   * The label put through `searchText` once, when the box is built; `refresh` puts the typed text
   * through the same function, so the two can be compared directly.
   */
  searched: string;
}

interface Section {
  element: HTMLElement;
  choices: Choice[];
  /**
   * Whether the choices stay on offer when the selected scope is a window; the others are hidden
   * then.
   */
  ofWindows: boolean;
}

/** Keeps the choices of the alert dialog, also as other windows change them. */
export function setupAlertSelection(
  area: StorageArea,
  unitAlertGroups: readonly UnitSignalGroup[] = [],
): AlertSelection {
  // Undefined until the dialog is built. A change before that needs no refresh, since the build
  // ends with one that reads the current record.
  let refresh: (() => void) | undefined;
  const selection = createSharedValue(area, 'alertSelection', readAlertChoices, () => refresh?.());
  return {
    isEnabled: (unit, type) => isAlertChosen(selection.value, unit, type),
    choices: () => selection.value,
    restore: selection.adopt,
    fillDialog() {
      // Builds once only: a second build would append every box and unit section again.
      refresh ??= buildChoices(selection, unitAlertGroups);
    },
  };
}

/** Builds the choices of the dialog, and gives what brings them up to date. */
function buildChoices(
  selection: SharedValue<AlertChoices>,
  unitAlertGroups: readonly UnitSignalGroup[],
): () => void {
  const scope = $<HTMLSelectElement>('alert-timeframe')!;
  const indicator = $<HTMLSelectElement>('alert-indicator')!;
  const search = $<HTMLInputElement>('alert-search')!;
  const status = $('alert-choice-status')!;
  const unitSections = $('alert-unit-indicators')!;
  const unitFieldset = unitSections.closest('fieldset')!;

  function buildChoice(
    container: HTMLElement,
    { type, label: text, indicator: family }: AlertTypeChoice,
  ): Choice {
    const label = document.createElement('label');
    // `refresh` filters on this family, so a type that names none gets the one that
    // `alertIndicator` finds for it.
    label.dataset.indicator = family ?? alertIndicator({ name: type });
    const box = document.createElement('input');
    box.type = 'checkbox';
    box.value = type;
    // Browsers bring back boxes as they were left, but these show the unit that is selected.
    box.autocomplete = 'off';
    box.addEventListener('change', () => {
      // The unit is read at the click, not when the box is built, because the same box serves
      // whichever unit is selected.
      const [unit, wanted] = [scope.value, box.checked];
      selection.change(choices => withAlertChoice(choices, unit, type, wanted));
    });
    label.append(box, text);
    container.append(label);
    return { type, box, label, searched: searchText(text) };
  }

  function buildUnitSection({ title, signals }: UnitSignalGroup, index: number): Section {
    const element = document.createElement('details');
    const summary = document.createElement('summary');
    summary.textContent = title;
    const container = document.createElement('div');
    container.id = `alert-unit-group-${index}`;
    container.className = 'alert-types';
    element.append(summary, container);
    unitSections.append(element);
    const choices = signals.map(({ id, ...signal }) => buildChoice(container, { type: id, ...signal }));
    return { element, choices, ofWindows: true };
  }

  fillTimeframeOptions(scope, alertFrameChoices);
  // Must follow the filling: a select takes only a value that one of its options has.
  scope.value = '1 h';
  indicator.replaceChildren(
    new Option('Tous les indicateurs', ''),
    ...alertIndicators
      .filter(([key]) => !unitlessFamilies.includes(key))
      .map(([key, label]) => new Option(label, key)),
  );
  indicator.value = 'levels';
  const groups: Section[] = alertTypeGroups.map(({ container: id, choices, ofWindows = false }) => {
    const container = $(id)!;
    const element = container.closest('fieldset')!;
    return { element, choices: choices.map(choice => buildChoice(container, choice)), ofWindows };
  });
  const unitGroups = unitAlertGroups.map(buildUnitSection);

  function refresh(): void {
    const unit = scope.value;
    const family = indicator.value;
    const wanted = searchText(search.value);
    const isWindow = isWindowScope(unit);
    let shown = 0;
    let checked = 0;
    for (const { element, choices, ofWindows } of [...groups, ...unitGroups]) {
      let any = false;
      for (const { type, box, label, searched } of choices) {
        // Hidden boxes are set too, so they are right when a filter brings them back. Setting
        // `checked` by script fires no change event, so this writes nothing back to the record.
        box.checked = isAlertChosen(selection.value, unit, type);
        const fits =
          (ofWindows || !isWindow) &&
          (!family || label.dataset.indicator === family) &&
          searched.includes(wanted);
        label.hidden = !fits;
        // Only boxes that pass the filters are counted. With 12 boxes of which 4 fit and 3 of
        // those are ticked, `shown` is 4 and `checked` 3, whatever the other 8 hold.
        if (!fits) continue;
        any = true;
        shown++;
        if (box.checked) checked++;
      }
      element.hidden = !any;
      // A filter opens the sections with matches so that they can be seen; without one, each
      // section stays as the trader left it.
      if (any && (family || wanted) && element instanceof HTMLDetailsElement) element.open = true;
    }
    // Without any unit groups `every` gives true, so the empty fieldset is hidden as well.
    unitFieldset.hidden = unitGroups.every(({ element }) => element.hidden);

    const isCustom = family === 'custom';
    const composite = $<HTMLDetailsElement>('composite-alerts');
    if (composite) {
      composite.hidden = Boolean(family) && !isCustom;
      if (isCustom) composite.open = true;
    }
    // Tested before the count, so that this family never gets the message that no alert matches.
    if (isCustom)
      paint(
        status,
        'Alertes personnalisées · conditions cumulatives ET / OU, avec une unité par condition.',
        'detail',
      );
    else if (shown)
      paint(
        status,
        `${unit} · ${shown} choix affiché${plural(shown)} · ${counted(checked, 'coché')}`,
        'detail',
      );
    else
      paint(
        status,
        'Aucune alerte ne correspond aux filtres. Efface les filtres ou choisis un autre indicateur.',
        'detail',
      );
  }

  for (const control of [scope, indicator]) control.addEventListener('change', refresh);
  search.addEventListener('input', refresh);
  $('alert-filter-reset')!.addEventListener('click', () => {
    // Values set by script fire no events, hence the direct call of `refresh`. The selected unit
    // is kept.
    indicator.value = search.value = '';
    refresh();
  });
  refresh();
  return refresh;
}
