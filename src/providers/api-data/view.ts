/*
 * Draws the dialog for provider credentials as lit-html templates from a single `ApiDataView`.
 * Nothing is kept here: clicks and typed text go out through the view's functions, and a change
 * shows once the caller renders again. `apiDataView` puts a card per provider beside the chosen
 * one, whose `existing` flag decides between a button to its own window and the credential form.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { isConfigured, type ProviderAccessState, stateLabels } from './access-state';
import type { IntegrationAction } from './dialog';
import type { ProviderRecord } from './registry';
import type { Credentials } from './test-requests';

/** What the dialog shows and what its controls do. */
export interface ApiDataView {
  providers: readonly ProviderRecord[];
  provider: ProviderRecord;
  stateOf(provider: ProviderRecord): ProviderAccessState;
  /** Stands in place of the provider's state. */
  notice: string;
  saved: Credentials;
  /**
   * Goes before `saved`: an absent key falls back to the saved value or its hint, while an empty
   * text is shown as it is.
   */
  typed: Credentials;
  /** Opens the provider's own window, where it has one that is there. */
  open?: () => void;
  integration(action: IntegrationAction): (() => void) | undefined;
  select(provider: ProviderRecord): void;
  type(key: string, text: string): void;
  save(): void;
  test(): void;
  clear(): void;
  /** Closes the dialog for the window that takes over. */
  leave(open: () => void): void;
  refuse(message: string): void;
}

const integrations: [IntegrationAction, string][] = [
  ['test', 'Tester les 5 API EODHD'],
  ['market', 'News / sentiments / économie'],
  ['options', 'Options Nasdaq-100'],
  ['fundamentals', 'Charger les fondamentaux EODHD'],
];

function card({ provider, stateOf, select }: ApiDataView, record: ProviderRecord): TemplateResult {
  const { state, label } = stateOf(record);
  const badge = label ?? (record.existing ? 'Réglages existants' : stateLabels[state]);
  // The chosen card is found by identity, so `provider` must be the same object as in `providers`,
  // not a copy.
  return html`<button type="button" data-state=${state} aria-pressed=${record === provider}
    @click=${() => select(record)}><b>${record.name}</b><span>${badge}</span></button>`;
}

function ownWindow({ provider, open, leave }: ApiDataView): TemplateResult {
  const { connectionNote, connectionLabel } = provider;
  return html`
    <p class="detail">${connectionNote ?? 'Ce service conserve sa configuration actuelle. Utilise sa fenêtre de connexion existante.'}</p>
    <div class="api-data-actions">
      <button type="button" class="primary" ?disabled=${!open} @click=${() => open && leave(open)}>${
        connectionLabel ?? 'Ouvrir la connexion'
      }</button>
    </div>`;
}

/** A saved secret never goes back into its field: an empty one keeps it. */
function credentialFields({ provider, saved, typed, type }: ApiDataView): TemplateResult[] {
  return provider.fields.map(({ key, label, type: kind, help }) => {
    const isSecret = kind === 'password';
    const hint = isSecret && saved[key] ? 'Clé enregistrée · laisser vide pour la conserver' : '';
    // With '42' saved for a plain field, the field shows '42' until `typed` has an entry; a typed
    // '' then stays empty, because `??` doesn't pass over ''. lit-html compares `.value` with what
    // it last rendered, not with the field, so input has to come back through `typed`.
    return html`<label>${label}
      <input type=${kind} autocomplete="off" autocapitalize="off" spellcheck="false" placeholder=${hint}
        .value=${typed[key] ?? (isSecret ? '' : (saved[key] ?? ''))}
        @input=${({ target }: InputEvent) => type(key, (target as HTMLInputElement).value)}>
      ${help ? html`<span class="detail">${help}</span>` : nothing}</label>`;
  });
}

function integrationButtons({ saved, typed, integration, leave, refuse }: ApiDataView): TemplateResult {
  // Text that is more than blanks counts as an unsaved change in any field, even when it equals
  // the saved value.
  const isSaved = isConfigured(saved) && !Object.values(typed).some(text => text.trim());
  const follow = (open: () => void) =>
    isSaved ? leave(open) : refuse('Enregistre d’abord ta clé EODHD avec le bouton Enregistrer.');
  // A button with an action stays enabled while the key is unsaved, so that a click can say what
  // to do first.
  return html`<div class="api-data-actions">${integrations.map(([action, label]) => {
    const open = integration(action);
    return html`<button type="button" ?disabled=${!open} @click=${() => open && follow(open)}>${label}</button>`;
  })}</div>`;
}

function credentialForm(view: ApiDataView): TemplateResult {
  const submit = (event: Event) => {
    // Without this the browser would send the form itself and navigate away from the dialog.
    event.preventDefault();
    view.save();
  };
  // `test` and `clear` are handed over bare: lit-html calls them with the event and another
  // `this`, so they can't reach the view through `this`. Their type `button` keeps them from
  // submitting the form.
  return html`
    <form class="fields" autocomplete="off" @submit=${submit}>
      ${credentialFields(view)}
      <div class="api-data-actions">
        <button type="submit" class="primary">Enregistrer</button>
        <button type="button" @click=${view.test}>Tester la connexion</button>
        <button type="button" @click=${view.clear}>Effacer l’accès local</button>
      </div>
    </form>
    ${view.provider.marketData ? integrationButtons(view) : nothing}
    <p class="detail">Les clés restent masquées. Un champ secret vide conserve la clé mémorisée. « Effacer » supprime l’accès local, sans révoquer la clé chez le fournisseur.</p>`;
}

/** The providers on the left, the chosen one on the right. */
export function apiDataView(view: ApiDataView): TemplateResult {
  // A notice hides the provider's message and clears the state mark with it; an empty one lets
  // both through, hence `||` below.
  const { providers, provider, stateOf, notice } = view;
  const { state, message } = stateOf(provider);
  return html`
    <nav aria-label="Fournisseurs de données">${providers.map(record => card(view, record))}</nav>
    <section aria-label="Configuration du fournisseur sélectionné">
      <h3>${provider.name}</h3>
      <p>${provider.description}</p>
      ${provider.existing ? ownWindow(view) : credentialForm(view)}
      <p role="status" data-state=${notice ? '' : state}>${notice || message}</p>
      <a href=${provider.docsUrl} target="_blank" rel="noopener noreferrer">Documentation officielle</a>
    </section>`;
}
