import { defaultMacroSettings, type MacroSettings } from '../../calendar-macro/fxmacro/series/macro-loads';
import { macroCountries } from '../../calendar-macro/model/countries';
import { macroHorizon } from '../../calendar-macro/model/horizons';
import type { Settings } from '../../shell/settings';
import { fieldsOf } from '../../shell/values/records';

/** The horizon and the countries that the trader analyses; the loads need them before the tab is ever opened. */
export interface MacroChoice {
  read(): MacroSettings;
  change(changed: Partial<MacroSettings>): void;
  /** Hears of each change, with the choice as it was before. */
  onChange(listener: (before: MacroSettings) => void): void;
}

const storageKey = 'journalMacroEconomyV1';

/** Keeps the choice of one window; a stored one that comes after the trader's own is ignored. */
export function createMacroChoice(settings: Pick<Settings, 'add' | 'save'>): MacroChoice {
  const listeners: ((before: MacroSettings) => void)[] = [];
  let choice = defaultMacroSettings;
  let isEdited = false;

  function take({ horizon, countries, fullCatalogue }: Record<string, unknown>): void {
    const before = choice;
    choice = {
      horizon: macroHorizon(horizon),
      countries: Array.isArray(countries)
        ? macroCountries.map(({ id }) => id).filter(id => countries.includes(id))
        : before.countries,
      fullCatalogue: fullCatalogue !== false,
    };
    for (const listener of listeners) listener(before);
  }

  settings.add({
    name: 'macro',
    keys: [storageKey],
    restore: stored => isEdited || take(fieldsOf(stored[storageKey])),
  });
  return {
    read: () => choice,
    change(changed) {
      isEdited = true;
      take({ ...choice, ...changed });
      settings.save({ [storageKey]: choice });
    },
    onChange: listener => void listeners.push(listener),
  };
}
