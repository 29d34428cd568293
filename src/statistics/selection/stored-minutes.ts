import type { StatisticsRecord } from '../history/record';

/** Where a thread finds years of minutes: in a history's file, or in the packed years beside the page at an address. */
export type StoredMinutes = Pick<StatisticsRecord, 'file' | 'zone' | 'source'> | { page: string };

/** The minutes of a history or, without one, the packed years, with the words for how far their reading is. */
export function storedMinutes(record: StatisticsRecord | undefined): {
  minutes: StoredMinutes;
  progress(reached: number): string;
} {
  if (!record)
    return { minutes: { page: document.baseURI }, progress: year => `Analyse de l’historique NQ · ${year}` };
  const { file, zone, source } = record;
  return { minutes: { file, zone, source }, progress: percent => `Analyse du fichier · ${percent} %` };
}
