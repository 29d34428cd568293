import { $ } from '../../../shell/lookup';
import { type AutomationSettings, automationSettings, typedHorizons } from '../rules/settings';

/** Who hears of the form. */
export interface SettingsFormNeeds {
  canSpeak: boolean;
  changed(settings: AutomationSettings): void;
  refused(message: string): void;
}

/** Binds the automation's form, and gives the function that fills it. */
export function createSettingsForm(needs: SettingsFormNeeds): (settings: AutomationSettings) => void {
  const form = $<HTMLFormElement>('bias-auto-settings')!;
  const inputs = [...form.querySelectorAll('input')];
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  field('audio').disabled = !needs.canSpeak;

  function read(event: Event): void {
    event.preventDefault();
    if (!form.reportValidity()) return;
    const horizons = typedHorizons(field('horizons').value);
    const values = inputs.map(input => [
      input.name,
      input.type === 'checkbox' ? input.checked : Number(input.value),
    ]);
    if (horizons) needs.changed(automationSettings({ ...Object.fromEntries(values), horizons }));
    else needs.refused('Indique 1 à 10 horizons, en minutes entières de 1 à 240.');
  }
  form.addEventListener('change', read);
  form.addEventListener('submit', read);

  return settings => {
    for (const input of inputs) {
      const value = settings[input.name as keyof AutomationSettings];
      if (typeof value === 'boolean') input.checked = value;
      else input.value = typeof value === 'number' ? String(value) : value.join(', ');
    }
  };
}
