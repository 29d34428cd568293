import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { minute } from '../../market-time/time/clock';
import { companyRecords } from '../../providers/fundamentals/loading/store';
import type { FundamentalsRecord } from '../../providers/fundamentals/record';
import {
  type CompanySourceName,
  companyRecordPrefixes,
  isCompanyRecord,
  isFreshRecord,
} from '../../providers/fundamentals/stored-records';
import { host } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { ServiceError } from '../../shell/net/service-error';
import { createFundamentalsQueue, type FundamentalsQueue, type StepResult } from '../fundamentals/queue';
import type { CompanySource } from './source';

/** What the loader asks of its part of the page. */
export interface CompanyLoaderContext {
  /** The source that the trader has chosen. */
  name(): CompanySourceName;
  source(): CompanySource;
  /** Requests a minute, where the source leaves that to the trader. */
  rate(): number;
  /** The trader wants also what is fresh to be loaded again. */
  reload(): boolean;
  active(): boolean;
  changed(stored: boolean): void;
}

/** Loads the figures of the index company by company, for the journal. */
export interface CompanyLoader {
  queue: FundamentalsQueue;
  records(): ReadonlyMap<string, FundamentalsRecord>;
  /** Loads what is missing or old, after a click of the trader. */
  load(): Promise<void>;
  /** Takes over records that the trader has brought himself. */
  keep(records: ReadonlyMap<string, FundamentalsRecord>): Promise<void>;
}

const symbols = ndxConstituents.map(([symbol]) => symbol);

/** Makes the loader of one window; all windows share its pace and its records. */
export function createCompanyLoader(context: CompanyLoaderContext): CompanyLoader {
  const { local } = host().storage;
  const store = companyRecords();
  const records = () => store.of(context.name());

  const keyOf = (symbol: string) => companyRecordPrefixes[context.name()] + symbol;
  const loadedText = () => `${records().size}/${symbols.length} relevés mémorisés`;

  async function step(symbol: string, rest: number, signal: AbortSignal): Promise<StepResult> {
    const source = context.source();
    const key = keyOf(symbol);
    const stored = await local.get([key, source.gateKey]);
    // Another window's record may be stored before this one hears of it.
    const known = stored[key];
    const previous = isCompanyRecord(known, symbol) ? known : undefined;
    if (!context.reload() && isFreshRecord(previous, Date.now()))
      return { done: [symbol], message: `${loadedText()} · ${rest} titre(s) restant(s).` };

    const spacing = source.pace ?? Math.max(1000, minute / context.rate());
    const last = (stored[source.gateKey] as { last?: number } | undefined)?.last ?? 0;
    const turn = last + spacing;
    // After a clock that was set back the last request seems to lie ahead.
    if (turn > Date.now() && last <= Date.now()) return { done: [], waitUntil: turn };
    signal.throwIfAborted();
    await local.set({ [source.gateKey]: { last: Date.now() } });
    queue.say(`Chargement ${symbol} · ${rest + 1} titre(s) restant(s) · ${loadedText()}.`);
    const record = await source.read({ symbol, previous, signal, spacing });
    signal.throwIfAborted();
    await store.keep(context.name(), [record]);
    const left = rest ? `${rest} titre(s) à charger` : 'chargement terminé';
    return { done: [symbol], message: `${loadedText()} · ${left}.` };
  }

  const queue = createFundamentalsQueue({
    symbols,
    loaded: () => records().size,
    active: context.active,
    changed: context.changed,
    async run([symbol, ...others], signal) {
      const rest = others.length;
      try {
        await context.source().open(false);
        return await withLock('quorvantelis-nasdaq-overview', () => step(symbol, rest, signal), { signal });
      } catch (error) {
        if (!(error instanceof ServiceError) || error.kind !== 'invalid') throw error;
        const left = rest ? ` · ${rest} titre(s) restant(s)` : '';
        const message = `${symbol} : données absentes ou non exploitables ; anciennes valeurs conservées${left}.`;
        return { done: [symbol], message };
      }
    },
  });

  return {
    queue,
    records,
    async load() {
      try {
        await context.source().open(true);
      } catch (error) {
        queue.say(error instanceof ServiceError ? error.message : 'Accès au fournisseur impossible.');
        return;
      }
      const now = Date.now();
      const wanted = symbols.filter(symbol => context.reload() || !isFreshRecord(records().get(symbol), now));
      if (!wanted.length) {
        queue.say(
          'Les titres affichés ont déjà des relevés récents. Coche Recharger aussi le cache pour les actualiser.',
        );
        return;
      }
      queue.request(wanted, true);
      const pace = context.source().pace
        ? 'source publique SEC, cadence maximale 1 requête/seconde'
        : `cadence ${context.rate()} requêtes/min, selon les droits du compte`;
      queue.say(`${wanted.length} titre(s) en attente · ${pace}.`);
      await queue.wake();
    },
    keep: incoming => store.keep(context.name(), incoming.values()),
  };
}
