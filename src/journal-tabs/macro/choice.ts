import { defaultMacroSettings, type MacroSettings } from '../../calendar-macro/fxmacro/series/macro-loads';
import { macroCountries } from '../../calendar-macro/model/countries';
import { macroHorizon } from '../../calendar-macro/model/horizons';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { fieldsOf } from '../../shell/values/records';

/** The horizon and the countries that the trader analyses; the loads need them before the tab is ever opened. */
export interface MacroChoice {
  read(): MacroSettings;
  change(changed: Partial<MacroSettings>): void;
  /** Hears of each change, with the choice as it was before. */
  onChange(listener: (before: MacroSettings) => void): void;
}

function choiceOf(value: unknown): MacroSettings {
  const { horizon, countries, fullCatalogue } = fieldsOf(value);
  return {
    horizon: macroHorizon(horizon),
    countries: Array.isArray(countries)
      ? macroCountries.map(({ id }) => id).filter(id => countries.includes(id))
      : defaultMacroSettings.countries,
    fullCatalogue: fullCatalogue !== false,
  };
}

/** Keeps the choice, for all windows. */
export function createMacroChoice(settings: Pick<Settings, 'add' | 'save'>): MacroChoice {
  const listeners: ((before: MacroSettings) => void)[] = [];
  const choice = createSharedChoice(settings, {
    name: 'macro',
    key: 'journalMacroEconomyV1',
    parse: choiceOf,
    changed(_, before) {
      for (const listener of listeners) listener(before);
    },
  });
  return {
    read: () => choice.value,
    change: changed => choice.change(choiceOf({ ...choice.value, ...changed })),
    onChange: listener => void listeners.push(listener),
  };
}
