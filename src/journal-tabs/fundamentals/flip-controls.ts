/*
 * Fills the fields for the flip's weights, age and threshold from the settings, and hands an edit
 * of any of them back. An edit doesn't redraw by itself: `take` passes the whole set to
 * `settings.change`, and the listener on the settings then compares, shows and reports. The
 * settings stay the one store, and the fields only mirror them.
 */
import type { Lookup } from '../../shell/lookup';
import { sameJson } from '../../shell/values/same-json';
import { defaultFlipChoices, type FlipChoices, type TabSettings } from '../strip/settings';

const weightNames = Object.keys(defaultFlipChoices.weights) as (keyof FlipChoices['weights'])[];

/** Connects the flip's settings with their controls. `changed` is told why a reading under way no longer holds. */
export function connectFlipControls(
  $: Lookup,
  settings: TabSettings,
  changed: (stopText: string) => void,
): void {
  const field = (name: string) => $<HTMLInputElement>(`market-flip-${name}`)!;
  const numberIn = (name: string) => Number.parseFloat(field(name).value);

  function show(): void {
    const { weights, maxAgeDays, threshold } = settings.read();
    // A weight that isn't finite shows as an empty field; the other way round, an emptied field
    // parses to NaN, which `take` passes on unchanged.
    for (const name of weightNames)
      field(`weight-${name}`).value = Number.isFinite(weights[name]) ? String(weights[name]) : '';
    field('age').value = String(maxAgeDays);
    field('threshold').value = String(threshold);
  }

  function take(): void {
    // Copied, so that the object given by `read` isn't written to before `change` gets the new
    // weights.
    const weights = { ...settings.read().weights };
    for (const name of weightNames) weights[name] = numberIn(`weight-${name}`);
    settings.change({ weights, maxAgeDays: numberIn('age'), threshold: numberIn('threshold') });
  }

  for (const name of [...weightNames.map(name => `weight-${name}`), 'age', 'threshold'])
    field(name).addEventListener('change', take);
  $('market-flip-reset')!.addEventListener('click', () => {
    settings.change(defaultFlipChoices);
    changed('Pondération réinitialisée.');
  });
  // The open tab is taken out on both sides, so that merely switching tabs doesn't count as a new
  // weighting.
  settings.onChange(({ tab: _, ...before }) => {
    const { tab, ...choices } = settings.read();
    if (sameJson(choices, before)) return;
    show();
    changed('Pondération modifiée · relance la lecture actualisée.');
  });
  show();
}
