import { calendarDay } from '../../market-time/time/clock';
import { originPatterns, type ServiceName } from '../../shell/endpoints';
import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { isTimeout } from '../../shell/net/failures';
import { askFor } from '../../shell/net/permission';
import { ServiceError, type ServiceErrorKind } from '../../shell/net/service-error';
import { fieldsOf } from '../../shell/values/records';
import { createOneRun } from '../fxmacro/one-run';
import {
  completePeriods,
  definitionOf,
  type MacroSeriesRecord,
  macroDefinitions,
  type Observation,
  type SeriesDefinition,
} from './definitions';

/** What differs between the services that tell the US series. */
export interface SeriesProvider {
  service: ServiceName;
  storageKey: string;
  /** Fails with a `ServiceError` that the trader can read. */
  fetch(definition: SeriesDefinition, signal?: AbortSignal): Promise<MacroSeriesRecord>;
  record(definition: SeriesDefinition, observations: Observation[], fetchedAt: number): MacroSeriesRecord;
  texts: {
    refused: string;
    loading(label: string): string;
    /** Before the counts of a load, and after them when nothing failed. */
    summary: string;
    caveat: string;
    unknownFailure: string;
  };
}

/** How a load is asked for; it has to follow a click, because it asks for the permission. */
export interface SeriesLoadOptions {
  signal?: AbortSignal;
  onStatus?(message: string): void;
  /** Also fetches what is less than a day old. */
  force?: boolean;
}

/** What became of a load. */
export interface SeriesLoadResult {
  loaded: number;
  cached: number;
  failures: { function?: string; kind: ServiceErrorKind; message: string }[];
  message: string;
}

/** The US series of one service, kept on the device. */
export interface MacroSeriesSource {
  read(): MacroSeriesRecord[];
  /** Brings back what stands on the device, once; what can't be read is absent. */
  restore(): Promise<void>;
  /** Fails only when it is cancelled; whatever came before a failure stays. */
  load(options?: SeriesLoadOptions): Promise<SeriesLoadResult>;
}

/** Makes the source of a service. */
export function createSeriesSource(provider: SeriesProvider, storage: StorageArea): MacroSeriesSource {
  const { storageKey, texts } = provider;
  const held = new Map<string, MacroSeriesRecord>();
  const read = () => [...held.values()];
  let restored: Promise<void> | undefined;

  /** Takes over what another window has loaded since. */
  async function readStored(): Promise<void> {
    const list = (await storage.get([storageKey]))[storageKey];
    for (const item of Array.isArray(list) ? list.map(fieldsOf) : []) {
      const { fetchedAt, observations } = item;
      const definition = definitionOf(item);
      if (!definition || !Array.isArray(observations)) continue;
      if (typeof fetchedAt !== 'number' || !(fetchedAt <= Date.now())) continue;
      if (fetchedAt <= (held.get(definition.key)?.fetchedAt ?? 0)) continue;
      const periods = completePeriods(observations.map(fieldsOf), definition, fetchedAt);
      if (periods.length >= 2) held.set(definition.key, provider.record(definition, periods, fetchedAt));
    }
  }
  const refresh = () => readStored().catch(() => {});
  const restore = () => (restored ??= refresh());

  async function save(): Promise<void> {
    await withLock(storageKey, async () => {
      await refresh();
      await storage.set({ [storageKey]: read() });
    }).catch(() => {
      throw new ServiceError(
        'storage',
        'Sauvegarde locale impossible ; série conservée en mémoire uniquement.',
      );
    });
  }

  async function load({ signal, onStatus, force }: SeriesLoadOptions): Promise<SeriesLoadResult> {
    const allowed = askFor({ origins: originPatterns(provider.service) }, 'allowed').catch(() => false);
    const failures: SeriesLoadResult['failures'] = [];
    let loaded = 0;
    let cached = 0;
    if (!(await allowed)) failures.push({ kind: 'rights', message: texts.refused });
    await refresh();
    for (const definition of macroDefinitions) {
      signal?.throwIfAborted();
      if (failures.some(({ kind }) => kind === 'quota' || kind === 'rights')) break;
      const age = Date.now() - (held.get(definition.key)?.fetchedAt ?? NaN);
      if (!force && age >= 0 && age < calendarDay) {
        cached++;
        continue;
      }
      onStatus?.(texts.loading(definition.label));
      try {
        held.set(definition.key, await provider.fetch(definition, signal));
        loaded++;
        await save();
      } catch (error) {
        signal?.throwIfAborted();
        const { kind, message } =
          error instanceof ServiceError
            ? error
            : new ServiceError('network', isTimeout(error) ? (error as Error).message : texts.unknownFailure);
        failures.push({ function: definition.function, kind, message });
      }
    }
    const counts = `${loaded} série(s) chargée(s), ${cached} en cache, ${held.size}/4 disponible(s).`;
    const reasons = [...new Set(failures.map(({ message }) => message))].join(' ');
    return { loaded, cached, failures, message: `${texts.summary} · ${counts} ${reasons || texts.caveat}` };
  }

  const loadOnce = createOneRun(load);
  return { read, restore, load: (options = {}) => loadOnce(options) };
}
