import { ServiceError } from '../../../shell/net/service-error';
import type { BulkArea } from '../../../shell/storage/bulk-area';
import type { FxRawDataset } from '../datasets';
import type { FxLoadFailure } from '../failures';
import type { FxScheduledEvent } from '../live/calendar-records';
import type { FxCatalogue, FxReleaseCatalogue } from './catalogue';
import type { FxForecasts } from './forecasts';
import type { FxObservation } from './observations';

/** What was found of one series in a load. */
export interface FxCoverageItem {
  currency: string;
  indicator: string;
  /** Whether the data catalogue offers the series; missing where it doesn't say. */
  supported?: boolean;
  sourceStale?: boolean;
  complete?: boolean;
  cached?: boolean;
  checkedAt?: number;
  observations?: number;
  usable?: number;
  contextOnly?: boolean;
  predictionsLoaded?: boolean;
}

/** One stored series. */
export interface FxSeriesEntry {
  /** Currency and series, as in "USD:gdp". */
  key: string;
  fetchedAt: number;
  /** How many days of history its observations cover. */
  days?: number;
  /** The query keys that chose its form, as JSON. */
  selection: string;
  events: FxObservation[];
  predictionsLoaded: boolean;
  /** The service announced more rows than are stored. */
  paginationIncomplete: boolean;
  rawRows?: number;
  /** The whole window was read, page by page. */
  catalogueComplete?: boolean;
  /** Whether the rows were obtained with a key. */
  accessMode?: 'key' | 'public';
  catalogueFailures?: FxLoadFailure[];
}

/** How far the collection of all US series is. */
export interface FxCollectionStatus {
  state: 'idle' | 'loading' | 'paused' | 'partial' | 'complete' | 'cached';
  total: number;
  done: number;
  loaded: number;
  cached: number;
  rows: number;
  definitions: number;
  from: string;
  to: string;
  days: number;
  failures: FxLoadFailure[];
  /** The series being read. */
  current: string;
  pages: number;
}

/** One US release with its value and what was expected of it. */
export type FxScheduleItem = FxScheduledEvent & FxForecasts;

/** Under this key and a series' key stand its raw answers. */
export const fxRawPrefix = 'fxMacroRawDatasetV1:';

/** The list of the stored series; each stands under a key of its own, so that news in one writes only that one. */
export const fxMacroStorageKey = 'fxMacroDataCacheV1';
/** What the service offers. */
export const fxMacroMetadataKey = 'fxMacroMetadataV1';
/** How far the collection of all US series came. */
export const fxCatalogueStateKey = 'fxMacroCompleteUsdCatalogueV1';
/** The raw answer with the US releases. */
export const usdCalendarKey = `${fxRawPrefix}USD:calendar`;

const saveFailure = 'Sauvegarde locale FXMacroData impossible ; données conservées en mémoire uniquement.';

/** Where one series stands. */
export const entryKey = (key: string): string => `${fxMacroStorageKey}:${key}`;

/** A collection that never ran. */
export const idleCollection: FxCollectionStatus = {
  state: 'idle',
  total: 0,
  done: 0,
  loaded: 0,
  cached: 0,
  rows: 0,
  definitions: 0,
  from: '',
  to: '',
  days: 0,
  failures: [],
  current: '',
  pages: 0,
};

/** Everything known of the macro series, in memory and on this device. */
export class MacroStore {
  readonly entries = new Map<string, FxSeriesEntry>();
  /** What the service offers, by currency. */
  readonly catalogues = new Map<string, { data: FxCatalogue; fetchedAt: number }>();
  collection: FxCollectionStatus = { ...idleCollection };
  /** The US releases of the analysed window. */
  schedule: FxScheduleItem[] = [];
  definitions?: FxReleaseCatalogue & { fetchedAt?: number };
  calendar?: FxRawDataset;
  /** When the series were last written; 0 before. */
  lastSavedAt = 0;
  /** Why they aren't on the device; empty when they are. */
  saveError = '';
  private readonly storage: BulkArea;

  constructor(storage: BulkArea) {
    this.storage = storage;
  }

  /** The stored values of some keys. */
  read(keys: string[]): Promise<Record<string, unknown>> {
    return this.storage.get(keys);
  }

  /** Writes values at once; fails with what the trader should know. */
  async save(values: Record<string, unknown>): Promise<void> {
    try {
      await this.storage.set(values);
    } catch {
      this.saveError = saveFailure;
      throw new ServiceError('storage', saveFailure);
    }
  }

  /** Takes over some series once they stand on the device together with the other values. */
  async commit(entries: readonly FxSeriesEntry[], others: Record<string, unknown> = {}): Promise<void> {
    const values = { ...others, ...Object.fromEntries(entries.map(entry => [entryKey(entry.key), entry])) };
    if (entries.some(({ key }) => !this.entries.has(key))) {
      // Another window may have stored series that this one doesn't know.
      const listed = (await this.read([fxMacroStorageKey]))[fxMacroStorageKey];
      const known = Array.isArray(listed) ? listed.filter(key => typeof key === 'string') : [];
      const keys = [...known, ...this.entries.keys(), ...entries.map(({ key }) => key)];
      values[fxMacroStorageKey] = [...new Set(keys)];
    }
    await this.save(values);
    this.lastSavedAt = Date.now();
    this.saveError = '';
    for (const entry of entries) this.entries.set(entry.key, entry);
  }

  /** Writes what is known about the service's offer. */
  persistMetadata(): Promise<void> {
    const { catalogues, definitions, calendar } = this;
    return this.save({
      [fxMacroMetadataKey]: { catalogues: [...catalogues], definitions },
      ...(calendar && { [usdCalendarKey]: calendar }),
    });
  }

  /** Writes how far the collection of all US series is. */
  persistCollection(): Promise<void> {
    const { definitions, schedule, collection } = this;
    return this.save({
      [fxCatalogueStateKey]: { fetchedAt: Date.now(), definitions, schedule, collection },
    });
  }

  /** Every observation, series by series. */
  *events(): Iterable<FxObservation> {
    for (const { events } of this.entries.values()) yield* events;
  }
}
