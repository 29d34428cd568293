/*
 * Keeps the horizon and its number of short-term days in a shared, saved choice that two controls
 * show and edit. Stored values and edits both pass through `settingsOf`, so the same limits hold
 * for either. The function returned reads the current value from that choice.
 */
import { type HorizonSettings, isHorizon } from '../../providers/fundamentals/horizon';
import type { Lookup } from '../../shell/lookup';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { clamp } from '../../shell/values/clamp';
import { fieldsOf } from '../../shell/values/records';

/**
 * Text from the field is accepted as well as stored numbers: "12.6" gives 13, "45" gives 30 and
 * "-3" gives 1. An empty, zero or unreadable value falls back to 30.
 */
function settingsOf(value: unknown): HorizonSettings {
  const { horizon, shortDays } = fieldsOf(value);
  return {
    horizon: isHorizon(horizon) ? horizon : 'short',
    shortDays: clamp(Math.round(Number(shortDays) || 30), 1, 30),
  };
}

/** Connects the horizon's controls with the settings; answers the setting, the same object until it changes. */
export function connectHorizon(
  $: Lookup,
  settings: Pick<Settings, 'add' | 'save'>,
  changed: () => void,
): () => HorizonSettings {
  const choice = $<HTMLSelectElement>('market-fundamental-horizon')!;
  const days = $<HTMLInputElement>('market-fundamental-days')!;
  const setting = createSharedChoice(settings, {
    name: 'fundamental horizon',
    key: 'fundamentalHorizonV1',
    parse: settingsOf,
    // A shorthand method doesn't bind its own name, so the call at its end reaches the outer
    // parameter `changed`, not itself.
    changed({ horizon, shortDays }) {
      choice.value = horizon;
      days.value = String(shortDays);
      // The days stay visible under the other horizons but can't be edited there.
      days.disabled = horizon !== 'short';
      changed();
    },
  });
  for (const control of [choice, days])
    control.addEventListener('change', () =>
      setting.change(settingsOf({ horizon: choice.value, shortDays: days.value })),
    );
  return () => setting.value;
}
