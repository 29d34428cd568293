/*
 * Restores the chosen horizon, renders one tab button for each profile and saves a new choice. The
 * caller gets a function and not a value, so it reads the current choice each time.
 */
import { html, render } from 'lit-html';
import { guard } from '../../shell/guard';
import { connectTabList } from '../../shell/layout/tab-list';
import type { Lookup } from '../../shell/lookup';
import type { Settings } from '../../shell/settings';
import { fieldsOf } from '../../shell/values/records';
import { type GlobalProfile, globalProfile, globalProfiles } from './profiles';

const storageKey = 'journalGlobalAnalysisV1';

/** Builds the tabs of the horizons, the last one chosen: each window has its own open. Gives the function that tells the chosen profile. */
export async function connectHorizonTabs(
  $: Lookup,
  settings: Settings,
  changed: () => void,
): Promise<() => GlobalProfile> {
  // Daily, until a stored choice replaces it.
  let chosen = globalProfile(undefined);
  settings.add({
    name: 'global horizon',
    keys: [storageKey],
    restore(stored) {
      // A stored key that matches no profile also ends up as daily.
      chosen = globalProfile(fieldsOf(stored[storageKey]).horizon);
    },
  });
  // Awaited before the tabs are marked, so the stored horizon is the one shown as chosen.
  await guard('settings', settings.restore);
  const button = ({ key, label }: GlobalProfile) =>
    html`<button type="button" role="tab" id="market-global-horizon-${key}" aria-controls="market-global-analysis" data-horizon=${key}>${label}</button>`;
  render(globalProfiles.map(button), $('market-global-horizons')!);
  // The buttons are looked up by id, which works only once they have been rendered.
  const buttons = new Map(globalProfiles.map(one => [one, $(`market-global-horizon-${one.key}`)!]));
  const mark = connectTabList(buttons, profile => {
    // Set before changed is called, because the caller then asks for the chosen profile.
    chosen = profile;
    mark(profile);
    void settings.save({ [storageKey]: { horizon: profile.key } });
    changed();
  });
  // Marks without calling changed; the first drawing is left to the caller.
  mark(chosen);
  return () => chosen;
}
