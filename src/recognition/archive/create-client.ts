/*
 * Keeps the page's picture of the NQ archive and turns calls from the page into messages to a
 * worker. Replies come back through receive: one that carries an id settles a waiting question,
 * while the others update known or a cache and may wake the listeners. Methods that answer at once
 * return what is known or cached at that moment, so a caller that gets a pending answer has to
 * subscribe and ask again. The async methods wait for their own reply instead. The stage in known
 * (pending, ready or failed) decides which calls can be answered.
 */
import { positionVarHorizons } from '../../journal/sizing/position-var';
import { firstBarFrom } from '../../market-time/candles/bars';
import { calendarDay as day, minute } from '../../market-time/time/clock';
import { guard } from '../../shell/guard';
import type { ArchiveClient, ArchiveProgress, ArchiveState } from './client';
import { currentHistoricalContext } from './context';
import { archiveUnits } from './excerpts';
import { isNqHistoryContract } from './nq-contract';
import { createArchiveCaches } from './page-side/caches';
import { activated, archiveState, idle, unknownArchive, withSessionOdds } from './page-side/known-archive';
import { answerQuestion, noQuestions } from './page-side/questions';
import { createWorkerLink } from './page-side/worker-link';
import { outcomeQuery, refusedIdea } from './pot-query';
import type { ArchiveReply, ReadyReply, UpdateRequest } from './protocol';

/**
 * Minutes in a calendar day. The baseline accepts this unit on top of archiveUnits, whose longest
 * is 240.
 */
const dayUnit = 1440;

/** The archive as this page sees it. `startWorker` starts its worker; it is called on the first question. */
export function createArchiveClient(startWorker: () => Worker): ArchiveClient {
  let known = unknownArchive;
  const listeners = new Set<() => void>();
  // Told when an archive becomes active after the stage had already left pending, for instance
  // after an import. The first load does not reach them; listeners hear of that one, and of
  // progress, results and failures.
  const changeListeners = new Set<() => void>();
  const link = createWorkerLink(startWorker, receive, lost);
  const caches = createArchiveCaches(link.send);
  const questions = noQuestions();
  const { windows, searches, audits, updates } = questions;

  function notify(told = listeners): void {
    // The set is walked live. A listener may delete itself while it is being told, as check does
    // below, without the others being skipped.
    for (const listener of told) guard('archive listener', listener);
  }

  /** Ends what was asked of an archive that is gone. */
  function dropRequests(message: string): void {
    caches.clear();
    // Waiting updates are left out because activate and the error reply also come through here,
    // and either would otherwise reject an import that is still under way. Only lost ends those.
    for (const requests of [windows, searches, audits]) requests.rejectAll(message);
  }

  function lost(message: string): void {
    dropRequests(message);
    updates.rejectAll(message);
    known = { ...known, stage: 'failed', status: message };
    notify();
  }

  function receive(reply: ArchiveReply): void {
    if ('id' in reply) answerQuestion(questions, reply);
    else if (learn(reply)) notify();
  }

  /** True when the listeners have something new to read. */
  function learn(reply: ArchiveReply): boolean {
    switch (reply.type) {
      case 'fast-average-baseline-result':
        // The cache decides whether this reading is worth waking the listeners for.
        return caches.keepBaseline(reply.key, reply.reading);
      case 'position-var-result':
      case 'position-var-error':
        known = idle(known);
        // A failure is stored under the same key as a summary would be, so whoever asks again
        // finds the error text in its place.
        caches.keepLosses(reply.key, 'summary' in reply ? reply.summary : { error: reply.text });
        return true;
      case 'result':
      case 'query-error':
        known = idle(known);
        caches.keepSample(reply.key, 'sample' in reply ? { sample: reply.sample } : { error: reply.text });
        return true;
      case 'session-odds':
      case 'session-odds-error':
        // Session odds count only for an imported archive that is ready. Anything else is dropped
        // without waking a listener.
        if (known.stage !== 'ready' || known.state.source !== 'imported') return false;
        known = withSessionOdds(known, 'counts' in reply ? reply.counts : undefined);
        return true;
      case 'ready':
        activate(reply);
        return true;
      case 'progress':
      case 'position-var-progress':
        known = { ...known, status: reply.text };
        // Audits that are waiting share the loading text. Progress on the position VaR changes
        // only the status line.
        if (reply.type === 'progress') audits.reportAll({ phase: 'archive-load', text: reply.text });
        return true;
      case 'error':
        dropRequests(reply.text);
        known = { ...known, stage: 'failed', status: `${reply.text} Importe ton historique de secours.` };
        return true;
      default:
        return false;
    }
  }

  function activate(reply: ReadyReply): void {
    const { stage } = known;
    // Answers still on their way belong to the archive being replaced, so they are rejected before
    // known changes. Coming from pending there is no earlier archive, and the waiting questions
    // stay.
    if (stage === 'ready') dropRequests('L’historique NQ a changé. Relance la demande sur l’archive active.');
    known = activated(known, reply);
    // Who asked while the archive was loading is still waiting, and is answered from this one.
    if (stage !== 'pending') notify(changeListeners);
  }

  /** Starts the worker if need be and tells how far it is. */
  function reach() {
    // The stage is read after the start, so a failure reported during the start is already visible
    // to the caller.
    link.start();
    return known.stage;
  }

  function requireWorker(): void {
    if (reach() === 'failed') throw new Error(known.status);
  }

  // Runs an import or a restore, one at a time. The check for a waiting update comes before the
  // restart, so a second call is refused without disturbing the worker that serves the first. As
  // the function is async, its throws reach the caller as rejections.
  async function requestUpdate(
    request: (id: number) => UpdateRequest,
    progress?: (now: ArchiveProgress) => void,
  ): Promise<ArchiveState> {
    if (updates.isWaiting()) throw new Error('Une mise à jour de l’historique est déjà en cours.');
    link.restart();
    if (!link.isRunning()) throw new Error(known.status);
    await updates.ask({ progress, send: id => link.send(request(id)) });
    // Read after the wait, so the state includes the replies that came in meanwhile.
    return archiveState(known);
  }

  /** Times up to the archive's end; what comes later changes no answer. */
  const withinArchive = (time: number) => Math.min(time, known.last + minute);

  return {
    startHistoricalPot(onChange) {
      if (onChange) listeners.add(onChange);
      link.start();
    },
    onArchiveChange: listener => void changeListeners.add(listener),
    historicalPotStatus: () => known.status,
    historicalNqArchive: () => archiveState(known),
    historicalNqSessionOdds: () => known.odds,
    waitForHistoricalNqArchive: () =>
      new Promise(resolve => {
        // Resolves on failed as well as on ready, so a caller must still look at the state. The
        // check is registered before its first run; if the stage is already settled, it takes
        // itself off again at once.
        const check = () => {
          if (reach() === 'pending') return;
          listeners.delete(check);
          resolve();
        };
        listeners.add(check);
        check();
      }),
    historicalPot(idea, options) {
      // An idea that is refused returns here, before reach, and so never starts the worker.
      const refusal = refusedIdea(idea, options);
      if (refusal) return { unsupported: refusal };
      const stage = reach();
      if (stage !== 'ready') return stage === 'failed' ? { error: known.status } : { pending: true };
      // A context given by the caller wins over one computed from the bars. Without either, the
      // computation gets an empty list.
      const context = options.context ?? currentHistoricalContext(options.bars ?? []);
      const asked = outcomeQuery(idea, options, context, { ready: true, coverage: known.coverage });
      return 'unsupported' in asked ? asked : caches.sample(asked.query);
    },
    historicalDailyBars(asOf) {
      link.start();
      // Taken after the start for the same reason as in reach, and in one go so that bars and
      // coverage come from the same archive.
      const { stage, status, coverage, dailyBars } = known;
      if (stage === 'failed') return { error: status, bars: [], coverage };
      if (stage === 'pending') return { pending: true, bars: [], coverage };
      if (!Number.isFinite(asOf))
        return { error: 'Date de référence requise pour le biais journalier.', bars: [], coverage };
      let ended = firstBarFrom(dailyBars, asOf);
      // A day that began before asOf may still be running then. Stepping back over every bar that
      // ends later keeps its high, low and close out of the answer; at zero the loop stops before
      // reading index -1.
      while (ended && dailyBars[ended - 1].endTime > asOf) ended--;
      return { bars: dailyBars.slice(0, ended), coverage };
    },
    historicalFastAverageBaseline(contract, minutes, phase, asOf) {
      const isUnit = archiveUnits.includes(minutes) || minutes === dayUnit;
      // Unsuitable input is turned away before reach, so it does not start the worker.
      if (!isNqHistoryContract(contract) || !isUnit || !Number.isFinite(asOf)) return undefined;
      if (reach() !== 'ready') return undefined;
      // One answer a day is enough for what is usual over hundreds of bars.
      const query = { minutes, phase, asOf: withinArchive(Math.floor(asOf / day) * day) };
      // The revision goes with the query, which lets the cache tell the same question about two
      // archives apart.
      return caches.baseline(known.state.revision, query);
    },
    historicalVarSummary(contract, horizonMs, asOf) {
      if (!isNqHistoryContract(contract) || !positionVarHorizons.includes(horizonMs)) return undefined;
      if (!Number.isFinite(asOf) || reach() !== 'ready') return undefined;
      // Rounding down to the minute lets all calls within one minute share a query. For an asOf of
      // 14:21:59 it is 14:21, or the archive's end if that is earlier.
      const query = { asOf: withinArchive(Math.floor(asOf / minute) * minute), horizonMs };
      return caches.losses(known.state.revision, query);
    },
    async requestHistoricalMinuteWindow(query, signal) {
      signal?.throwIfAborted();
      // A window wholly outside a ready archive is answered with no bars, without a message to the
      // worker. A window that starts exactly at known.last is still sent, since that minute
      // exists.
      if (known.stage === 'ready' && (query.from > known.last || query.end <= known.first)) return [];
      requireWorker();
      return windows.ask({ signal, send: id => link.send({ type: 'minute-window', id, query }) });
    },
    async requestChartRecognition(query, progress, signal) {
      requireWorker();
      return searches.ask({
        progress,
        signal,
        send: id => link.send({ type: 'recognition', id, query }),
        cancel: id => link.send({ type: 'recognition-cancel', id }),
      });
    },
    async requestModelAudit(query, progress, signal) {
      requireWorker();
      return audits.ask({
        progress,
        signal,
        send(id) {
          const text = 'Préparation de l’audit de référence sur l’archive NQ 1 min…';
          // Reported before the message leaves, so the caller has a text to show while the worker
          // has not yet replied.
          progress?.({ phase: 'archive-load', text });
          link.send({ type: 'model-audit', id, query });
        },
        cancel: id => link.send({ type: 'model-audit-cancel', id }),
      });
    },
    importHistoricalNq(file, zone, { progress } = {}) {
      // An empty or absent file is rejected before requestUpdate, which would restart the worker
      // for nothing.
      if (!file?.name || !file.size) return Promise.reject(new Error('Choisis un fichier NQ 1 minute.'));
      return requestUpdate(id => ({ type: 'import-archive', id, file, zone }), progress);
    },
    restoreBuiltInHistoricalNq: ({ progress } = {}) =>
      requestUpdate(id => ({ type: 'restore-integrated', id }), progress),
  };
}
