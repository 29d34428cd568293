import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { ServiceError } from '../../shell/net/service-error';
import { after } from '../../shell/worker-clock';
import { isFinvizAccess } from './access';
import { askForFinviz, isFinvizAllowed } from './permission';
import { longestAnswer } from './request';
import {
  type FinvizScreenerSnapshot,
  fetchFinvizScreener,
  isScreenerSnapshot,
  parseFinvizCsv,
} from './screener';
import type { FormTone } from './settings-form';

/** Where the local storage area holds the last screener export. */
export const finvizSnapshotKey = 'finvizScreenerSnapshotV1';
/** Whoever stores a screener export holds this lock. */
export const finvizScreenerLock = 'quorvantelis-finviz-refresh';
/** How long a screener export stays fresh, in ms. */
export const finvizRefreshInterval = 3_600_000;

const longestTimer = 2 ** 31 - 1;

/** What the refresh of the screener asks of the settings. */
export interface ScreenerRefreshContext {
  storage: StorageArea;
  /** The access in use, or nothing. */
  access(): string;
  say(text: string, tone?: FormTone): void;
  /** An access that the trader gave has worked, maybe with the right to read the public pages; false when it couldn't be stored. */
  accept(access: string, opensPages: boolean): Promise<boolean>;
  /** Finviz refused the access that the trader gave. */
  refuse(): void;
  /** The export is another one, or a load begins or ends. */
  changed(): void;
}

/** Keeps the screener export fresh: by itself, at the trader's wish, or from his file. */
export interface ScreenerRefresh {
  readonly snapshot: FinvizScreenerSnapshot | undefined;
  readonly busy: boolean;
  /** Loads with an access that the trader gives, or without one with that in use. */
  connect(typed: string): Promise<void>;
  importFile(file: File): Promise<void>;
  /** Shows what is stored. */
  show(stored: unknown): void;
  /** Loads by itself from now on, whenever there is an access and the export is old. */
  follow(): void;
  /** The access in use has changed. */
  restart(): void;
  /** Stops everything and forgets the export, here and in the storage. */
  clear(): Promise<void>;
  dispose(): void;
}

const waitText = (until: number) =>
  `Limite Finviz atteinte. Réessaie dans ${Math.ceil((until - Date.now()) / 1000)} s.`;

/** Connects the screener export with its storage. */
export function createScreenerRefresh(context: ScreenerRefreshContext): ScreenerRefresh {
  const { storage, say } = context;
  let snapshot: FinvizScreenerSnapshot | undefined;
  /** What stops the load or import under way. */
  let job: AbortController | undefined;
  let isAutomatic = false;
  let following = false;
  let retryAt = 0;
  let nextAttempt = 0;
  let cancelTimer = () => {};

  function show(stored: unknown): void {
    snapshot = isScreenerSnapshot(stored) ? stored : undefined;
    context.changed();
    schedule();
  }

  function schedule(): void {
    cancelTimer();
    if (!following || job || !context.access()) return;
    const now = Date.now();
    const due = Math.max(
      now,
      snapshot ? snapshot.fetchedAt + finvizRefreshInterval : 0,
      nextAttempt,
      retryAt,
    );
    cancelTimer = after(Math.min(longestTimer, due - now), () => void refresh(context.access(), true));
  }

  function stop(): void {
    cancelTimer();
    job?.abort();
    job = undefined;
  }

  /** Runs one load or import; what a stopped one still brings is dropped. */
  async function run(automatic: boolean, work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const controller = new AbortController();
    job = controller;
    isAutomatic = automatic;
    context.changed();
    try {
      await work(controller.signal);
    } catch (error) {
      if (job === controller) explain(error, automatic);
    }
    if (job !== controller) return;
    job = undefined;
    context.changed();
    schedule();
  }

  function explain(error: unknown, automatic: boolean): void {
    const { kind, retryAfter = 5 } = error instanceof ServiceError ? error : ({} as Partial<ServiceError>);
    if (kind === 'quota') {
      retryAt = Date.now() + retryAfter * 1000;
      if (automatic) nextAttempt = retryAt;
      say(waitText(retryAt), 'warn');
    } else if (kind === 'rights') {
      context.refuse();
      say('Finviz a refusé l’accès. Vérifie le jeton et les droits de ton abonnement Elite.', 'warn');
    } else if (kind === 'invalid')
      say(
        'Le Screener n’a renvoyé aucun relevé exploitable. Vérifie les filtres et les colonnes de l’export.',
        'warn',
      );
    else say('Connexion à Finviz indisponible. Réessaie dans un instant.', 'warn');
  }

  /** Shows a new export and stores it for all windows; false when it stays in this one. */
  async function keep(received: FinvizScreenerSnapshot): Promise<boolean> {
    show(received);
    return storage.set({ [finvizSnapshotKey]: received }).then(
      () => true,
      () => false,
    );
  }

  async function refresh(access: string, automatic: boolean): Promise<void> {
    if (Date.now() < retryAt) {
      if (!automatic) say(waitText(retryAt), 'warn');
      return schedule();
    }
    await run(automatic, async signal => {
      if (automatic) nextAttempt = Date.now() + finvizRefreshInterval;
      const opensPages = !automatic && (await askForFinviz('finvizElite', 'finviz'));
      const allowed = opensPages || (await isFinvizAllowed('finvizElite'));
      if (signal.aborted) return;
      if (!allowed) return say('Chrome n’a pas autorisé l’accès à Finviz Elite.', 'warn');
      const load = () => (automatic ? loadIfOld(access, signal) : loadFor(access, opensPages, signal));
      await withLock(finvizScreenerLock, load, {
        whenTaken() {
          if (automatic || signal.aborted) return;
          say('Une mise à jour Finviz est déjà en cours dans une autre fenêtre.', 'warn');
        },
      });
    });
  }

  async function loadIfOld(access: string, signal: AbortSignal): Promise<void> {
    const { [finvizSnapshotKey]: stored } = await storage.get(finvizSnapshotKey);
    if (signal.aborted) return;
    // Another window was faster.
    if (isScreenerSnapshot(stored) && Date.now() - stored.fetchedAt < finvizRefreshInterval)
      return show(stored);
    await loadFor(access, false, signal);
  }

  async function loadFor(access: string, opensPages: boolean, signal: AbortSignal): Promise<void> {
    say('Chargement du Screener Finviz…');
    const received = await fetchFinvizScreener(access, { signal });
    if (signal.aborted) return;
    const isRemembered = isAutomatic || (await context.accept(access, opensPages));
    if (signal.aborted) return;
    nextAttempt = 0;
    const isShared = await keep({ ...received, via: 'api' });
    if (signal.aborted) return;
    if (!isRemembered) say('Finviz connecté. La mémorisation de l’accès a échoué.', 'warn');
    else if (!isShared)
      say('Finviz connecté. Les données ne sont disponibles que dans cette fenêtre.', 'warn');
    else say('Finviz connecté · données chargées.', 'ok');
  }

  return {
    get snapshot() {
      return snapshot;
    },
    get busy() {
      return job !== undefined;
    },
    async connect(typed) {
      if (job) return;
      const access = typed || context.access();
      if (isFinvizAccess(access)) await refresh(access, false);
      else say('Colle un jeton API valide ou un lien d’export CSV provenant de Finviz Elite.', 'warn');
    },
    async importFile(file) {
      if (job) return;
      if (file.size > longestAnswer)
        return say(
          'Le fichier dépasse 8 Mo. Réduis les colonnes ou les titres de ton export Finviz.',
          'warn',
        );
      await run(false, async signal => {
        say('Lecture du fichier Finviz…');
        const received = await file
          .text()
          .then(csv => parseFinvizCsv(csv))
          .catch(() => undefined);
        if (signal.aborted) return;
        if (!received)
          return say(
            'Impossible de lire cet export. Choisis un CSV Finviz avec les symboles et les colonnes de ratios.',
            'warn',
          );
        const isShared = await keep({ ...received, via: 'csv' });
        if (signal.aborted) return;
        if (isShared) say('Export Finviz importé.', 'ok');
        else say('Export Finviz chargé dans cette fenêtre.', 'warn');
      });
    },
    show,
    follow() {
      following = true;
      schedule();
    },
    restart() {
      if (isAutomatic) stop();
      schedule();
    },
    async clear() {
      stop();
      retryAt = nextAttempt = 0;
      show(undefined);
      await storage.remove(finvizSnapshotKey);
    },
    dispose() {
      following = false;
      stop();
    },
  };
}
