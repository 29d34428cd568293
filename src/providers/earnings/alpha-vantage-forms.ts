import { resetAlphaVantageLimit } from '../../calendar-macro/alpha-vantage-client';
import { originPatterns } from '../../shell/endpoints';
import { counted, plural } from '../../shell/french';
import { withLock } from '../../shell/locks';
import { messageOf } from '../../shell/net/failures';
import { askFor, isAllowed } from '../../shell/net/permission';
import type { Earnings } from './earnings';

const loading = 'Chargement du calendrier…';
const freshFor = 12 * 3_600_000;

/** Where the state of the connection is reported. */
export interface AlphaVantageHealth {
  set(health: 'stable' | 'unstable' | 'disconnected', detail: string, at?: number): void;
  failed(error: unknown): void;
}

/** One form; all forms of a window show the same state. */
interface View {
  form: HTMLFormElement;
  key: HTMLInputElement;
  remember: HTMLInputElement;
  refresh: HTMLButtonElement;
  forget: HTMLButtonElement | null;
  keyStatus: HTMLElement;
  status: HTMLElement;
}

function readView(form: HTMLFormElement): View {
  const part = <Kind extends HTMLElement>(name: string) =>
    form.querySelector<Kind>(`[data-earnings="${name}"]`);
  return {
    form,
    key: part<HTMLInputElement>('key')!,
    remember: part<HTMLInputElement>('remember')!,
    refresh: part<HTMLButtonElement>('refresh')!,
    forget: part<HTMLButtonElement>('forget'),
    keyStatus: part('key-status')!,
    status: part('status')!,
  };
}

/**
 * Connects the forms in which the trader gives his Alpha Vantage key. A connection proves the key by downloading the
 * earnings calendar; a remembered key that wasn't proved for half a day is proved again by one of the open windows.
 */
export function setupEarnings(
  { alphaKey, earningsChanges, refreshAlphaCalendar }: Earnings,
  health: AlphaVantageHealth,
  loginForms: readonly HTMLFormElement[],
): void {
  const views = loginForms.map(readView);
  const origins = originPatterns('alphaVantage');
  let updating = false;
  /** The running connection; any change of the key ends it. */
  let connection: AbortController | undefined;
  /** This window itself tells of a key: its own connection goes on. */
  let isOwnChange = false;

  const connectionStatus = (message: string) => {
    for (const { status } of views) status.textContent = message;
  };
  function setUpdating(busy: boolean): void {
    updating = busy;
    for (const { refresh } of views) refresh.disabled = busy;
  }
  async function syncSavedKey(): Promise<void> {
    const saved = await alphaKey.readSaved().catch(() => undefined);
    for (const { key, keyStatus, forget } of views) {
      key.placeholder = saved ? 'Clé enregistrée' : '';
      keyStatus.textContent = saved ? 'Clé enregistrée sur cet appareil.' : '';
      if (forget) forget.disabled = !saved && !alphaKey.session;
    }
  }
  function tellCredentials(): void {
    isOwnChange = true;
    earningsChanges.dispatchEvent(new Event('credentials'));
    isOwnChange = false;
  }
  const isRemembered = () => views[0].remember.checked;

  /** Proves a key with the calendar. Other features may use the key before that: their data may need other rights. */
  async function refreshAlpha(apiKey: string, signal: AbortSignal, retry: boolean): Promise<void> {
    const previous = await alphaKey.current();
    signal.throwIfAborted();
    alphaKey.session = apiKey;
    if (isRemembered()) {
      const saved = await alphaKey.readSaved();
      signal.throwIfAborted();
      await alphaKey.save({ apiKey, fetchedAt: saved?.apiKey === apiKey ? saved.fetchedAt : 0 });
      signal.throwIfAborted();
    }
    if (retry || apiKey !== previous) {
      await resetAlphaVantageLimit();
      signal.throwIfAborted();
      tellCredentials();
    }
    connectionStatus(loading);
    health.set('unstable', 'Vérification auprès d’Alpha Vantage…');
    const count = await refreshAlphaCalendar(apiKey, signal);
    health.set('stable', 'Calendrier reçu d’Alpha Vantage.');
    connectionStatus(`${counted(count, 'annonce')} Nasdaq-100 chargée${plural(count)}.`);
    if (!isRemembered()) return;
    try {
      signal.throwIfAborted();
      await alphaKey.save({ apiKey, fetchedAt: Date.now() });
    } catch {
      connectionStatus('Le calendrier est chargé. Impossible de mémoriser la clé.');
    }
  }

  /** Runs one connection and says how it ended; one that was cancelled ends without a word. True once it is loaded. */
  async function connect(readKey: () => Promise<string>, retry: boolean): Promise<boolean> {
    const before = views[0].status.textContent;
    const own = new AbortController();
    connection = own;
    setUpdating(true);
    try {
      const apiKey = await readKey();
      own.signal.throwIfAborted();
      await refreshAlpha(apiKey, own.signal, retry);
      return true;
    } catch (error) {
      if (own.signal.aborted) {
        if (views[0].status.textContent === loading) connectionStatus(before);
      } else {
        health.failed(error);
        const rest = alphaKey.session
          ? ' La clé reste disponible pour les autres jeux de données autorisés.'
          : '';
        connectionStatus(messageOf(error, String(error)) + rest);
      }
      return false;
    } finally {
      await syncSavedKey();
      setUpdating(false);
    }
  }

  async function submit(event: Event, { key }: View): Promise<void> {
    event.preventDefault();
    if (updating) return;
    const typed = key.value.trim();
    // Asked at once: the browser only asks the trader while his click is handled.
    const permission = askFor({ origins }, 'allowed');
    const isLoaded = await connect(async () => {
      if (!(await permission)) throw new Error('Accès au calendrier Alpha Vantage refusé.');
      const apiKey = typed || (await alphaKey.current());
      if (!apiKey) throw new Error('Saisis ta clé Alpha Vantage.');
      return apiKey;
    }, true);
    if (isLoaded && key.value.trim() === typed) key.value = '';
  }

  async function forgetKey(): Promise<void> {
    connection?.abort();
    if (!alphaKey.session) health.set('disconnected', 'Clé Alpha Vantage effacée.');
    try {
      await alphaKey.forget();
      tellCredentials();
    } catch {
      connectionStatus('Impossible d’effacer la clé enregistrée.');
    }
  }

  async function refreshRemembered(): Promise<void> {
    const saved = await alphaKey.readSaved();
    if (!saved || updating) return;
    if (Date.now() - saved.fetchedAt < freshFor) {
      const detail = 'Dernière réponse Alpha Vantage valide mémorisée (moins de 12 h).';
      return health.set('stable', detail, saved.fetchedAt);
    }
    const isGranted = await isAllowed({ origins }, 'allowed');
    if (isGranted && !updating) await connect(async () => saved.apiKey, false);
  }

  for (const view of views) {
    view.form.addEventListener('submit', event => void submit(event, view));
    view.remember.addEventListener('change', () => {
      const { checked } = view.remember;
      for (const { remember } of views) remember.checked = checked;
      if (!checked) void forgetKey();
    });
    view.forget?.addEventListener('click', () => {
      alphaKey.session = undefined;
      for (const { key, remember } of views) {
        key.value = '';
        remember.checked = false;
      }
      void forgetKey();
    });
  }
  earningsChanges.addEventListener('credentials', () => {
    if (!isOwnChange) connection?.abort();
    void syncSavedKey();
  });
  void syncSavedKey();
  void withLock('vevozudu-earnings-alpha', refreshRemembered, { whenTaken: () => undefined }).catch(() => {});
}
