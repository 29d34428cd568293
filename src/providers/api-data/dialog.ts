/*
 * Lets the trader type, save, erase and test keys, and shows what is known about the access to
 * each provider. The closure holds the saved values, the unsaved text, the latest outcomes and the
 * one running test; handlers change these and then redraw the whole view from them. Typing,
 * saving, erasing, switching provider, closing or starting another test ends the running one, so a
 * late answer can't replace newer state. Stored credentials are read again at each opening, and an
 * outcome is dropped where they have changed.
 */
import { render } from 'lit-html';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import {
  currentState,
  isConfigured,
  type ProviderAccessState,
  storedState,
  type TestedState,
  testedState,
} from './access-state';
import { testWithPermission } from './connection-test';
import { type ProviderId, type ProviderRecord, zurAzirProviders } from './registry';
import { type AllCredentials, cleanCredentials, createSavedCredentials } from './saved-credentials';
import type { Credentials } from './test-requests';
import { apiDataView } from './view';

/** Where the dialog leads to with saved EODHD credentials. */
export type IntegrationAction = 'test' | 'market' | 'options' | 'fundamentals';

/** What the dialog needs of the panel. */
export interface ApiDataOptions {
  /** What opens the window in which a provider keeps its connection; undefined where there is none. */
  existing(id: ProviderId): (() => void) | undefined;
  /** What opens an EODHD view; undefined where there is none. */
  integration(action: IntegrationAction): (() => void) | undefined;
  /** How a connection stands that another feature keeps. */
  readExistingState(id: ProviderId): ProviderAccessState | undefined;
}

/** The dialog in which the trader keeps and tests his keys of outside data providers. */
export interface ApiDataDialog {
  /**
   * Calling it while the dialog is open clears the notice and reads the credentials again.
   */
  open(): void;
  /** Shows what other features know of their connections by now. */
  refreshStatus(): void;
}

/**
 * Used where a provider has its own window but `readExistingState` knows nothing about it yet.
 */
const managedElsewhere: ProviderAccessState = {
  state: 'configured',
  message: 'Connexion gérée dans sa fenêtre existante ; accès non vérifié ici.',
};

/** Builds the dialog. It reads the saved credentials each time it opens. */
export function setupZurAzir(area: StorageArea, options: ApiDataOptions): ApiDataDialog {
  // Both elements must be in the page before this runs; their absence is not handled.
  const dialog = $<HTMLDialogElement>('api-data-dialog')!;
  const content = $('api-data-content')!;
  const credentials = createSavedCredentials(area);

  let saved: AllCredentials = {};
  let provider: ProviderRecord = zurAzirProviders[0];
  /** What the trader typed and didn't save, by provider and field. */
  let typed: Partial<Record<ProviderId, Record<string, string>>> = {};
  // Holds the messages of saving, erasing and typing too, so an entry doesn't prove that a test
  // ran.
  const tested = new Map<ProviderId, TestedState>();
  // At most one test runs. The object itself is its identity: `test` compares it to learn whether
  // it is still the current one.
  let running: { id: ProviderId; controller: AbortController } | undefined;
  let expiry: ReturnType<typeof setTimeout> | undefined;
  // Shared by saving and erasing, so two writes never overlap. A click during a write is dropped,
  // not queued.
  let isWriting = false;
  /** Stands in the status line until something changes; it says nothing about the provider's access. */
  let notice = '';

  const savedOf = (id: ProviderId): Credentials => saved[id] ?? {};
  /** The saved values with what is typed over them: an empty field keeps its saved value. */
  const valuesOf = ({ id, fields }: ProviderRecord): Credentials => ({
    ...savedOf(id),
    ...cleanCredentials(fields, typed[id]),
  });
  const isComplete = ({ fields }: ProviderRecord, values: Credentials) =>
    fields.every(({ key }) => values[key]);

  // A state from another feature wins where it applies. With an EODHD key saved, nothing typed and
  // no entry in `tested`, that feature's state is shown; a single typed letter switches to the
  // dialog's own view of the key.
  function stateOf(record: ProviderRecord): ProviderAccessState {
    const { id, existing, marketData } = record;
    // `typed[id]` is an object once a field was touched, so it still counts as typed after the
    // field is emptied again.
    const isServed = marketData && isConfigured(savedOf(id)) && !tested.has(id) && !typed[id];
    const known = existing || isServed ? options.readExistingState(id) : undefined;
    if (known) return known;
    return existing
      ? managedElsewhere
      : currentState(tested.get(id), savedOf(id), valuesOf(record), Date.now());
  }

  function draw(): void {
    // A closed dialog must stay empty, so updates from outside or from a late save draw nothing.
    if (!dialog.open) return;
    const view = apiDataView({
      providers: zurAzirProviders,
      provider,
      stateOf,
      notice,
      saved: savedOf(provider.id),
      typed: typed[provider.id] ?? {},
      open: provider.existing ? options.existing(provider.id) : undefined,
      integration: options.integration,
      select,
      type: edit,
      save: () => void save(),
      test: () => void test(),
      clear: () => void clear(),
      leave(open) {
        // Closed first, because a modal dialog keeps the rest of the page out of reach.
        dialog.close();
        open();
      },
      refuse: tell,
    });
    render(view, content);

    clearTimeout(expiry);
    const now = Date.now();
    const ends = [...tested.values()].flatMap(({ expiresAt = 0 }) => (expiresAt > now ? expiresAt : []));
    // Fires 1 ms after the earliest end, when that outcome no longer holds. With ends at 5000 and
    // 9000 and the clock at 2000 it waits 3001 ms; the redraw then sets the timer for 9000.
    if (ends.length) expiry = setTimeout(draw, Math.min(...ends) - now + 1);
  }

  function tell(message: string): void {
    notice = message;
    draw();
  }
  function say(id: ProviderId, state: TestedState): void {
    tested.set(id, state);
    tell('');
  }
  // Derives the state from the saved values, not the typed ones, so `saved` must be up to date
  // before the call.
  const note = (id: ProviderId, message: string) => say(id, storedState(savedOf(id), message));

  function abortTest(): void {
    if (!running) return;
    const { id, controller } = running;
    // Cleared before the abort, so that `test` sees it is no longer current and drops its outcome.
    running = undefined;
    controller.abort();
    note(id, 'Test interrompu. Aucun résultat de connexion retenu.');
  }

  function select(chosen: ProviderRecord): void {
    // Choosing the same card again leaves its test running.
    if (chosen !== provider) abortTest();
    provider = chosen;
    tell('');
  }

  function edit(key: string, text: string): void {
    const { id } = provider;
    // Makes a new object for each change; `save` relies on this to notice typing during its write.
    typed[id] = { ...typed[id], [key]: text };
    abortTest();
    // Replaces the message that `abortTest` may just have set.
    note(id, 'Accès modifié. Enregistre-le ou lance un nouveau test.');
  }

  async function save(): Promise<void> {
    const { id } = provider;
    const values = valuesOf(provider);
    if (isWriting) return;
    if (!isComplete(provider, values))
      return say(id, { state: 'error', message: 'Complète les champs requis avant d’enregistrer.' });
    // Keeps the reference, not a copy: if it is still the same object after the write, nothing was
    // typed meanwhile.
    const written = typed[id];
    isWriting = true;
    abortTest();
    try {
      await credentials.save(id, values);
      saved = { ...saved, [id]: values };
      // What was typed in the meantime stays.
      if (typed[id] === written) delete typed[id];
      note(
        id,
        'Accès enregistré localement, non vérifié. Lance un test pour vérifier les droits de cette clé.',
      );
    } catch {
      say(id, {
        state: 'error',
        message: 'Enregistrement local impossible. Les anciennes clés restent conservées.',
      });
    } finally {
      isWriting = false;
    }
  }

  async function clear(): Promise<void> {
    const { id } = provider;
    if (isWriting) return;
    isWriting = true;
    abortTest();
    try {
      // Called without values, `save` erases the entry. The copies in memory go only afterwards,
      // so a failed write leaves them as they were.
      await credentials.save(id);
      delete saved[id];
      delete typed[id];
      note(id, 'Accès local effacé. La clé du fournisseur n’a pas été révoquée.');
    } catch {
      say(id, {
        state: 'error',
        message: 'Effacement local impossible. Les accès précédents sont conservés.',
      });
    } finally {
      isWriting = false;
    }
  }

  async function test(): Promise<void> {
    const { id, fields } = provider;
    const values = valuesOf(provider);
    if (!isComplete(provider, values))
      return say(id, {
        state: 'error',
        message: 'Complète les champs requis ou utilise une clé déjà enregistrée.',
      });
    abortTest();
    const own = { id, controller: new AbortController() };
    running = own;
    say(id, { state: 'testing', message: 'Vérification d’un accès en lecture seule…' });
    let outcome: TestedState;
    try {
      // No await comes before this call, so the permission is still asked for while the click is
      // handled.
      const result = await testWithPermission(provider, values, own.controller.signal);
      // Only password fields are masked, so a QuantConnect user id may show. The check for
      // completeness above rules out empty secrets; `replaceAll` with an empty text would put dots
      // between all the letters.
      const secrets = fields.flatMap(({ key, type }) => (type === 'password' ? values[key] : []));
      // The clock is read after the answer, so the time for which a success counts starts here and
      // not at the click.
      outcome = testedState(result, values, secrets, Date.now());
    } catch {
      outcome = {
        state: 'error',
        message: 'Test impossible. Vérifie la clé, les droits du compte et la connexion.',
      };
    }
    if (running !== own) return;
    running = undefined;
    say(id, outcome);
  }

  async function refreshCredentials(): Promise<void> {
    try {
      const found = await credentials.read();
      // Compares by JSON text, where two absent entries are equal. A running test keeps its entry,
      // which would otherwise lose its 'testing' state.
      for (const { id } of zurAzirProviders)
        if (JSON.stringify(found[id]) !== JSON.stringify(saved[id]) && running?.id !== id) tested.delete(id);
      saved = found;
      draw();
    } catch {
      tell('Configuration locale indisponible.');
    }
  }

  // Also runs when the trader leaves with Escape. `tested` is kept, so a success with a saved key
  // still counts at the next opening.
  dialog.addEventListener('close', () => {
    abortTest();
    clearTimeout(expiry);
    typed = {};
    // What was typed must not stay in the closed dialog's fields.
    render(undefined, content);
  });

  return {
    open() {
      if (!dialog.open) dialog.showModal();
      // Draws at once with what is known from before; the read that follows draws again when it is
      // done.
      tell('');
      void refreshCredentials();
    },
    refreshStatus: draw,
  };
}
