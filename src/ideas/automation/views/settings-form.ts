/*
 * Binds the settings form to a draft and hands over changes as soon as an input changes. A change
 * or submit event goes through the browser's validity check, then the check of the horizons, then
 * the draft's comparison with the settings in force; the first that fails ends the path. Horizons
 * are a list in the settings but one comma-separated text in the field, so reading and filling
 * convert in opposite directions.
 */
import { changedMeanwhile, createDraft, type Draft } from '../../../shell/draft';
import { $ } from '../../../shell/lookup';
import { type AutomationSettings, typedHorizons } from '../rules/settings';

/** Who hears of the form. */
export interface SettingsFormNeeds {
  canSpeak: boolean;
  /** Those in force. */
  settings(): AutomationSettings;
  changed(change: Partial<AutomationSettings>): void;
  refused(message: string): void;
}

/** Binds the automation's form, which hands over each choice by itself. */
export function createSettingsForm(needs: SettingsFormNeeds): Draft<AutomationSettings> {
  const form = $<HTMLFormElement>('bias-auto-settings')!;
  const inputs = [...form.querySelectorAll('input')];
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  field('audio').disabled = !needs.canSpeak;

  const chosen = ({ name, type, checked, value }: HTMLInputElement) => {
    if (name === 'horizons') return typedHorizons(value);
    return type === 'checkbox' ? checked : Number(value);
  };
  const draft = createDraft<AutomationSettings>({
    read: () => Object.fromEntries(inputs.map(input => [input.name, chosen(input)])) as never,
    fill(settings) {
      for (const [name, value] of Object.entries(settings))
        if (typeof value === 'boolean') field(name).checked = value;
        else field(name).value = Array.isArray(value) ? value.join(', ') : String(value);
    },
  });

  function submit(event: Event): void {
    event.preventDefault();
    if (!form.reportValidity()) return;
    // Tested before the draft is compared, since typedHorizons gives a falsy result for a text it
    // rejects, and that must not reach the changes.
    if (!typedHorizons(field('horizons').value)) {
      needs.refused('Indique 1 à 10 horizons, en minutes entières de 1 à 240.');
      return;
    }
    const changes = draft.changes(needs.settings());
    if (changes) needs.changed(changes);
    else needs.refused(changedMeanwhile);
  }
  form.addEventListener('change', submit);
  form.addEventListener('submit', submit);
  draft.open(needs.settings());
  return draft;
}
