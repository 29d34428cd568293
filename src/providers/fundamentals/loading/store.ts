import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { guard } from '../../../shell/guard';
import { host, type StorageArea } from '../../../shell/host';
import { withLock } from '../../../shell/locks';
import { ServiceError } from '../../../shell/net/service-error';
import type { FundamentalsRecord } from '../record';
import { secContactKey } from '../sec/access';
import {
  type CompanySourceName,
  companyRecordPrefixes,
  companySourceKey,
  isCompanyRecord,
} from '../stored-records';

/** Where the journal's company figures may come from. */
export type JournalSourceName = CompanySourceName | 'finviz';

/** The stored figures of the index's companies, source by source, as all windows change them. */
export interface CompanyRecords {
  /** Settles once the storage is read, also when it can't be. */
  ready: Promise<void>;
  /** The same map until one of its records changes. */
  of(source: CompanySourceName): ReadonlyMap<string, FundamentalsRecord>;
  /** The trader's choice, if he has made one. */
  readonly provider: JournalSourceName | undefined;
  /** His address for the SEC. */
  readonly contact: string;
  /** Rises with every change. */
  readonly version: number;
  subscribe(listener: () => void): void;
  /** Stores records of a source; fails in words for the trader. */
  keep(source: CompanySourceName, records: Iterable<FundamentalsRecord>): Promise<void>;
  /** Makes a source the journal's. */
  choose(source: JournalSourceName): Promise<void>;
}

const sources = Object.keys(companyRecordPrefixes) as CompanySourceName[];
const places = new Map(
  sources.flatMap(source =>
    ndxConstituents.map(([symbol]) => [companyRecordPrefixes[source] + symbol, { source, symbol }] as const),
  ),
);

/** Reads the records of a storage area and follows it. */
export function createCompanyRecords(local: StorageArea): CompanyRecords {
  const maps = new Map(sources.map(source => [source, new Map<string, FundamentalsRecord>()]));
  const listeners = new Set<() => void>();
  const state = { provider: undefined as JournalSourceName | undefined, contact: '', version: 0 };

  function adopt(values: Record<string, unknown>): void {
    const { provider, contact } = state;
    const copied = new Set<CompanySourceName>();
    for (const [key, value] of Object.entries(values)) {
      const { provider: chosen, email } = (value ?? {}) as Record<string, unknown>;
      if (key === companySourceKey)
        state.provider = [...sources, 'finviz' as const].find(name => name === chosen);
      if (key === secContactKey) state.contact = typeof email === 'string' ? email : '';
      const { source, symbol } = places.get(key) ?? {};
      if (!source || !symbol) continue;
      if (!copied.has(source)) maps.set(source, new Map(maps.get(source)));
      copied.add(source);
      if (isCompanyRecord(value, symbol)) maps.get(source)!.set(symbol, value);
      else maps.get(source)!.delete(symbol);
    }
    if (!copied.size && provider === state.provider && contact === state.contact) return;
    state.version++;
    for (const listener of listeners) guard('company records', listener);
  }

  async function write(values: Record<string, unknown>): Promise<void> {
    await ready;
    await local.set(values).catch(() => {
      throw new ServiceError(
        'storage',
        'Stockage local plein ou indisponible ; les relevés déjà mémorisés sont conservés.',
      );
    });
    adopt(values);
  }

  const ready = local.get([companySourceKey, secContactKey, ...places.keys()]).then(adopt, () => {});
  local.onChanged.addListener(changes => {
    const values = Object.entries(changes).map(([key, change]) => [key, change?.newValue]);
    // After the first read, which may be older than the change.
    void ready.then(() => adopt(Object.fromEntries(values)));
  });

  return Object.assign(state, {
    ready,
    of: (source: CompanySourceName) => maps.get(source)!,
    subscribe: (listener: () => void) => void listeners.add(listener),
    keep: (source: CompanySourceName, records: Iterable<FundamentalsRecord>) =>
      write(
        Object.fromEntries(
          [...records].map(record => [companyRecordPrefixes[source] + record.symbol, record]),
        ),
      ),
    // Under the lock of the settings, which keep more under this key.
    choose: (provider: JournalSourceName) =>
      withLock(`stored ${companySourceKey}`, async () => {
        const preferences = (await local.get(companySourceKey))[companySourceKey] as object | undefined;
        await write({ [companySourceKey]: { ...preferences, provider } });
      }),
  });
}

let ofWindow: CompanyRecords | undefined;

/** The records of this window; they are read when somebody first wants them. */
export const companyRecords = (): CompanyRecords => (ofWindow ??= createCompanyRecords(host().storage.local));
