import { calendarDay, hour } from '../../../market-time/time/clock';
import { moment } from '../../../shell/formats';
import type { StorageArea } from '../../../shell/host';
import { withLock } from '../../../shell/locks';
import { ServiceError } from '../../../shell/net/service-error';
import type { SharedValue } from '../../../shell/shared-value';
import { fieldsOf } from '../../../shell/values/records';
import { parseInsiderTransactions } from '../../article/insider-transactions';
import type { CorporateRecord } from './record';

/** The way to Alpha Vantage. */
export interface InsiderService {
  credential(): Promise<string | undefined>;
  isAllowed(): Promise<boolean>;
  /** The declarations of a company since a UTC date. */
  ask(symbol: string, from: string, credential: string, signal: AbortSignal): Promise<unknown>;
  /** It has answered well. */
  received(detail: string): void;
}

const budgetKey = 'insiderAlphaBudgetV1';
const dailyRequests = 10;
const spacing = 14_000;

/** A date and time of New York, short. */
export const shortMoment = moment({ dateStyle: 'short', timeStyle: 'short', hourCycle: 'h23' });

const utcDate = (time: number) => new Date(time).toISOString().slice(0, 10);

function failureText(error: unknown): string {
  const { name, message } = fieldsOf(error);
  if (name === 'AbortError') return 'Collecte interrompue. Dernières données conservées.';
  if (error instanceof ServiceError || /^(Alpha Vantage|Initiés)/.test(String(message)))
    return String(message);
  return 'Initiés : service momentanément indisponible. Dernières données conservées.';
}

/** Collects the insiders of one company after another, within a small daily budget that all windows share. */
export function createInsiderCollector(
  storage: StorageArea,
  record: SharedValue<CorporateRecord>,
  service: InsiderService,
  report: (status: string) => void,
) {
  /** The waiting companies, and whether the trader asked for each himself. */
  const queue = new Map<string, boolean>();
  let nextAt = 0;
  let running: AbortController | undefined;

  const isFresh = (symbol: string) => Date.now() - record.value.cache[symbol]?.fetchedAt < calendarDay;

  /** Counts a request; false when it is too early for one. */
  async function spend(): Promise<boolean> {
    const now = Date.now();
    const { date, count, last } = fieldsOf((await storage.get(budgetKey))[budgetKey]);
    const spent = date === utcDate(now) ? Number(count) || 0 : 0;
    if (spent >= dailyRequests)
      throw new Error(
        'Initiés : budget de ce module atteint (10 requêtes/jour). Les autres services Alpha Vantage partagent le quota du compte.',
      );
    if (Math.abs(now - Number(last)) < spacing) return false;
    await storage.set({ [budgetKey]: { date: utcDate(now), count: spent + 1, last: now } });
    return true;
  }

  async function collect(symbol: string, credential: string, signal: AbortSignal): Promise<void> {
    // Another window may have brought it meanwhile: the budget is too small to ask twice.
    await record.load();
    if (!queue.get(symbol) && isFresh(symbol)) queue.delete(symbol);
    else {
      if (signal.aborted || !(await spend())) return;
      queue.delete(symbol);
      const answer = await service.ask(symbol, utcDate(Date.now() - 90 * calendarDay), credential, signal);
      if (signal.aborted) return;
      const fetchedAt = Date.now();
      const rows = parseInsiderTransactions(answer, symbol, fetchedAt, record.value.cache[symbol]?.rows);
      record.change(before => ({ ...before, cache: { ...before.cache, [symbol]: { fetchedAt, rows } } }));
      service.received('Transactions d’initiés reçues d’Alpha Vantage.');
    }
    const { rows, fetchedAt } = record.value.cache[symbol];
    const left = queue.size ? ` · ${queue.size} entreprise(s) restante(s)` : '';
    report(
      `Initiés : ${symbol} · ${rows.length} déclaration(s) sur 90 jours · collecte ${shortMoment(fetchedAt)} NY${left}.`,
    );
  }

  return {
    /** Nothing waits, and a request may leave. */
    isIdle: () => !queue.size && !running && Date.now() >= nextAt,
    /** Lines up those that weren't collected within a day; `force` takes all, and ends any pause. */
    enqueue(symbols: readonly string[], force = false): void {
      if (force) nextAt = 0;
      for (const symbol of symbols)
        if (force || (!queue.has(symbol) && !isFresh(symbol))) queue.set(symbol, force);
      if (queue.size)
        report(
          `Initiés : ${queue.size} entreprise(s) en attente. Requêtes espacées pour limiter la consommation Alpha Vantage.`,
        );
    },
    /** Collects the next company when its time has come. A failure keeps what is held. */
    async loadOne(): Promise<void> {
      const [symbol] = queue.keys();
      if (running || !symbol || Date.now() < nextAt) return;
      running = new AbortController();
      const { signal } = running;
      try {
        const credential = await service.credential();
        if (!credential)
          throw new Error(
            'Initiés : configure ta clé dans Alpha Vantage. Aucun accès supplémentaire n’est acheté.',
          );
        if (!(await service.isAllowed()))
          throw new Error('Initiés : connecte Alpha Vantage pour autoriser son accès.');
        await withLock('quorvantelis-insider-alpha', () => collect(symbol, credential, signal), { signal });
      } catch (error) {
        if (signal.aborted) return;
        report(failureText(error));
        queue.clear();
        nextAt = (error instanceof ServiceError && error.retryAt) || Date.now() + hour;
      } finally {
        running = undefined;
        if (!signal.aborted) nextAt = Math.max(nextAt, Date.now() + spacing);
      }
    },
    /** Calls back the running request and forgets queue and pause. */
    reset(): void {
      running?.abort();
      queue.clear();
      nextAt = 0;
    },
  };
}
