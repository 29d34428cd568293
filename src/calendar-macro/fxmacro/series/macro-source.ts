/*
 * Loads macro series per currency into a MacroStore and hands out copies of what the store holds.
 * A load keeps a fixed order: restore from the device, check the permission, read the key, then go
 * through the countries' currencies one after another. The steps share one LoadRun with the store,
 * options, key, counters and failures. A load that meets a failure notes it there and still ends
 * with a result and a message, whereas a cancellation is thrown. The readers go straight to the
 * store, so they also answer while a load runs.
 */
import { calendarDay as day, minute } from '../../../market-time/time/clock';
import { originPatterns } from '../../../shell/endpoints';
import { isAllowed } from '../../../shell/net/permission';
import { ServiceError, type ServiceErrorKind } from '../../../shell/net/service-error';
import type { BulkArea } from '../../../shell/storage/bulk-area';
import { storedCopy } from '../../../shell/storage/storage-request';
import { isRow } from '../answer-values';
import { asFailure } from '../failures';
import { createOneRun } from '../one-run';
import { createFxRequests, readToken } from '../requests';
import { catalogueOf } from './catalogue';
import { fxMacroCountries } from './countries';
import type { FxLoadOptions, FxLoadResult, LoadRun } from './load-run';
import { restoreMacro } from './macro-restore';
import { type FxCollectionStatus, type FxScheduleItem, MacroStore } from './macro-store';
import type { FxObservation } from './observations';
import { loadSeries } from './series-load';
import { collectUsdCatalogue } from './usd-collection';
import { baseIndicators, extraIndicators } from './value-forms';

/** What is kept on this device. */
export interface FxStorageStatus {
  series: number;
  observations: number;
  rawRows: number;
  lastSavedAt: number;
  /** Why the last save failed; empty when it didn't. */
  message: string;
  /**
   * True when there is a time of last save and no save error stands.
   */
  persistent: boolean;
}

/** The published macro series of the chosen countries. What it gives are copies. */
export interface FxMacroSource {
  read(): FxObservation[];
  /** The US releases between two times for which a consensus stood before: those that can surprise. */
  readReleaseWindow(from: number, to: number): FxObservation[];
  readSchedule(): FxScheduleItem[];
  /** Brings back what stands on the device; runs once. */
  restore(): Promise<void>;
  /** Brings the series up to date; while a load runs, it is the answer. Fails only when it is cancelled. */
  load(options?: FxLoadOptions): Promise<FxLoadResult>;
  collectionStatus(): FxCollectionStatus;
  storageStatus(): FxStorageStatus;
}

/**
 * Told by name, so it also catches a cancellation that the run's own signal doesn't show.
 */
const isAbort = (error: unknown) => error instanceof Error && error.name === 'AbortError';

/** Only a click can ask for the permission: whoever handles it does so. */
async function checkPermission(): Promise<void> {
  if (await isAllowed({ origins: originPatterns('fxMacroData') }, 'refused')) return;
  throw new ServiceError(
    'rights',
    'Autorisation FXMacroData déjà accordée requise pour l’actualisation automatique. Ouvre ZURAzir pour l’accorder.',
  );
}

/** Reads what the service offers of a currency, at most once a day. Gives the kind of a failure. */
async function loadCatalogue(run: LoadRun, currency: string): Promise<ServiceErrorKind | undefined> {
  const { store, options } = run;
  const known = store.catalogues.get(currency);
  // A catalogue 23 hours old is used as it is, one of 24 hours is asked for again; manualFull asks
  // at any age.
  if (known && !options.manualFull && Date.now() - known.fetchedAt < day) return undefined;
  try {
    const data = catalogueOf(await run.get(`/v1/data_catalogue/${currency.toLowerCase()}`, {}));
    // An answer with coverage for none of the base indicators isn't stored. An earlier catalogue
    // stays with its old time, so the next load asks again, and the currency's series are still
    // tried.
    if (!data || !baseIndicators.some(indicator => isRow(data[indicator]?.coverage))) return undefined;
    store.catalogues.set(currency, { data, fetchedAt: Date.now() });
    await store.persistMetadata();
  } catch (error) {
    // Comes first, so that a cancelled request leaves the load instead of being noted as a failure
    // of the catalogue.
    run.signal?.throwIfAborted();
    const kind = error instanceof ServiceError ? error.kind : 'coverage';
    run.fail({
      kind,
      currency,
      message: 'Catalogue FXMacroData indisponible ; couverture supplémentaire non confirmée.',
    });
    return kind;
  }
}

/** Loads the fixed series of one currency; false when the others needn't be tried. */
async function loadCurrency(run: LoadRun, currency: string): Promise<boolean> {
  // Returns true although nothing was loaded: USD, which needs no key, may still follow in the
  // list.
  if (!run.token && currency !== 'USD') {
    const message = `${currency} : clé FXMacroData requise. Le mode public couvre uniquement USD.`;
    run.fail({ kind: 'rights', currency, message });
    return true;
  }
  if (run.token) {
    const refused = await loadCatalogue(run, currency);
    // These two end the whole walk over the countries; after another catalogue failure the series
    // are still tried.
    if (refused === 'quota' || refused === 'rights') return false;
  }
  for (const indicator of [...baseIndicators, ...(run.token ? extraIndicators : [])])
    try {
      await loadSeries(run, currency, indicator);
    } catch (error) {
      run.signal?.throwIfAborted();
      const failure = asFailure(error, { currency, indicator });
      run.fail(failure);
      // Gives up the rest of this currency's series; after another kind of failure the next series
      // is tried.
      if (failure.kind === 'quota' || failure.kind === 'rights') break;
    }
  // Looks at the failures of the whole run. A right refused in the loop above still lets the next
  // currency be tried, a used-up quota doesn't.
  return !run.failures.some(({ kind }) => kind === 'quota');
}

async function loadCountries(run: LoadRun): Promise<void> {
  const { countries = ['US'], fullCatalogue } = run.options;
  // Own keys are required, so that a name such as "toString" doesn't pass as a country. Unknown
  // ones are dropped without a failure.
  const known = countries.filter(country => Object.hasOwn(fxMacroCountries, country));
  const members = known.filter(country => ['DE', 'FR', 'IT', 'ES'].includes(country));
  if (members.length)
    run.fail({
      kind: 'coverage',
      message: `${members.join(', ')} : les séries EUR sont attribuées à la zone euro, sans données nationales explicitement identifiées.`,
    });
  // Countries that share a currency cost one load: DE, FR and US give EUR once, then USD.
  for (const currency of new Set(known.map(country => fxMacroCountries[country]))) {
    const goOn =
      currency === 'USD' && fullCatalogue
        ? await collectUsdCatalogue(run)
        : await loadCurrency(run, currency);
    if (!goOn) return;
  }
}

/** What the trader reads after a load. */
function summary({ store, options, token, loaded, cached, failures }: LoadRun): string {
  const { countries = ['US'], fullCatalogue } = options;
  const { state, done, total } = store.collection;
  const parts = ['FXMacroData · '];
  if (fullCatalogue && countries.includes('US')) {
    const whole = state === 'complete' ? 'complet sur la fenêtre analysée' : 'chargement/accès partiel';
    parts.push(`catalogue USD ${done}/${total}, ${whole} · `);
  }
  // Counts what the store holds, restored series included, not what this load received.
  const observations = [...store.events()].length;
  parts.push(`${loaded} série(s) reçue(s), ${cached} en cache, ${observations} observation(s). `);
  if (!token)
    parts.push(
      'Mode public USD : historique 90 jours, délai 15 min, 100 requêtes/jour ; aucun consensus sans clé. ',
    );
  else if (fullCatalogue)
    parts.push(
      'Données sauvegardées sur cet appareil, restaurées sans retéléchargement de l’historique ; nouvelles périodes et publications actualisées séparément. Rechargement intégral disponible à la demande. Les consensus exigent une source, une unité et une antériorité vérifiées. ',
    );
  else
    parts.push(
      'Observations sauvegardées sur cet appareil et réutilisées entre les sessions ; actualisation explicite disponible. Les consensus ne sont admis que si leur source, unité et antériorité sont vérifiées. ',
    );
  // Without failures the joined text is empty, and || puts the general sentence in its place.
  parts.push(
    failures.map(({ message }) => message).join(' ') ||
      'Les horaires non vérifiés sont exclus des surprises de court terme.',
  );
  return parts.join('');
}

/** Makes the source of the macro series; they are kept in a storage area. */
export function createFxMacroSource(storage: BulkArea): FxMacroSource {
  const store = new MacroStore(storage);
  const requests = createFxRequests(storage, {
    blocked: 'Quota FXMacroData atteint ; relevés mémorisés conservés.',
    publicLimit: 'Limite locale FXMacroData publique : 100 requêtes/jour. Réessaie demain.',
    // A given wait is raised to at least one minute; without one, or with zero, the block lasts an
    // hour.
    blockFor: asked => (asked ? Math.max(minute, asked) : 60 * minute),
  });
  let restored: Promise<void> | undefined;

  // The promise itself is kept, so a load that starts during a restore waits for that one instead
  // of starting a second.
  const restore = () => (restored ??= restoreMacro(store));

  async function load(options: FxLoadOptions): Promise<FxLoadResult> {
    const { signal, onStatus } = options;
    let token = '';
    const run: LoadRun = {
      store,
      options,
      // A getter, as the key is read after the run is built: a plain property would keep the empty
      // string.
      get token() {
        return token;
      },
      signal,
      loaded: 0,
      cached: 0,
      requests: 0,
      failures: [],
      coverage: [],
      get(path, query) {
        // Counted before the request goes out, so a failed one counts as well.
        run.requests++;
        return requests.get(path, query, { token, signal });
      },
      say: message => onStatus?.(message),
      fail: failure => run.failures.push(failure),
    };
    try {
      // Stands before the permission check, so that the stored observations are there even when
      // the permission is missing.
      await restore();
      signal?.throwIfAborted();
      await checkPermission();
      token = await readToken(options.credential);
      await loadCountries(run);
    } catch (error) {
      // A cancelled signal throws its own reason, and an AbortError from elsewhere is passed on.
      // The rest becomes a failure of the run, and the result below is still given.
      signal?.throwIfAborted();
      if (isAbort(error)) throw error;
      run.fail(asFailure(error));
    }
    const message = summary(run);
    run.say(message);
    const { loaded, cached, requests: sent, failures, coverage } = run;
    return {
      loaded,
      cached,
      requests: sent,
      failures,
      coverage,
      partial: failures.length > 0,
      publicMode: !token,
      message,
    };
  }

  const loadOnce = createOneRun(load);
  return {
    read: () => storedCopy([...store.events()]),
    // Both ends belong to the window. An observation placed by its first-seen time is left out, as
    // that time doesn't tell when the release came.
    readReleaseWindow(from, to) {
      const released: FxObservation[] = [];
      // Read on every pass of the panel: only what is found is copied.
      for (const event of store.events())
        if (event.time >= from && event.time <= to && event.currency === 'USD')
          if (event.timeBasis === 'release' && event.forecast) released.push(event);
      return storedCopy(released);
    },
    readSchedule: () => storedCopy(store.schedule),
    restore,
    load: (options = {}) => loadOnce(options),
    collectionStatus: () => storedCopy(store.collection),
    storageStatus() {
      const entries = [...store.entries.values()];
      // A failed save of the metadata alone also makes persistent false; the next successful
      // commit of series clears the error.
      return {
        series: entries.length,
        observations: entries.reduce((count, { events }) => count + events.length, 0),
        rawRows: entries.reduce((count, { rawRows, events }) => count + (rawRows ?? events.length), 0),
        lastSavedAt: store.lastSavedAt,
        message: store.saveError,
        persistent: !store.saveError && store.lastSavedAt > 0,
      };
    },
  };
}
