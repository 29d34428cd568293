import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { pause } from '../../../shell/abortable';
import { withLock } from '../../../shell/locks';
import { ServiceError } from '../../../shell/net/service-error';
import type { CompanyRecords } from '../../fundamentals/loading/store';
import { mergeCompanyOverview } from '../../fundamentals/overview';
import { isFreshRecord } from '../../fundamentals/stored-records';
import { askForEodhd, eodhdCredential } from '../access';
import { fetchEodhdFundamentals } from './source';

/** How far the collection has come. */
export interface EodhdCollectProgress {
  loaded: number;
  total: number;
  /** The company being read included. */
  pending: number;
  busy: boolean;
  message: string;
}

type Listener = (progress: EodhdCollectProgress) => void;

/** The ways of the collector to the outside. */
const outside = {
  ask: askForEodhd,
  credential: eodhdCredential,
  fetch: fetchEodhdFundamentals,
  spacing: 2000,
};

const symbols = ndxConstituents.map(([symbol]) => symbol);
const interrupted = 'Chargement EODHD interrompu.';

/**
 * Makes the collector of all companies' figures for the journal; `signal` stops it for good. A call during a run joins
 * it; one while another window collects only says so. Only a click may lead to a call.
 */
export function createEodhdJournalFundamentals(
  records: CompanyRecords,
  signal: AbortSignal,
  { ask, credential, fetch, spacing } = outside,
) {
  const total = symbols.length;
  const listeners = new Set<Listener>();
  let running: Promise<EodhdCollectProgress> | undefined;
  let counts = { loaded: 0, pending: total };

  function tell(message: string, busy = false): EodhdCollectProgress {
    const progress = { ...counts, total, busy, message };
    for (const listener of listeners) listener(progress);
    return progress;
  }

  /** Whether EODHD knows the company. */
  async function read(symbol: string, token: string): Promise<boolean> {
    tell(`EODHD · chargement de ${symbol}…`, true);
    try {
      const record = await fetch(symbol, { token, signal });
      signal.throwIfAborted();
      await records.keep('eodhd', [mergeCompanyOverview(records.of('eodhd').get(symbol), record)]);
      return true;
    } catch (error) {
      if (error instanceof ServiceError && error.kind === 'invalid') return false;
      throw error;
    }
  }

  async function walk(allowed: Promise<boolean>): Promise<string> {
    if (!(await allowed)) return 'Accès EODHD refusé.';
    const token = await credential();
    if (!token) return 'Enregistre ta clé EODHD dans API Data.';
    await records.ready;
    for (const symbol of symbols) {
      signal.throwIfAborted();
      const known = records.of('eodhd').get(symbol);
      const isFresh = known?.analysisFieldsVersion === 1 && isFreshRecord(known, Date.now());
      // The journal keeps its source until EODHD has something to put in its place.
      if ((isFresh || (await read(symbol, token))) && counts.loaded++ === 0) await records.choose('eodhd');
      if (--counts.pending && !isFresh) await pause(spacing, signal);
    }
    return `Fondamentaux EODHD · ${counts.loaded}/${total} titres dans le Journal.`;
  }

  async function run(): Promise<EodhdCollectProgress> {
    const allowed = ask();
    counts = { loaded: 0, pending: total };
    const message = await withLock('quorvantelis-journal-fundamentals-eodhd', () => walk(allowed), {
      whenTaken: () => 'Chargement EODHD déjà en cours dans une autre fenêtre.',
    }).catch(error => (error instanceof ServiceError ? error.message : interrupted));
    const last = tell(message);
    running = undefined;
    listeners.clear();
    return last;
  }

  return function collect(onProgress?: Listener): Promise<EodhdCollectProgress | undefined> {
    if (signal.aborted) return Promise.resolve(undefined);
    if (onProgress) listeners.add(onProgress);
    return (running ??= run());
  };
}
