import type { Bar } from '../../market-time/types';
import { nextTask } from '../../shell/next-task';
import type { JournalSettings } from '../types';
import { type BarScore, type BiasScorer, beginStudy, type StudyProgress, studyWindow } from './bias-study';
import type { BiasStudy } from './types';

/** Studies that a reader keeps. */
const keptStudies = 64;
/** Longest work in ms before the page may draw again. */
const slice = 6;

/**
 * Studies closed bars, oldest first. It answers at once: a new study is pending until the reader calls back, and stays
 * the same record until a bar, the weights or the reach change.
 */
export type ReadBiasStudy = (
  key: string,
  history: readonly Bar[],
  settings?: JournalSettings,
  extraBars?: number,
) => BiasStudy;

interface KeptStudy extends StudyProgress {
  settings?: JournalSettings;
}

/** History refreshes and replays rebuild equal bars as new records, and repairs change old ones in place. */
function isSameBar(a: Bar, b: Bar): boolean {
  return (
    a.time === b.time &&
    a.endTime === b.endTime &&
    Object.is(a.o, b.o) &&
    Object.is(a.h, b.h) &&
    Object.is(a.l, b.l) &&
    Object.is(a.c, b.c) &&
    Object.is(a.v, b.v) &&
    a.contractCode === b.contractCode &&
    a.partial === b.partial &&
    a.forming === b.forming &&
    a.incomplete === b.incomplete
  );
}

const isSameSettings = (a: JournalSettings | undefined, b: JournalSettings | undefined) =>
  a === b || JSON.stringify(a) === JSON.stringify(b);

/** Copies bars for a new study and finds what an earlier one knows of them: a bar's score hangs on its whole window. */
function takeOver(bars: readonly Bar[], before: StudyProgress | undefined) {
  const older = before?.study.bars ?? [];
  const known: (BarScore | undefined)[] = [];
  let place = 0;
  let unchanged = 0;
  const copies = bars.map((bar, index) => {
    const expected = place;
    while (place < older.length && older[place].time < bar.time) place++;
    const old = older[place];
    if (old === undefined || !isSameBar(old, bar)) {
      unchanged = 0;
      return { ...bar };
    }
    unchanged = place === expected ? unchanged + 1 : 1;
    if (unchanged >= studyWindow) known[index] = before!.scores[place];
    place++;
    return old;
  });
  return { copies, known };
}

/**
 * Makes a reader of bias studies with cases in the last `caseLimit` bars. The bars are read in slices that let the page
 * draw in between.
 */
export function createBiasStatistics(
  scorer: BiasScorer,
  onUpdate: () => void,
  caseLimit = 650,
  maximumBars = 2000,
): ReadBiasStudy {
  const studies = new Map<string, KeptStudy>();

  /** Reads the bars of a study to the end; false when another study took its place. */
  async function complete(cacheKey: string, kept: KeptStudy): Promise<boolean> {
    for (;;) {
      await nextTask();
      if (studies.get(cacheKey) !== kept) return false;
      const end = performance.now() + slice;
      do {
        if (!kept.advance()) return true;
      } while (performance.now() < end);
    }
  }

  async function run(cacheKey: string, kept: KeptStudy): Promise<void> {
    const { study } = kept;
    try {
      if (!(await complete(cacheKey, kept))) return;
    } catch (error) {
      study.pending = false;
      study.error = (error instanceof Error && error.message) || 'Calcul statistique indisponible.';
      study.cases = study.potCases = study.directions = [];
    }
    onUpdate();
  }

  return (key, history, settings, extraBars = 0) => {
    const cacheKey = `${key}/${extraBars}`;
    const before = studies.get(cacheKey);
    const from = Math.max(0, history.length - maximumBars);
    const sameSettings = before !== undefined && isSameSettings(before.settings, settings);
    const known = before?.study.bars ?? [];
    if (
      sameSettings &&
      known.length === history.length - from &&
      known.every((bar, index) => isSameBar(bar, history[from + index]))
    )
      return before.study;

    const bars = takeOver(history.slice(from), sameSettings ? before : undefined);
    const score = (index: number, time: number) =>
      bars.known[index] ??
      scorer(bars.copies.slice(index + 1 - studyWindow, index + 1), settings)(
        key,
        bars.copies[index].c,
        time,
      );
    const kept: KeptStudy = { ...beginStudy(key, bars.copies, score, { caseLimit, extraBars }), settings };
    studies.set(cacheKey, kept);
    if (studies.size > keptStudies) studies.delete(studies.keys().next().value!);
    if (kept.study.pending) void run(cacheKey, kept);
    return kept.study;
  };
}
