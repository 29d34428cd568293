import { host } from '../../shell/host';

/** The fields of one form of the automatic connection. */
export interface RelayForm {
  form: HTMLFormElement;
  field(name: string): HTMLInputElement;
  choice(name: string): HTMLSelectElement;
  say(text: string): void;
  /** What was last said; the help that the page opens with is no answer. */
  told(): string;
  setBusy(busy: boolean): void;
  /** The trader has begun to fill it in: what was stored no longer replaces his input. */
  isTouched(): boolean;
}

/** Connects the parts that both forms have: the status line and what the installation of the connector needs. */
export function setupRelayForm(form: HTMLFormElement): RelayForm {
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
    form,
    field: name => named(name) as HTMLInputElement,
    choice: name => named(name) as HTMLSelectElement,
    say(text) {
      told = text;
      line.textContent = text;
      line.hidden = !text;
    },
    told: () => told,
    setBusy(busy) {
      for (const button of form.querySelectorAll('button')) button.disabled = busy;
    },
    isTouched: () => touched,
  };
}
