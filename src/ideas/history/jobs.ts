import type { IdeaArchive } from '../../journal/review/types';
import { calendarDay, globexBounds, minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { whole } from '../../shell/formats';
import type { ArchiveRequest } from './aggregate';
import type { ReadBars } from './in-thread';
import { type ProductRoot, productRoot } from './product-root';

/** The files that serve as history. */
export type HistoryFiles = Pick<ArchiveRequest, 'files' | 'type' | 'zone'>;

/** The unit, the product and the time that an idea is judged at. */
export interface HistoryQuestion {
  key: string;
  span: number;
  shown: ProductRoot;
  time: number;
}

/** The readings of the files, each made once. */
export interface ArchiveJobs {
  /** Nothing when the files can't serve; the status tells why. */
  read(question: HistoryQuestion, source: HistoryFiles): IdeaArchive | undefined;
  clear(): void;
}

/** Who reads, and who hears of it. */
export interface JobNeeds {
  readBars: ReadBars;
  status(text: string): void;
  refresh(): void;
}

const mostJobs = 32;

/** The running session is never history; a day is once it has closed. */
function historyEnd({ span, time }: HistoryQuestion): number {
  const { start, end } = globexBounds(time);
  return span === calendarDay && time >= end ? end : start;
}

/** The root to read, NQ standing in for MNQ; else why there is none. */
function usableRoot({ span, shown }: HistoryQuestion, { files, type }: HistoryFiles) {
  if (span < minute && type === 'minutes')
    return { refusal: 'Importe des ticks pour ajouter des cas à cette résolution.' };
  if (!files.length)
    return { refusal: 'Importe FirstRate 1 min ou les fichiers de ticks pour ajouter des cas.' };
  const root = [shown, 'NQ' as const].find(wanted => files.some(({ name }) => productRoot(name) === wanted));
  return { root, refusal: 'Le fichier doit identifier NQ ou MNQ dans son nom pour servir à cette analyse.' };
}

function coverageOf(bars: readonly Bar[]): IdeaArchive['coverage'] {
  if (!bars.length) return undefined;
  const iso = (time: number) => new Date(time).toISOString();
  return { start: iso(bars[0].time), end: iso(bars.at(-1)!.endTime!), bars: bars.length };
}

/** No file is read at first. */
export function createArchiveJobs({ readBars, status, refresh }: JobNeeds): ArchiveJobs {
  const jobs = new Map<string, { job: IdeaArchive; controller: AbortController }>();

  function cancel(id: string): void {
    jobs.get(id)!.controller.abort();
    jobs.delete(id);
  }

  async function run(job: IdeaArchive, request: ArchiveRequest, signal: AbortSignal): Promise<void> {
    status(`Lecture de l’archive · ${job.label}`);
    try {
      const bars = await readBars(request, signal, percent => {
        if (!signal.aborted) status(`Lecture de l’archive · ${Math.floor(percent)} %`);
      });
      signal.throwIfAborted();
      Object.assign(job, { bars, coverage: coverageOf(bars) });
      status(
        bars.length
          ? `${job.label} · ${whole(bars.length)} bougies à analyser`
          : 'L’archive ne couvre pas cette période. Importe les fichiers correspondants.',
      );
    } catch (error) {
      if (!signal.aborted) status((job.error = (error as Error).message));
    }
    job.pending = false;
    if (!signal.aborted) refresh();
  }

  return {
    read(question, source) {
      const { key, span, shown } = question;
      const { root, refusal } = usableRoot(question, source);
      if (!root) return void status(refusal);
      const end = historyEnd(question);
      const id = `${key}:${root}:${end}`;
      const known = jobs.get(id);
      if (known) return known.job;

      const kind = source.type === 'ticks' ? 'Ticks importés' : 'FirstRate 1 min';
      const label = `${kind} · ${root}${root === shown ? '' : ' (référence pour MNQ)'}`;
      const job = { key, label, pending: true };
      const controller = new AbortController();
      jobs.set(id, { job, controller });
      if (jobs.size > mostJobs) cancel(jobs.keys().next().value!);
      void run(job, { ...source, root, end, span }, controller.signal);
      return job;
    },
    clear() {
      for (const id of [...jobs.keys()]) cancel(id);
    },
  };
}
