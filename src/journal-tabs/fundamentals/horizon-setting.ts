import { type HorizonSettings, isHorizon } from '../../providers/fundamentals/horizon';
import type { StorageArea } from '../../shell/host';
import type { Lookup } from '../../shell/lookup';
import { clamp } from '../../shell/values/clamp';
import { fieldsOf } from '../../shell/values/records';

const storageKey = 'fundamentalHorizonV1';

function settingsOf({ horizon, shortDays }: Record<string, unknown>): HorizonSettings {
  return {
    horizon: isHorizon(horizon) ? horizon : 'short',
    shortDays: clamp(Math.round(Number(shortDays) || 30), 1, 30),
  };
}

/** Connects the horizon's controls with the storage; answers the setting, the same object until it changes. */
export function connectHorizon($: Lookup, storage: StorageArea, changed: () => void): () => HorizonSettings {
  const choice = $<HTMLSelectElement>('market-fundamental-horizon')!;
  const days = $<HTMLInputElement>('market-fundamental-days')!;
  const untouched = settingsOf({});
  let settings = untouched;

  function take(values: Record<string, unknown>): void {
    settings = settingsOf(values);
    choice.value = settings.horizon;
    days.value = String(settings.shortDays);
    days.disabled = settings.horizon !== 'short';
    changed();
  }

  for (const control of [choice, days])
    control.addEventListener('change', () => {
      take({ horizon: choice.value, shortDays: days.value });
      storage.set({ [storageKey]: settings }).catch(() => {});
    });
  storage.get(storageKey).then(
    stored => settings === untouched && take(fieldsOf(stored[storageKey])),
    () => {},
  );
  return () => settings;
}
