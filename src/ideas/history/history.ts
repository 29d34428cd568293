/*
 * Connects the file inputs of the page and the saved statistics history to the archive jobs. The
 * returned function turns a unit, a symbol and a time into a question, picks the source and gives
 * back the job at once, finished or not. Imported ticks come before imported minutes, and the
 * saved file is used when neither is there. A change of input or of the saved history drops the
 * jobs and calls `refresh`, so that the caller asks again.
 */
import type { IdeaArchive } from '../../journal/review/types';
import { frameDuration } from '../../journal/unit-window';
import { calendarDay } from '../../market-time/time/clock';
import type { TickZone } from '../../replay/data/ticks/types';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import type { StatisticsHistory } from '../../statistics/history/history';
import type { StatisticsRecord } from '../../statistics/history/record';
import { createThreadReader } from './in-thread';
import { createArchiveJobs, type HistoryFiles } from './jobs';
import { productRoot } from './product-root';

/**
 * Binds the files that add past cases to an idea when the feed has too few; the saved history of the statistics serves
 * without any. Gives their reader, which never waits: `refresh` tells when to ask again.
 */
export function setupTradeIdeaHistory(
  statistics: StatisticsHistory | undefined,
  refresh: () => void,
): (key: string, symbol: string, time: number) => IdeaArchive | undefined {
  const minutes = $<HTMLInputElement>('trade-idea-history-minute')!;
  const ticks = $<HTMLInputElement>('trade-idea-history-ticks')!;
  const zones = $<HTMLSelectElement>('trade-idea-history-zone')!;
  const line = $('trade-idea-history-status')!;
  const idleText = line.textContent!;
  const status = (text: string) => paintText(line, text);
  const jobs = createArchiveJobs({ readBars: createThreadReader(), status, refresh });
  let saved: { pending: boolean; record?: StatisticsRecord } | undefined;

  function restore() {
    // This object is filled in later. If `saved` has been cleared meanwhile, the late answer lands
    // in an object that is no longer consulted.
    const reading: NonNullable<typeof saved> = { pending: statistics !== undefined };
    void statistics?.statisticsHistory().then(record => {
      Object.assign(reading, { pending: false, record });
      refresh();
    });
    return reading;
  }

  /** Nothing while the saved history is being fetched. */
  function chosenFiles(): HistoryFiles | undefined {
    const zone = zones.value as TickZone;
    if (ticks.files?.length) return { type: 'ticks', files: [...ticks.files], zone };
    if (minutes.files?.length) return { type: 'minutes', files: [minutes.files[0]], zone };
    // Fetched on first need and then kept, until the statistics announce a change. Without a
    // record the list of files is empty, which the jobs refuse with a status.
    saved ??= restore();
    const { pending, record } = saved;
    if (pending) return undefined;
    return { type: 'minutes', files: record ? [record.file] : [], zone: (record?.zone ?? 'NY') as TickZone };
  }

  function reset(): void {
    // Jobs are not keyed by their files, so the old ones must go before `refresh` leads to new
    // questions, or they would answer for the new files.
    jobs.clear();
    status(idleText);
    refresh();
  }
  for (const input of [minutes, ticks, zones]) input.addEventListener('change', reset);
  statistics?.statisticsHistoryEvents.addEventListener('change', () => {
    // Must precede the reset, whose refresh may ask for the files straight away.
    saved = undefined;
    reset();
  });

  return (key, symbol, time) => {
    // The jobs and the aggregation recognise a day by this exact value.
    const span = key === '1d' ? calendarDay : frameDuration(key);
    const shown = productRoot(symbol);
    if (!span || !shown || !Number.isFinite(time)) return undefined;
    const source = chosenFiles();
    return source && jobs.read({ key, span, shown, time }, source);
  };
}
