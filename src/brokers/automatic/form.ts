import { host } from '../../shell/host';

/** Connects the parts that both forms have: the status line and what the installation of the connector needs. */
export function setupRelayForm(form: HTMLFormElement) {
  const section = form.parentElement!;
  const line = section.querySelector<HTMLElement>('[data-native-status]')!;
  const id = section.querySelector<HTMLInputElement>('[data-extension-id]')!;
  const copy = section.querySelector<HTMLButtonElement>('[data-copy-id]')!;
  let touched = false;
  let told = '';
  form.addEventListener('input', () => {
    touched = true;
  });
  id.value = host().runtime?.id ?? '';
  copy.addEventListener('click', async () => {
    try {
      await navigator.clipboard.writeText(id.value);
      copy.textContent = 'Identifiant copié';
    } catch {
      id.select();
    }
  });
  const named = (name: string) => form.elements.namedItem(name);
  return {
    field: (name: string) => named(name) as HTMLInputElement,
    choice: (name: string) => named(name) as HTMLSelectElement,
    say(text: string): void {
      told = text;
      line.textContent = text;
      line.hidden = !text;
    },
    /** What was last said; the help that the page opens with is no answer. */
    told: () => told,
    setBusy(busy: boolean): void {
      for (const button of form.querySelectorAll('button')) button.disabled = busy;
    },
    /** The trader has begun to fill it in: what was stored no longer replaces his input. */
    isTouched: () => touched,
  };
}

/** One form of the automatic connection. */
export type RelayForm = ReturnType<typeof setupRelayForm>;
