/*
 * Wires the controls of the source panel to two loaders: one that asks the chosen service company
 * by company, and one for the Finviz export. The selected option decides which of them is active,
 * and saving, drawing, pausing and loading all go through that choice. On setup the panel is drawn
 * once, then the stored preferences and records are restored, and only then does waiting work go
 * on. Later changes by the trader, by another window or by a new key clear or wake the queues and
 * update the status text.
 */
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { fundamentalImportColumns, parseFundamentalImport } from '../../providers/fundamentals/import-file';
import { companyRecords } from '../../providers/fundamentals/loading/store';
import { mergeCompanyOverview } from '../../providers/fundamentals/overview';
import { secContactKey } from '../../providers/fundamentals/sec/access';
import { type CompanySourceName, companySourceKey } from '../../providers/fundamentals/stored-records';
import { guard } from '../../shell/guard';
import { host } from '../../shell/host';
import { makeElement } from '../../shell/make-element';
import { paintText } from '../../shell/paint';
import { createSettings } from '../../shell/settings';
import { withFields } from '../../shell/values/changes';
import { fieldsOf } from '../../shell/values/records';
import { createFinvizLoader, sharedScreener } from '../fundamentals/finviz-loader';
import type { FundamentalsProgress, StoredQueue } from '../fundamentals/queue';
import { createViewPart } from '../view-part';
import { createCompanyLoader } from './loader';
import type { CompanySources } from './source';

/** The trader's choice of a source, with what still waits to be loaded. */
interface SourcePreferences extends StoredQueue {
  provider: CompanySourceName | 'finviz';
  rate: number;
}

const roster = new Set(ndxConstituents.map(([symbol]) => symbol));
const finvizHint =
  'Source Finviz Elite. Le relevé du Screener est partagé avec API Data → Finviz. Sélectionne une tuile pour lire tous les ratios reçus et la date de collecte.';
const keyChanged: Partial<Record<CompanySourceName, (paused: boolean) => string>> = {
  eodhd: () => 'Accès EODHD actualisé · relevés précédents conservés.',
  alpha: paused =>
    paused
      ? 'Clé actualisée · chargement toujours en pause à ta demande.'
      : 'Clé Alpha Vantage actualisée · reprise des titres en attente.',
};
/**
 * A stored rate outside this list is ignored.
 */
const rates = ['5', '30', '60'];

/** Brings to life the part in which the trader chooses where the journal's company figures come from. */
export function setupJournalSources(
  panel: HTMLDetailsElement,
  connect: (contact: () => string) => CompanySources,
) {
  const { local } = host().storage;
  const settings = createSettings(local);
  const get = createViewPart(panel);
  const provider = get<HTMLSelectElement>('source-provider');
  const contact = get<HTMLInputElement>('source-contact');
  const rate = get<HTMLSelectElement>('source-rate');
  const file = get<HTMLInputElement>('source-import');
  const store = companyRecords();
  const listeners = new Set<(progress: FundamentalsProgress) => void>();
  // Until the stored preferences have been read, changes reported by a loader are drawn but not
  // saved; saving them would overwrite the waiting symbols with an empty queue.
  let restored = false;

  // The contact is passed as a function, so a source reads the text that the field holds at that
  // moment.
  const sources = connect(() => contact.value);
  const names = Object.keys(sources) as CompanySourceName[];
  provider.append(...names.map(value => makeElement(document, 'option', { value }, sources[value]!.label)));
  provider.append(makeElement(document, 'option', { value: 'finviz' }, 'Finviz Elite'));
  const isFinviz = () => provider.value === 'finviz';
  /** Finviz tells all companies in one export, through a loader of its own; the other one then rests. */
  const name = () => (isFinviz() ? names[0] : (provider.value as CompanySourceName));
  // While Finviz is chosen this gives the first connected source, so the resting loader still has
  // a name and records to work with. It needs at least one source from connect.
  const source = () => sources[name()]!;

  // A section can stay open inside a closed dialog, so its own open state is not enough;
  // checkVisibility tells whether it is rendered.
  const isSeen = () => panel.open && panel.checkVisibility();
  const shared = {
    reload: () => get<HTMLInputElement>('source-reload').checked,
    changed(stored: boolean) {
      if (stored && restored) save();
      draw();
    },
  };
  const loader = createCompanyLoader({
    ...shared,
    name,
    source,
    // The loader turns this into a spacing: 30 requests a minute give 2000 ms. A source with its
    // own pace ignores it.
    rate: () => Number(rate.value),
    active: () => !isFinviz() && isSeen(),
  });
  const finviz = createFinvizLoader(
    { ...shared, shown: () => [], active: () => isFinviz() && isSeen() },
    sharedScreener,
  );
  const chosen = () => (isFinviz() ? finviz : loader);
  // A failed read counts as nothing stored, and the loader starts with undefined.
  const startFinviz = async () => {
    const stored = await local.get(sharedScreener.key).catch(() => ({}) as Record<string, unknown>);
    finviz.start(stored[sharedScreener.key]);
  };
  const { queue } = loader;

  /** Stores the source with what waits for it, and what else the trader has changed. */
  function save(change: Partial<SourcePreferences> = {}): void {
    // Later fields win: the queue's state first, then the provider, then the explicit change.
    const preferences = {
      ...chosen().queue.stored(),
      provider: isFinviz() ? 'finviz' : name(),
      ...change,
    };
    void settings.save({ [companySourceKey]: withFields(preferences) });
  }
  function showRate({ rate: stored }: Record<string, unknown>): void {
    if (rates.includes(String(stored))) rate.value = String(stored);
  }
  settings.add({
    name: 'company source',
    keys: [companySourceKey],
    // The provider must be set before the queue is restored, because chosen() reads the select to
    // find which queue the waiting symbols belong to.
    restore({ [companySourceKey]: kept }) {
      const preferences = fieldsOf(kept) as Partial<SourcePreferences>;
      if ([...names, 'finviz'].includes(preferences.provider!)) provider.value = preferences.provider!;
      showRate(preferences);
      chosen().queue.restore(preferences);
    },
    // Only the rate is taken over from a later change in storage; a changed provider comes through
    // followStoredChoice.
    follow: ({ [companySourceKey]: kept }) => showRate(fieldsOf(kept)),
  });

  function draw(): void {
    const { paused, pending, busy, message } = chosen().queue.status();
    const isSec = provider.value === 'sec';
    get('source-contact-field').hidden = !isSec;
    // The trader sets a rate only where the source has no pace of its own; SEC brings 1000 ms, so
    // its field is hidden.
    get('source-rate-field').hidden = isFinviz() || source().pace !== undefined;
    // With Finviz the button stays usable even when nothing waits; the other sources need
    // something pending or running.
    get<HTMLButtonElement>('source-pause').disabled = !isFinviz() && !pending && !busy;
    paintText(get('source-pause'), paused ? 'Reprendre' : 'Pause');
    paintText(get('source-hint'), isFinviz() ? finvizHint : source().hint);
    paintText(get('source-status'), message);
    for (const listener of listeners) listener(chosen().queue.status());
  }

  async function restore(): Promise<void> {
    await guard('company source', settings.restore);
    await store.ready;
    // Must be filled before the queue wakes, since opening the SEC source reads the contact from
    // this field.
    contact.value = store.contact;
    followStoredChoice();
    restored = true;
    // The company queue is not woken for Finviz, which starts from its own stored screener.
    if (isFinviz()) return startFinviz();
    const { pending, reason } = queue.status();
    const paused = reason === 'user' ? ' · en pause' : '';
    const held = `${loader.records().size}/${roster.size} relevés mémorisés. Finviz, EODHD, source publique SEC, Alpha Vantage ou import disponibles.`;
    queue.say(pending ? `${pending} titre(s) en attente${paused}.` : held);
    void queue.wake();
  }

  const countText = () =>
    `${loader.records().size} relevé(s) mémorisé(s) pour cette source. Clique sur Charger pour compléter.`;

  /** Another window or the EODHD collection may choose, too: the next save must not undo that. */
  function followStoredChoice(): void {
    let stored = store.provider;
    store.subscribe(() => {
      // The store may report other changes as well; only a different provider matters here.
      if (store.provider === stored) return;
      stored = store.provider;
      // Skips an empty choice, the echo of what this window already shows, and a provider that
      // this panel does not offer.
      if (!stored || stored === provider.value || !(stored in sources || stored === 'finviz')) return;
      provider.value = stored;
      // Setting the value by script fires no change event, so the switch is made directly, without
      // saving again.
      void changeSource();
    });
  }

  async function changeSource(): Promise<void> {
    queue.clear();
    finviz.queue.clear();
    // Leaving SEC gives up its access; a failure there must not stop the switch. The select is
    // read again after the wait, so the latest choice decides what follows.
    if (provider.value !== 'sec') await sources.sec?.close?.().catch(() => {});
    if (isFinviz()) await startFinviz();
    else queue.say(countText());
  }

  async function changeContact(): Promise<void> {
    const email = contact.value.trim();
    queue.clear();
    // Stored trimmed and in the same shape that the SEC source writes when a click opens it. An
    // empty contact also closes that access.
    await local.set({ [secContactKey]: { email } });
    if (!email) await sources.sec?.close?.().catch(() => {});
    queue.say('Contact SEC modifié. Clique sur Charger pour reprendre avec cette identité.');
  }

  async function importRecords(text: string): Promise<void> {
    const imported = parseFundamentalImport(text, roster);
    const known = loader.records();
    // Each imported record is merged with what the current source already holds for that symbol.
    // Replacing the value of an existing key while iterating adds no entries, so the loop ends.
    for (const [symbol, record] of imported)
      imported.set(symbol, mergeCompanyOverview(known.get(symbol), record));
    await loader.keep(imported);
    queue.say(
      `${imported.size} titre(s) importé(s) et mémorisé(s). Aucun cours en direct déduit des ratios.`,
    );
  }

  async function importFile(): Promise<void> {
    const [given] = file.files ?? [];
    if (!given) return;
    // Remembers the loader from before the file is read. If the trader moves between Finviz and
    // the company sources meanwhile, the text is dropped rather than given to the wrong loader.
    const taker = chosen();
    taker.queue.clear();
    try {
      // What the browser says of a file that has moved is in English.
      const text = await given.text().catch(() => {
        throw new Error('Lecture du fichier impossible. Sélectionne-le de nouveau.');
      });
      if (taker === chosen()) await (isFinviz() ? finviz.importCsv(text) : importRecords(text));
      save();
    } catch (error) {
      // A SyntaxError comes from parsing JSON and gets a text of its own; other errors show their
      // own message.
      taker.queue.say(error instanceof SyntaxError ? 'Fichier JSON invalide.' : (error as Error).message);
    }
    // The same file can be chosen again.
    file.value = '';
  }

  // An empty CSV with just the header line, built from the import module's own column list so that
  // both change together.
  const template = new Blob([`${fundamentalImportColumns.join(',')}\r\n`], { type: 'text/csv' });
  get<HTMLAnchorElement>('source-template').href = URL.createObjectURL(template);
  provider.addEventListener('change', () => {
    // Clears both queues before its first await, so the save that follows no longer writes the old
    // source's waiting symbols.
    void changeSource();
    save();
  });
  contact.addEventListener('change', () => void changeContact());
  rate.addEventListener('change', () => save({ rate: Number(rate.value) }));
  file.addEventListener('change', () => void importFile());
  // Its size changes when it unfolds, and when the dialog around it opens again.
  new ResizeObserver(() => void (isSeen() && chosen().queue.wake())).observe(panel);
  get('source-load').addEventListener('click', () => {
    if (provider.value === 'sec' && !contact.value.trim()) contact.focus();
    // Called straight from the click, because the browser lets a page ask for permissions only on
    // a user gesture.
    void chosen().load();
  });
  get('source-pause').addEventListener('click', () => chosen().queue.togglePause());
  addEventListener('pagehide', () => {
    queue.dispose();
    finviz.dispose();
  });
  // Shows the default state at once, while storage is still being read.
  draw();
  const ready = restore();

  return {
    /** The trader's key for a source is another one: what waited for it goes on. */
    credentialsChanged(changed: CompanySourceName): void {
      // A new key for a source that is not selected changes nothing here.
      if (changed !== provider.value) return;
      queue.stop();
      queue.say(keyChanged[changed]?.(queue.status().reason === 'user') ?? '');
      queue.grant();
    },
    /** Loads the chosen source, seen or not; the listener stays. Only a click may lead here. */
    async load(onProgress?: (progress: FundamentalsProgress) => void): Promise<FundamentalsProgress> {
      // Without this wait an early call could load the default source instead of the stored
      // choice.
      await ready;
      if (onProgress) listeners.add(onProgress);
      await (isFinviz() ? finviz.load({ background: true }) : loader.load());
      return chosen().queue.status();
    },
  };
}
