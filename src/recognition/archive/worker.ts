/*
 * Keeps one snapshot of the minute history active and answers requests from it, each as a task of
 * its own. Loading begins with the worker's creation: the locally stored file comes first, the
 * built-in archive second, and a task that asks for the snapshot waits until that start has
 * settled. An import or a restore prepares its data first, then saves and activates it under a
 * lock. Once the active snapshot changes, tasks that had taken the earlier one lose their voice:
 * their posts are dropped and their next pause throws.
 */
import { historicalNqStatisticsRows } from '../../market-time/minute-file/archive-hours';
import { withLock } from '../../shell/locks';
import { messageOf } from '../../shell/net/failures';
import { nextTask } from '../../shell/next-task';
import {
  type ArchiveCommand,
  type ArchiveTask,
  baselineCommand,
  minuteWindowCommand,
  statisticsCommand,
  varCommand,
} from './commands';
import type { ReadDailyScores } from './daily-bias';
import type { ArchiveReply, ArchiveRequest, UpdateRequest } from './protocol';
import { computeImportedSessionOdds } from './session-odds';
import { type ArchiveSnapshot, newSnapshot, type PreparedArchive, prepareArchive } from './snapshot';
import { endsInFuture, readImportedNqArchive, zoneNames } from './storage/import';
import { decodeHistory } from './storage/packed';
import { keepPrepared, keepSessionOdds, readPrepared, readSessionOdds } from './storage/prepared-store';
import {
  archiveIdentity,
  cacheHistoricalNqStatistics,
  saveHistoricalNq,
  storedHistoricalNq,
} from './storage/store';
import type { ArchiveMetadata, ImportedNqArchive, StoredNqArchive } from './types';

/** What the archive's worker needs from the features around it. */
export interface ArchiveServices {
  post(reply: ArchiveReply): void;
  /** Whether an official release comes at 08:30 New York on a date. */
  isReleaseDate(date: string): boolean;
  /** Loads the journal's daily classifier. */
  loadDailyScores?(): Promise<ReadDailyScores>;
  /** Reads the archive that comes with the program, where a build has one. */
  readBuiltIn?(): Promise<{ buffer: ArrayBuffer; metadata: ArchiveMetadata }>;
  /** Further requests by their type. */
  commands?: Readonly<Record<string, ArchiveCommand<never>>>;
}

/** Nearly all that has no text for the trader comes from the browser's files and storage. */
const reasonOf = (error: unknown) => messageOf(error, 'Lecture ou enregistrement local impossible.');

/**
 * During the start only the text reaches the page; an update passes on the phase and the
 * percentage too.
 */
type Report = (phase: string, text: string, percent?: number) => void;

type Coverage = Pick<ArchiveMetadata, 'start' | 'end' | 'count' | 'sourceZone'>;

const builtInName = 'Archive intégrée';
const week = 7 * 86_400_000;
/** The zones of a file lie at most this far apart. */
const zoneSpread = 5 * 3_600_000;

/** Refuses an archive that holds less than the one that it would replace. */
export function checkCoverage(next: Coverage, kept: Coverage): void {
  // An end in the future is no measure for the next archive, so nothing is compared and the
  // replacement goes through.
  if (endsInFuture(kept.end)) return;
  // The start may move by up to seven days and a tenth of the rows may go. With 1,000,000 rows
  // kept, 900,000 pass and 899,999 are refused.
  if (Date.parse(next.start) > Date.parse(kept.start) + week || next.count < 0.9 * kept.count)
    throw new Error(
      'Le fichier écourte l’historique conservé. Sélectionne l’archive complète NQ 1 min depuis 2008.',
    );
  // A file that was first read in the wrong zone may come again in the right one.
  const tolerance = next.sourceZone === kept.sourceZone ? 0 : zoneSpread;
  // In the same zone, an end one minute earlier is refused. Between two zones the same minutes can
  // carry other times, so an end up to five hours earlier still passes.
  if (Date.parse(next.end) < Date.parse(kept.end) - tolerance)
    throw new Error(
      'Le fichier se termine avant l’archive active. Sélectionne une version au moins aussi récente.',
    );
}

const prepare = (data: ImportedNqArchive, report: Report) =>
  prepareArchive(data, text => report('index', text));

/** Makes the next start a short one. The file itself is kept already: a failure costs only time. */
const keep = (stored: StoredNqArchive, prepared: PreparedArchive) =>
  keepPrepared(stored, prepared).catch(() => {});

/**
 * Holds the NQ minute archive and answers questions about it. It begins to load at once; the function that it gives back
 * takes the page's requests.
 */
export function createArchiveWorker(services: ArchiveServices): (request: ArchiveRequest) => Promise<void> {
  const { post } = services;
  let active: ArchiveSnapshot | undefined;
  // Kept for later requests: while nothing is active, a task that asks for the snapshot fails with
  // this text.
  let startError = '';
  let updating = false;

  // The services' commands are spread last, so one of the same type takes the place of an entry
  // above it.
  const commands: Readonly<Record<string, ArchiveCommand<never>>> = {
    'minute-window': minuteWindowCommand,
    'fast-average-baseline': baselineCommand,
    'position-var': varCommand,
    'import-archive': { run: update, failure: updateFailure },
    'restore-integrated': { run: update, failure: updateFailure },
    ...services.commands,
  };
  const statistics: ArchiveCommand<never> = statisticsCommand(services.loadDailyScores);
  // A failed load ends in an error message, not in a rejection. Awaiting this therefore never
  // blocks an import, which can still bring in an archive after a failed start.
  const started = start();

  function createTask(): ArchiveTask {
    let taken: ArchiveSnapshot | undefined;
    // A task that took no snapshot can't be outdated. This lets an update post its own completion
    // although it has just changed the active snapshot.
    const isReplaced = () => Boolean(taken) && taken !== active;
    return {
      async snapshot() {
        await started;
        if (!active) throw new Error(startError || 'Historique NQ indisponible.');
        taken = active;
        return active;
      },
      post: reply => {
        if (!isReplaced()) post(reply);
      },
      // The check follows the wait because the snapshot can be swapped during it. A long
      // computation that pauses regularly thus stops soon after a replacement.
      async pause() {
        await nextTask();
        if (isReplaced()) throw new Error('Historique remplacé.');
      },
    };
  }

  async function start(): Promise<void> {
    const report: Report = (_, text) => post({ type: 'progress', text });
    report('read', 'Chargement de l’historique NQ 1 min…');
    let warning: string | undefined;
    try {
      const snapshot = await loadStored(report);
      if (snapshot) return activate(snapshot);
    } catch (error) {
      // The failure doesn't end the start: the built-in archive is tried next, and this text
      // travels with its ready message.
      warning = `Archive locale indisponible · ${reasonOf(error)}`;
    }
    try {
      activate(newSnapshot(await prepare(await readBuiltIn(), report), 'integrated', builtInName), warning);
    } catch (error) {
      startError = reasonOf(error);
      post({ type: 'error', text: startError });
    }
  }

  async function loadStored(report: Report): Promise<ArchiveSnapshot | undefined> {
    const stored = await storedHistoricalNq();
    if (!stored?.file) return undefined;
    const { file, zone, rows } = stored;
    // A prepared index that can't be read counts as absent, and the file is then read again.
    const known = await readPrepared(stored).catch(() => undefined);
    const identity = archiveIdentity(stored);
    // The shortcut needs both the index and the stored statistics rows, since the rows are
    // computed from the file's minutes. If either is lacking, the whole file is read.
    if (known && rows) return newSnapshot(known, 'imported', file.name, identity);
    const data = await readImportedNqArchive(file, zone, percent =>
      report('read', `Lecture de l’archive NQ locale · ${percent} %…`),
    );
    // The dashboards can also compute them: a failure costs only time.
    if (!rows) await cacheHistoricalNqStatistics(stored, historicalNqStatisticsRows(data)).catch(() => {});
    const prepared = await prepare(data, report);
    // Not awaited, so the snapshot becomes active without waiting for the index to be written.
    void keep(stored, prepared);
    return newSnapshot(prepared, 'imported', file.name, identity);
  }

  async function readBuiltIn(): Promise<ImportedNqArchive> {
    const packed = await services.readBuiltIn?.();
    if (!packed) throw new Error('Importe un fichier CSV ou TXT pour ajouter un historique NQ.');
    return decodeHistory(packed.buffer, packed.metadata);
  }

  function activate(snapshot: ArchiveSnapshot, warning?: string): void {
    active = snapshot;
    const { data, dailyBars, source, name } = snapshot;
    const { count, start, end, ignored } = data.metadata;
    post({ type: 'ready', count, start, end, ignored, dailyBars, source, name, warning });
    // Runs on its own and must not be awaited within the start: its task waits for the start to
    // settle, which would then wait for the task. The active snapshot is set above, so the task
    // takes this one or a later one.
    if (source === 'imported') void refreshSessionOdds();
  }

  /** Counts once for each import: it takes some seconds, and the page is opened often. */
  async function refreshSessionOdds(): Promise<void> {
    const task = createTask();
    const { data, identity = '' } = await task.snapshot();
    try {
      const kept = await readSessionOdds(identity).catch(() => undefined);
      const counts = kept ?? (await computeImportedSessionOdds(data, services.isReleaseDate, task.pause));
      task.post({ type: 'session-odds', counts });
      // The counts are posted before they are stored. A failed write only means that they are
      // counted again next time.
      if (!kept) await keepSessionOdds(identity, counts).catch(() => {});
    } catch (error) {
      // When a replacement interrupts the count, this post is dropped too, so the page gets no
      // error for odds that no longer matter.
      task.post({ type: 'session-odds-error', text: reasonOf(error) });
    }
  }

  async function update(request: UpdateRequest): Promise<ArchiveReply> {
    // A second update is refused, not queued. The flag is set before the first wait, so two
    // requests that arrive together can't both pass.
    if (updating) throw new Error('Une mise à jour de l’historique est déjà en cours.');
    updating = true;
    try {
      // Otherwise a slow start could finish after the update and put its own archive back in place
      // of the new one.
      await started;
      await replace(request, (phase, text, percent) =>
        post({ type: 'archive-update-progress', id: request.id, phase, text, percent }),
      );
      return { type: 'archive-update-done', id: request.id };
    } finally {
      updating = false;
    }
  }

  function updateFailure({ id }: UpdateRequest, text: string): ArchiveReply {
    return { type: 'archive-update-error', id, text };
  }

  async function replace(request: UpdateRequest, report: Report): Promise<void> {
    const saving = () => report('save', 'Enregistrement local de l’historique…');
    if (request.type === 'restore-integrated') {
      report('read', 'Lecture de l’archive intégrée…');
      // Reading and preparing come before the lock and the save, so a failure here leaves both the
      // storage and the active snapshot as they were.
      const prepared = await prepare(await readBuiltIn(), report);
      saving();
      await withLock('quorvantelis-nq-history', async () => {
        await saveHistoricalNq();
        activate(newSnapshot(prepared, 'integrated', builtInName));
      });
      return;
    }
    const { file, zone } = request;
    const reading = (percent?: number) => report('read', 'Lecture de ton fichier NQ 1 min…', percent);
    reading();
    const data = await readImportedNqArchive(file, zone, reading);
    const { start, end, count } = data.metadata;
    // Compared early, before the costly preparation, with what is active now. The stored archive
    // is compared again under the lock.
    if (active) checkCoverage(data.metadata, active.data.metadata);
    const prepared = await prepare(data, report);
    const rows = historicalNqStatisticsRows(data);
    saving();
    await withLock('quorvantelis-nq-history', async () => {
      // Another window may have imported in the meantime.
      const stored = await storedHistoricalNq();
      // The stored record holds a zone key, while the coverage check compares zone names, so the
      // key is translated first.
      if (stored?.file) checkCoverage(data.metadata, { ...stored, sourceZone: zoneNames[stored.zone] });
      const saved = await saveHistoricalNq({ file, zone, start, end, count, rows });
      // Activated only after the save has succeeded: if it throws, the earlier snapshot goes on
      // answering. The identity comes from the saved record, under which the index and the session
      // odds are kept.
      activate(newSnapshot(prepared, 'imported', file.name, archiveIdentity(saved!)));
      void keep(saved!, prepared);
    });
  }

  return async request => {
    // A request without a type, or with one that isn't listed, goes to the statistics command.
    const command = commands[request.type ?? ''] ?? statistics;
    const task = createTask();
    let reply: ArchiveReply | undefined;
    try {
      reply = await command.run(request as never, task);
    } catch (error) {
      reply = command.failure(request as never, reasonOf(error));
    }
    // A command may give no reply, as a cancellation does. Otherwise the reply goes through the
    // task, which drops it if its snapshot has been replaced.
    if (reply) task.post(reply);
  };
}
