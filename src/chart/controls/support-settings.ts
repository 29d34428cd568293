/*
 * Shows and edits the support and resistance settings of the unit chosen in the menu. `take` fills
 * the record by unit, and `renderSupportControls` has to run afterwards to bring the fields in
 * line. An edit goes the other way: `connectUnitFields` reads the fields, `sound` keeps the old
 * value of what can't be used, and `choose` updates the record, the page, the storage and the
 * caller in turn.
 */
import { $ } from '../../shell/lookup';
import { withField } from '../../shell/values/changes';
import { isRecord } from '../../shell/values/records';
import {
  type SupportResistanceSettings,
  supportResistanceDefaults,
  supportResistanceOverlay,
} from '../indicators/chart-price-indicators';
import { type OverlayStore, storedByUnit } from './overlays';
import { connectUnitFields } from './unit-fields';

/** The stored setting of the supports and resistances. */
export const supportSettingKey = 'chartSupportSettings';

type ByUnit = Readonly<Record<string, Partial<SupportResistanceSettings>>>;

/** What the support settings need. */
export interface SupportSettingsContext {
  store: Pick<OverlayStore, 'isChosen'>;
  /** The unit chosen in the menu. */
  unitKey(): string;
  save(changes: Record<string, unknown>): void;
  changed(): void;
}

/** Connects the fields that say how the supports and resistances of a unit are found. */
export function createSupportSettings({ store, unitKey, save, changed }: SupportSettingsContext) {
  const section = $<HTMLDetailsElement>('chart-support-settings')!;
  const field = (name: keyof SupportResistanceSettings) => $<HTMLInputElement>(`chart-support-${name}`)!;
  const inputs = {
    touches: field('touches'),
    ticks: field('ticks'),
    lookback: field('lookback'),
    requireSweep: field('requireSweep'),
    useRsi: field('useRsi'),
    oversold: field('oversold'),
    overbought: field('overbought'),
  };
  let byUnit: ByUnit = {};
  let shownUnit = '';

  const showFields = connectUnitFields<SupportResistanceSettings>({
    section,
    inputs,
    usual: supportResistanceDefaults,
    unitKey,
    read: key => byUnit[key],
    sound(typed, before) {
      // An empty number field without `required` counts as valid, so NaN is refused separately. If
      // `touches` reads NaN, it keeps its value of before and the other typed fields still count.
      const isSound = ([name, value]: [string, unknown]) =>
        inputs[name as keyof typeof inputs].validity.valid && !Number.isNaN(value);
      return { ...before, ...Object.fromEntries(Object.entries(typed).filter(isSound)) };
    },
    choose(key, change) {
      // Comes first, because rendering reads this record, and so does `connectUnitFields` once
      // this call returns.
      byUnit = { ...byUnit, [key]: change(byUnit[key]) };
      renderSupportControls();
      // Hands on the change rather than the finished entry, so that it can be applied to whatever
      // is stored by then.
      save({ [supportSettingKey]: withField(key, change) });
      changed();
    },
  });

  function renderSupportControls(): void {
    const key = unitKey();
    // Folds the section only when the unit changes; an edit within the same unit leaves it open.
    if (key !== shownUnit) section.open = false;
    shownUnit = key;
    section.hidden = !store.isChosen(key, supportResistanceOverlay);
    showFields();
    // An entry may lack `useRsi`, in which case the default decides.
    $('chart-support-rsi-fields')!.hidden = !(byUnit[key]?.useRsi ?? supportResistanceDefaults.useRsi);
  }

  return {
    renderSupportControls,
    byUnit: () => byUnit,
    /** Takes over what is stored. */
    take: (stored: unknown) => void (byUnit = storedByUnit(stored, isRecord)),
  };
}
