import { positionVarHorizons } from '../../journal/sizing/position-var';
import { firstBarFrom } from '../../market-time/candles/bars';
import { calendarDay as day, minute } from '../../market-time/time/clock';
import { whole } from '../../shell/formats';
import { guard } from '../../shell/guard';
import { keepNewest } from './bounded-map';
import type {
  ArchiveClient,
  ArchiveCoverage,
  ArchiveProgress,
  ArchiveState,
  PotAnswer,
  VarAnswer,
} from './client';
import { currentHistoricalContext } from './context';
import { archiveUnits } from './excerpts';
import { isNqHistoryContract } from './nq-contract';
import { outcomeQuery, refusedIdea } from './pot-query';
import type { ArchiveReply, ArchiveRequest, ReadyReply, UpdateRequest } from './protocol';
import type { ArchiveDailyBar, ArchiveMinute, FastAverageReading, SessionOddsCounts } from './types';

interface Pending<Value> {
  resolve(value: Value): void;
  reject(error: unknown): void;
}

const dayUnit = 1440;
const answerLimit = 160;
const lossLimit = 24;
const baselineLimit = 48;
const builtInName = 'Archive intégrée';

/** The archive as this page sees it. `startWorker` starts its worker; it is called on the first question. */
export function createArchiveClient(startWorker: () => Worker): ArchiveClient {
  let worker: Worker | undefined;
  let started = false;
  let ready = false;
  let failed = false;
  let status = 'Historique NQ 1 min · chargement automatique en attente.';
  let readyStatus = '';
  let state: Omit<ArchiveState, 'ready' | 'pending' | 'error'> = {
    source: 'integrated',
    name: builtInName,
    revision: 0,
  };
  let coverage: ArchiveCoverage | undefined;
  /** Start of the first minute and of the last one. */
  let span = { first: 0, last: 0 };
  let dailyBars: readonly ArchiveDailyBar[] = [];
  let odds: SessionOddsCounts | undefined;

  const listeners = new Set<() => void>();
  const answers = new Map<string, PotAnswer>();
  const losses = new Map<string, VarAnswer>();
  const baselines = new Map<string, FastAverageReading | undefined>();
  const windows = new Map<number, Pending<readonly ArchiveMinute[]>>();
  let update: (Pending<ArchiveState> & { id: number; progress?(now: ArchiveProgress): void }) | undefined;
  let lastId = 0;

  function notify(): void {
    for (const listener of listeners) guard('archive listener', listener);
  }

  function send(request: ArchiveRequest): void {
    worker?.postMessage(request);
  }

  /** Ends what was asked of an archive that is gone. */
  function dropRequests(message: string): void {
    const waiting = [...windows.values()];
    windows.clear();
    answers.clear();
    losses.clear();
    baselines.clear();
    for (const { reject } of waiting) reject(new Error(message));
  }

  function fail(message: string): void {
    dropRequests(message);
    const interrupted = update;
    update = undefined;
    ready = false;
    failed = true;
    status = message;
    interrupted?.reject(new Error(message));
    notify();
  }

  function start(): void {
    if (started) return;
    started = true;
    let current: Worker;
    try {
      current = startWorker();
    } catch {
      fail('Historique automatique indisponible. Importe ton historique de secours.');
      return;
    }
    worker = current;
    current.onmessage = ({ data }: MessageEvent<ArchiveReply>) => {
      if (worker === current && receive(data)) notify();
    };
    current.onerror = () => {
      if (worker !== current) return;
      worker = undefined;
      current.terminate();
      fail('Worker historique interrompu.');
    };
  }

  /** Takes a message of the worker. True when the listeners have something new to read. */
  function receive(reply: ArchiveReply): boolean {
    switch (reply.type) {
      case 'archive-update-progress':
        if (reply.id === update?.id)
          update.progress?.({ phase: reply.phase, message: reply.text, percent: reply.percent });
        return false;
      case 'archive-update-done':
      case 'archive-update-error': {
        if (reply.id !== update?.id) return false;
        const { resolve, reject } = update;
        update = undefined;
        if (reply.type === 'archive-update-done') resolve(client.historicalNqArchive());
        else reject(new Error(reply.text));
        return false;
      }
      case 'minute-window-result':
      case 'minute-window-error': {
        const request = windows.get(reply.id);
        windows.delete(reply.id);
        if (reply.type === 'minute-window-result') request?.resolve(reply.bars);
        else request?.reject(new Error(reply.text));
        return false;
      }
      case 'fast-average-baseline-result':
        if (!baselines.has(reply.key)) return false;
        baselines.set(reply.key, reply.reading);
        return true;
      case 'position-var-result':
      case 'position-var-error':
        status = readyStatus || status;
        keepNewest(
          losses,
          reply.key,
          reply.type === 'position-var-result' ? reply.summary : { error: reply.text },
          lossLimit,
        );
        return true;
      case 'result':
      case 'query-error':
        status = readyStatus || status;
        keepAnswer(reply.key, reply.type === 'result' ? { sample: reply.sample } : { error: reply.text });
        return true;
      case 'session-odds':
      case 'session-odds-error':
        if (!ready || state.source !== 'imported') return false;
        odds = reply.type === 'session-odds' ? reply.counts : undefined;
        state = {
          ...state,
          sessionOdds: odds ? 'ready' : 'error',
          sessionOddsError: reply.type === 'session-odds-error' ? reply.text : undefined,
        };
        return true;
      case 'ready':
        activate(reply);
        return true;
      case 'progress':
      case 'position-var-progress':
        status = reply.text;
        return true;
      case 'error':
        dropRequests(reply.text);
        ready = false;
        failed = true;
        status = `${reply.text} Importe ton historique de secours.`;
        return true;
      default:
        return false;
    }
  }

  function activate(reply: ReadyReply): void {
    if (ready) dropRequests('L’historique NQ a changé. Relance la demande sur l’archive active.');
    const { start: from, end, count, source, name, warning } = reply;
    const revision = state.revision + 1;
    ready = true;
    failed = false;
    odds = undefined;
    dailyBars = reply.dailyBars;
    coverage = { start: from, end, bars: count, source, name, revision };
    span = { first: Date.parse(from), last: Date.parse(end) };
    state = {
      source,
      name,
      start: from,
      end,
      count,
      revision,
      warning,
      sessionOdds: source === 'imported' ? 'pending' : undefined,
    };
    const owner = source === 'imported' ? name : 'archive intégrée';
    status = `NQ 1 min · ${whole(count)} bougies · ${from.slice(0, 10)} au ${end.slice(0, 10)} · ${owner}.`;
    readyStatus = status;
  }

  /** Questions that are still being counted don't take the place of answers. */
  function keepAnswer(key: string, answer: PotAnswer): void {
    answers.delete(key);
    answers.set(key, answer);
    let finished = 0;
    for (const { pending } of answers.values()) if (!pending) finished++;
    for (const [oldest, { pending }] of answers) {
      if (finished <= answerLimit) return;
      if (pending) continue;
      answers.delete(oldest);
      finished--;
    }
  }

  function requestUpdate(
    request: (id: number) => UpdateRequest,
    progress?: (now: ArchiveProgress) => void,
  ): Promise<ArchiveState> {
    if (update) return Promise.reject(new Error('Une mise à jour de l’historique est déjà en cours.'));
    if (!worker) {
      started = false;
      start();
    }
    if (!worker) return Promise.reject(new Error(status));
    return new Promise((resolve, reject) => {
      const id = ++lastId;
      update = { id, progress, resolve, reject };
      try {
        send(request(id));
      } catch (error) {
        update = undefined;
        reject(error);
      }
    });
  }

  /** Times up to the archive's end; what comes later changes no answer. */
  const withinArchive = (time: number) => Math.min(time, span.last + minute);

  const client: ArchiveClient = {
    startHistoricalPot(onChange) {
      if (onChange) listeners.add(onChange);
      start();
    },
    historicalPotStatus: () => status,
    historicalNqArchive: () => ({
      ...state,
      ready,
      pending: !ready && !failed,
      error: failed ? status : undefined,
    }),
    historicalNqSessionOdds: () => odds,
    waitForHistoricalNqArchive() {
      start();
      return new Promise(resolve => {
        const check = () => {
          if (!ready && !failed) return;
          listeners.delete(check);
          resolve();
        };
        listeners.add(check);
        check();
      });
    },
    historicalPot(idea, options) {
      const refusal = refusedIdea(idea, options);
      if (refusal) return { unsupported: refusal };
      start();
      if (failed) return { error: status };
      if (!ready) return { pending: true };
      const context = options.context ?? currentHistoricalContext(options.bars ?? []);
      const asked = outcomeQuery(idea, options, context, { ready, coverage });
      if ('unsupported' in asked) return asked;
      const key = JSON.stringify(asked.query);
      const known = answers.get(key);
      if (!known) send({ key, query: asked.query });
      const answer = known ?? { pending: true };
      answers.delete(key);
      answers.set(key, answer);
      return answer;
    },
    historicalDailyBars(asOf) {
      start();
      if (failed) return { error: status, bars: [], coverage };
      if (!ready) return { pending: true, bars: [], coverage };
      if (!Number.isFinite(asOf))
        return { error: 'Date de référence requise pour le biais journalier.', bars: [], coverage };
      let ended = firstBarFrom(dailyBars, asOf);
      while (ended && dailyBars[ended - 1].endTime > asOf) ended--;
      return { bars: dailyBars.slice(0, ended), coverage };
    },
    historicalFastAverageBaseline(contract, minutes, phase, asOf) {
      const isUnit = archiveUnits.includes(minutes) || minutes === dayUnit;
      if (!isNqHistoryContract(contract) || !isUnit || !Number.isFinite(asOf)) return undefined;
      start();
      if (!ready) return undefined;
      // One answer a day is enough for what is usual over hundreds of bars.
      const query = { minutes, phase, asOf: withinArchive(Math.floor(asOf / day) * day) };
      const key = JSON.stringify([state.revision, query]);
      if (!baselines.has(key)) {
        keepNewest(baselines, key, undefined, baselineLimit);
        send({ type: 'fast-average-baseline', key, query });
      }
      return baselines.get(key);
    },
    historicalVarSummary(contract, horizonMs, asOf) {
      if (!isNqHistoryContract(contract) || !positionVarHorizons.includes(horizonMs)) return undefined;
      if (!Number.isFinite(asOf)) return undefined;
      start();
      if (!ready) return undefined;
      const query = { asOf: withinArchive(Math.floor(asOf / minute) * minute), horizonMs };
      const key = JSON.stringify([state.revision, query]);
      if (!losses.has(key)) {
        keepNewest(losses, key, { pending: true }, lossLimit);
        send({ type: 'position-var', key, query });
      }
      return losses.get(key);
    },
    async requestHistoricalMinuteWindow(query, signal) {
      signal?.throwIfAborted();
      if (ready && (query.from > span.last || query.end <= span.first)) return [];
      start();
      if (failed || !worker) throw new Error(status);
      return new Promise((resolve, reject) => {
        const id = ++lastId;
        const cancel = () => {
          windows.delete(id);
          reject(signal!.reason);
        };
        const settled = () => signal?.removeEventListener('abort', cancel);
        windows.set(id, {
          resolve(bars) {
            settled();
            resolve(bars);
          },
          reject(error) {
            settled();
            reject(error);
          },
        });
        signal?.addEventListener('abort', cancel, { once: true });
        send({ type: 'minute-window', id, query });
      });
    },
    importHistoricalNq(file, zone, { progress } = {}) {
      if (!file?.name || !file.size) return Promise.reject(new Error('Choisis un fichier NQ 1 minute.'));
      return requestUpdate(id => ({ type: 'import-archive', id, file, zone }), progress);
    },
    restoreBuiltInHistoricalNq: ({ progress } = {}) =>
      requestUpdate(id => ({ type: 'restore-integrated', id }), progress),
  };
  return client;
}
