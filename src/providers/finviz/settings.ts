import type { StorageArea, StorageChanges } from '../../shell/host';
import { isFinvizAccess } from './access';
import { createFinvizFeeds, type FinvizFeedName, type FinvizFeedsContext, type FinvizReading } from './feeds';
import type { CompanyNewsScope } from './news/company-news';
import { type CompanyNewsStatus, companyNewsStatus } from './news/status';
import { askForFinviz, isFinvizAllowed } from './permission';
import type { FinvizScreenerSnapshot } from './screener';
import { createScreenerRefresh, finvizSnapshotKey } from './screener-refresh';
import { finvizForm } from './settings-form';

/** Where the session storage area holds the trader's Elite access while he lets it be remembered. */
export const finvizAccessKey = 'finvizScreenerAccessV1';
const publicPagesKey = 'finvizPublicCalendarV1';

/** The feeds that need no choice of companies. */
const feedNames: FinvizFeedName[] = ['corporate', 'news', 'marketIndices', 'quotes'];

/** What the settings ask of the panel. */
export interface FinvizSettingsContext extends Omit<FinvizFeedsContext, 'storage' | 'changed'> {
  local: StorageArea;
  session: StorageArea;
  /** A feed or the screener has news, or stands otherwise than before. */
  changed(what: FinvizFeedName | 'screener'): void;
}

/** The Finviz data of a window and the form that opens the way to them. */
export interface FinvizSettings {
  /** Ends when all that was stored has been read. */
  ready: Promise<void>;
  /** The last screener export. */
  snapshot(): FinvizScreenerSnapshot | undefined;
  read<Name extends FinvizFeedName>(name: Name): FinvizReading<Name>;
  /** The trader has given an access to Finviz Elite. */
  hasAccess(): boolean;
  refreshCorporate(): Promise<void>;
  refreshNews(): Promise<void>;
  /** Asks the trader to let the public pages be read, and reads the news. */
  enablePublicNews(): Promise<void>;
  /** Follows the news of the index or of its heaviest companies; of nobody without a scope. */
  setNewsScope(scope: CompanyNewsScope | undefined, weights?: ReadonlyMap<string, number>): void;
  companyNewsStatus(): CompanyNewsStatus | undefined;
  dispose(): void;
}

/** Brings the form to life and loads what the trader has opened the way to. */
export function mountFinvizSettings(context: FinvizSettingsContext): FinvizSettings {
  const { local, session, changed } = context;
  const form = finvizForm();
  /** The access in use; one that isn't remembered lives only here. */
  let access = '';
  let remembered = '';
  let publicPages = false;
  /** Whether the trader wants the public pages: false once he has cleared everything. */
  let preference: unknown;
  /** Counts the changes of the preference: an answer about an older one is dropped. */
  let revision = 0;
  /** What is stored is being read, or cleared. */
  let blocked = true;
  let disposed = false;

  const feeds = createFinvizFeeds({
    ...context,
    storage: local,
    changed(name) {
      if (!disposed) tell(name);
    },
  });
  const screener = createScreenerRefresh({
    storage: local,
    access: () => access,
    say: form.say,
    async accept(accepted, opensPages) {
      access = accepted;
      form.field.value = '';
      publicPages ||= opensPages;
      setRights(feedNames);
      const writes = [storeAccess()];
      if (opensPages && preference !== true) writes.push(savePreference(true));
      return (await Promise.allSettled(writes)).every(({ status }) => status === 'fulfilled');
    },
    refuse() {
      form.field.value = '';
    },
    changed() {
      form.showScreener(screener.snapshot);
      sync();
      changed('screener');
    },
  });

  function read<Name extends FinvizFeedName>(name: Name): FinvizReading<Name> {
    const reading = feeds.read(name);
    const isPublic = name === 'corporate' || name === 'news';
    const asks = isPublic && !blocked && !access && !publicPages && preference !== false;
    return reading.state === 'idle' && asks ? { ...reading, state: 'permission' } : reading;
  }

  function tell(name: FinvizFeedName): void {
    if (name === 'corporate') form.showCorporate(read(name), publicPages);
    if (name === 'news') form.showNews(read(name));
    if (name === 'marketIndices') form.showMarketIndices(read(name), Boolean(access));
    sync();
    changed(name);
  }

  function sync(): void {
    const hasData = screener.snapshot || feedNames.some(name => feeds.read(name).snapshot);
    form.sync({
      busy: blocked || screener.busy,
      canClear: !blocked && Boolean(screener.busy || access || publicPages || hasData),
      hasAccess: Boolean(access),
      publicPages,
      canLoadNews: !blocked && feeds.read('news').state !== 'loading',
    });
  }

  function setRights(immediate?: readonly FinvizFeedName[]): void {
    feeds.setRights({ access: access || undefined, publicPages }, immediate);
    for (const name of feedNames) tell(name);
  }

  async function storeAccess(): Promise<void> {
    remembered = form.remember.checked ? access : '';
    if (remembered) await session.set({ [finvizAccessKey]: access });
    else await session.remove(finvizAccessKey);
  }

  async function savePreference(value: boolean): Promise<void> {
    revision++;
    preference = value;
    await local.set({ [publicPagesKey]: value });
  }

  /** Takes over the access that the windows share; one that only this window has stays. */
  function restoreAccess(value: unknown): void {
    const before = access;
    if (access === remembered) access = '';
    remembered = '';
    if (isFinvizAccess(value)) {
      access = remembered = value;
      form.remember.checked = true;
    }
    // Ends a refresh under the old access first: the controls show what is left.
    if (access !== before) screener.restart();
    setRights();
  }

  async function restorePreference(value: unknown): Promise<void> {
    const change = ++revision;
    preference = value;
    const allowed = value !== false && (await isFinvizAllowed('finviz'));
    if (change !== revision || disposed) return;
    publicPages = allowed;
    setRights();
  }

  async function enablePublicPages(name: 'corporate' | 'news'): Promise<boolean> {
    if (disposed || blocked) return false;
    const change = ++revision;
    const allowed = await askForFinviz('finviz');
    if (change !== revision || disposed) return false;
    if (!allowed) {
      feeds.refuse(name);
      return false;
    }
    publicPages = true;
    setRights([name]);
    await savePreference(true).catch(() => {});
    return true;
  }

  async function clearAll(): Promise<void> {
    blocked = true;
    access = remembered = '';
    publicPages = false;
    form.remember.checked = false;
    form.field.value = '';
    setRights();
    const removed = await Promise.allSettled([
      savePreference(false),
      session.remove(finvizAccessKey),
      screener.clear(),
      feeds.clear(),
    ]);
    blocked = false;
    setRights();
    if (removed.every(({ status }) => status === 'fulfilled'))
      form.say('Accès et relevé Finviz effacés.', 'ok');
    else form.say('L’effacement des données enregistrées a échoué.', 'warn');
  }

  /** What other windows stored while this one was still reading. */
  const late: Record<string, unknown> = {};
  function follow(changes: StorageChanges): void {
    const told = (key: string) => changes[key] && { value: changes[key].newValue };
    const [shared, stored, wish] = [finvizAccessKey, finvizSnapshotKey, publicPagesKey].map(told);
    if (!ready) {
      for (const [key, { newValue }] of Object.entries(changes)) late[key] = newValue;
      return;
    }
    if (shared && (shared.value ?? '') !== remembered) restoreAccess(shared.value);
    const fetchedAt = (stored?.value as FinvizScreenerSnapshot | undefined)?.fetchedAt;
    if (stored && fetchedAt !== screener.snapshot?.fetchedAt) screener.show(stored.value);
    if (wish && wish.value !== preference) void restorePreference(wish.value);
  }
  session.onChanged.addListener(follow);
  local.onChanged.addListener(follow);

  let ready = false;
  async function restore(): Promise<void> {
    await feeds.ready;
    const [shared, kept, allowed] = await Promise.all([
      session.get(finvizAccessKey).catch(() => ({})),
      local.get([finvizSnapshotKey, publicPagesKey]).catch(() => ({})),
      isFinvizAllowed('finviz'),
    ]);
    if (disposed) return;
    const stored: Record<string, unknown> = { ...shared, ...kept, ...late };
    ready = true;
    blocked = false;
    preference = stored[publicPagesKey];
    publicPages = preference !== false && allowed;
    screener.show(stored[finvizSnapshotKey]);
    restoreAccess(stored[finvizAccessKey]);
    screener.follow();
  }

  form.login.addEventListener('submit', event => {
    event.preventDefault();
    if (!blocked) void screener.connect(form.field.value.trim());
  });
  form.file.addEventListener('change', () => {
    const [file] = form.file.files ?? [];
    // The same file can be chosen again.
    form.file.value = '';
    if (file && !blocked) void screener.importFile(file);
  });
  form.clear.addEventListener('click', () => void clearAll());
  form.loadNews.addEventListener('click', () => void enablePublicPages('news'));
  form.remember.addEventListener('change', () => {
    if (!access) return;
    storeAccess().catch(() => form.say('Impossible de modifier la mémorisation de l’accès Finviz.', 'warn'));
  });

  return {
    ready: restore(),
    snapshot: () => screener.snapshot,
    read,
    hasAccess: () => Boolean(access),
    async refreshCorporate() {
      if (publicPages || (!(await enablePublicPages('corporate')) && access))
        await feeds.refresh('corporate');
    },
    refreshNews: () => feeds.refresh('news'),
    enablePublicNews: async () => void (await enablePublicPages('news')),
    setNewsScope: feeds.setNewsScope,
    companyNewsStatus: () =>
      companyNewsStatus(feeds.companySymbols(), feeds.read('companyNews'), publicPages, Date.now()),
    dispose() {
      disposed = true;
      screener.dispose();
      feeds.dispose();
      session.onChanged.removeListener(follow);
      local.onChanged.removeListener(follow);
    },
  };
}
