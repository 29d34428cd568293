import { $ } from '../../shell/lookup';
import { isRecord } from '../../shell/values/records';
import {
  type SupportResistanceSettings,
  supportResistanceDefaults,
  supportResistanceOverlay,
} from '../indicators/chart-price-indicators';
import { type OverlayStore, storedByUnit } from './overlays';

/** The stored setting of the supports and resistances. */
export const supportSettingKey = 'chartSupportSettings';

type ByUnit = Readonly<Record<string, Partial<SupportResistanceSettings>>>;

/** What the support settings need. */
export interface SupportSettingsContext {
  store: Pick<OverlayStore, 'isChosen'>;
  /** The unit chosen in the menu. */
  unitKey(): string;
  save(values: Record<string, unknown>): void;
  changed(): void;
}

/** Connects the fields that say how the supports and resistances of a unit are found. */
export function createSupportSettings({ store, unitKey, save, changed }: SupportSettingsContext) {
  const section = $<HTMLDetailsElement>('chart-support-settings')!;
  const names = Object.keys(supportResistanceDefaults) as (keyof SupportResistanceSettings)[];
  const fields = names.map(name => ({ name, input: $<HTMLInputElement>(`chart-support-${name}`)! }));
  let byUnit: ByUnit = {};
  let shownUnit = '';
  const settings = (): SupportResistanceSettings => ({ ...supportResistanceDefaults, ...byUnit[unitKey()] });

  function renderSupportControls(): void {
    const key = unitKey();
    if (key !== shownUnit) section.open = false;
    shownUnit = key;
    section.hidden = !store.isChosen(key, supportResistanceOverlay);
    const shown = settings();
    for (const { name, input } of fields)
      if (input.type === 'checkbox') input.checked = Boolean(shown[name]);
      else input.value = String(shown[name]);
    $('chart-support-rsi-fields')!.hidden = !shown.useRsi;
  }

  section.addEventListener('change', () => {
    const before = settings();
    const read = ({ name, input }: (typeof fields)[number]) => {
      if (input.type === 'checkbox') return input.checked;
      const { validity, valueAsNumber } = input;
      return validity.valid && Number.isFinite(valueAsNumber) ? valueAsNumber : before[name];
    };
    const entry = Object.fromEntries(fields.map(field => [field.name, read(field)]));
    byUnit = { ...byUnit, [unitKey()]: entry };
    renderSupportControls();
    save({ [supportSettingKey]: byUnit });
    changed();
  });

  return {
    renderSupportControls,
    byUnit: () => byUnit,
    restore: (stored: unknown) => void (byUnit = storedByUnit(stored, isRecord)),
  };
}
