import { newYorkDate } from '../../../market-time/time/clock';
import { ServiceError } from '../../../shell/net/service-error';
import { askForEodhd, eodhdCredential } from '../../eodhd/access';
import { fetchEodhdFundamentals } from '../../eodhd/fundamentals/source';
import type { FundamentalsRecord } from '../record';
import { ensureSecPublicAccess } from '../sec/access';
import { createSecFundamentalSource, type SecSource } from '../sec/source';
import { type HistoricalArchiveEntry, reportsKnownAt } from './known-reports';

/** How the reports of a replayed day are asked for. */
export interface ReplayLoadOptions {
  /** The trader's address for the SEC; without it EODHD is asked. */
  contact?: string;
  progress?(done: number, total: number, available: number): void;
}

/** Loads the filed reports of a few companies for a replayed day, and remembers four such days. */
export interface ReplayFundamentalLoader {
  /** Gives how many of the companies have reports. Ends the load before it; only a click may lead here. */
  load(symbols: readonly string[], time: number, options?: ReplayLoadOptions): Promise<number>;
  /** The same map until an entry is added. */
  batch(time: number): ReadonlyMap<string, HistoricalArchiveEntry>;
  cancel(): void;
}

type Reader = (symbol: string, asked: { now: number; signal: AbortSignal }) => Promise<FundamentalsRecord>;

const mostDays = 4;
const noEntries: ReadonlyMap<string, HistoricalArchiveEntry> = new Map();
const endsLoad = (error: unknown) =>
  error instanceof ServiceError && ['rights', 'quota', 'network'].includes(error.kind);

/** Makes the loader of one window; without `publicReports` it never asks the SEC. */
export function createReplayFundamentalLoader({ publicReports = true } = {}): ReplayFundamentalLoader {
  const days = new Map<number, ReadonlyMap<string, HistoricalArchiveEntry>>();
  let sec: SecSource | undefined;
  let running: AbortController | undefined;

  async function openReader(contact: string): Promise<Reader> {
    if (publicReports && contact.trim()) {
      const userAgent = await ensureSecPublicAccess(contact, { ask: true });
      const source = (sec ??= createSecFundamentalSource());
      return (symbol, asked) => source.fetch(symbol, { ...asked, userAgent, quarterly: true });
    }
    const token = (await askForEodhd()) && (await eodhdCredential());
    if (token) return (symbol, asked) => fetchEodhdFundamentals(symbol, { ...asked, token });
    throw new ServiceError(
      'rights',
      publicReports
        ? 'Pour charger l’historique en Replay, configure EODHD Fundamentals ou le contact SEC dans Données fondamentales.'
        : 'Pour charger l’historique en Replay, configure EODHD Fundamentals dans API Data.',
    );
  }

  const batch = (time: number) => days.get(newYorkDate(time)) ?? noEntries;

  return {
    async load(symbols, time, { contact = '', progress } = {}) {
      running?.abort();
      running = new AbortController();
      const { signal } = running;
      const day = newYorkDate(time);
      const read = await openReader(contact);
      signal.throwIfAborted();
      days.set(day, batch(time));
      if (days.size > mostDays) days.delete(days.keys().next().value!);
      const available = () => symbols.filter(symbol => batch(time).has(symbol)).length;

      for (const [place, symbol] of symbols.entries()) {
        const record = batch(time).has(symbol)
          ? undefined
          : await read(symbol, { now: day - 1, signal }).catch(error => {
              if (endsLoad(error)) throw error;
            });
        signal.throwIfAborted();
        const reports = reportsKnownAt(record?.reports, time);
        if (record && reports.annual.length + reports.quarterly.length) {
          const entry: HistoricalArchiveEntry = {
            symbol,
            source: record.source,
            historicalArchive: true,
            reports,
          };
          days.set(day, new Map(batch(time)).set(symbol, entry));
        }
        progress?.(place + 1, symbols.length, available());
      }
      return available();
    },
    batch,
    cancel: () => running?.abort(),
  };
}
