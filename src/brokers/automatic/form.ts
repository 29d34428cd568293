import { html, render } from 'lit-html';
import { host } from '../../shell/host';

const installation = html`
  <details>
    <summary>Composant Windows · installation unique</summary>
    <p class="detail">Lance Installer-Connexion-Auto.cmd pour la première installation. Si Chrome refuse l’accès au connecteur, lance Reparer-Connexion-Chrome.cmd depuis le ZIP complet extrait. Quorvantelis récupère le code du relais automatiquement.</p>
    <div class="relay-actions fields">
      <label>Identifiant de l’extension <input data-extension-id readonly></label>
      <button type="button" data-copy-id>Copier l’identifiant</button>
    </div>
  </details>`;

/** Connects the status line of a form, and adds what the installation of the connector needs. */
export function setupRelayForm(form: HTMLFormElement) {
  const section = form.parentElement!;
  render(installation, section);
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
