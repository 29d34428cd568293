import { html, render } from 'lit-html';
import type { StorageArea } from '../../shell/host';
import type { Lookup } from '../../shell/lookup';
import { fieldsOf } from '../../shell/values/records';
import { connectTabList } from '../strip/tab-list';
import { type GlobalProfile, globalProfile, globalProfiles } from './profiles';

const storageKey = 'journalGlobalAnalysisV1';

/** Builds the tabs of the horizons, the remembered one chosen. Gives the function that tells the chosen profile. */
export async function connectHorizonTabs(
  $: Lookup,
  storage: StorageArea,
  changed: () => void,
): Promise<() => GlobalProfile> {
  const stored = await storage.get([storageKey]).catch(() => undefined);
  let chosen = globalProfile(fieldsOf(stored?.[storageKey]).horizon);
  const button = ({ key, label }: GlobalProfile) =>
    html`<button type="button" role="tab" id="market-global-horizon-${key}" aria-controls="market-global-analysis" data-horizon=${key}>${label}</button>`;
  render(globalProfiles.map(button), $('market-global-horizons')!);
  const buttons = new Map(globalProfiles.map(one => [one, $(`market-global-horizon-${one.key}`)!]));
  const mark = connectTabList(buttons, profile => {
    chosen = profile;
    mark(profile);
    void storage.set({ [storageKey]: { horizon: profile.key } }).catch(() => {});
    changed();
  });
  mark(chosen);
  return () => chosen;
}
