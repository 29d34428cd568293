/*
 * Reads a candle file into the recognition state and keeps its reference in storage, from which a
 * later start can restore it. The abort controller in `state.fileRead` marks the read that is in
 * charge: a new import or a stop replaces or clears it, and whatever an older read still reports
 * is then ignored. A finished read drops the current result, becomes the source and is stored
 * without being waited for.
 */
import { coverageTime, decimal, whole } from '../../shell/formats';
import type { StorageArea } from '../../shell/host';
import type { readRecognitionFileInThread } from '../file/read-in-thread';
import { type RecognitionFileReference, restoreRecognitionFileReference } from '../file/reference';
import type { RecognitionZone } from '../file/stamps';
import { dropResult, type RecognitionState } from './state';

/** Where the last candles of the trader's file are kept. */
export const referenceKey = 'chartRecognitionImportedSourceV1';

/** What the reading of a candle file needs. */
export interface FileSourceNeeds {
  storage: Pick<StorageArea, 'get' | 'set'>;
  readFile: typeof readRecognitionFileInThread;
  changed(): void;
}

const oneDecimal = decimal({ minimumFractionDigits: 1, maximumFractionDigits: 1 });
/**
 * 1,048,576 is 1024 × 1024, so 5,242,880 bytes count as 5.
 */
const megabytes = (bytes: number) => oneDecimal(bytes / 1_048_576);

function importedStatus({ name, totalBars, bars, minutes, start, end }: RecognitionFileReference): string {
  return (
    `${name} · ${whole(totalBars)} bougies lues · ${bars.length} dernières conservées pour la comparaison · ` +
    `${minutes} min · ${coverageTime(start)} au ${coverageTime(end)} NY. Aperçu et projection ci-dessous; aucun ordre transmis.`
  );
}

/** Takes the stored file back; a damaged record is as good as none. */
export function restoreFile(state: RecognitionState, stored: unknown): void {
  // A file chosen while storage was still being read wins over the stored one.
  if (state.fileRead || state.imported) return;
  try {
    state.imported = restoreRecognitionFileReference(stored);
  } catch {
    return;
  }
  if (!state.imported) return;
  const { name, totalBars, bars } = state.imported;
  state.fileStatus =
    `Référence mémorisée : ${name} · ${whole(totalBars)} bougies lues · instantané des ${bars.length} dernières bougies restauré. ` +
    'Le fichier complet n’est pas recopié dans le stockage de l’extension.';
}

/** Calls a running read off; the file before it stays. */
export function stopReading(state: RecognitionState, status: string): void {
  // Without a running read the status stays as it is, so callers need not check first.
  if (!state.fileRead) return;
  state.fileRead.abort();
  state.fileRead = undefined;
  state.fileStatus = status;
}

/** Reads a candle file in place of any running read and makes it the source. Tells whether it became so. */
export async function importFile(
  state: RecognitionState,
  { file, zone }: { file: File; zone: RecognitionZone },
  { storage, readFile, changed }: FileSourceNeeds,
): Promise<boolean> {
  const { name, size } = file;
  state.fileRead?.abort();
  const run = new AbortController();
  state.fileRead = run;
  const report = (status: string, isOver = false) => {
    // Progress of a replaced or stopped read ends here and can't overwrite the status of its
    // successor.
    if (state.fileRead !== run) return;
    // Cleared before `changed`, so the page already sees the read as finished.
    if (isOver) state.fileRead = undefined;
    state.fileStatus = status;
    changed();
  };
  report(`Lecture de ${name}…`);
  let imported: RecognitionFileReference;
  try {
    const read = await readFile(file, {
      zone,
      signal: run.signal,
      progress: ({ read, rows }) =>
        report(
          `Lecture de ${name} · ${megabytes(read)} / ${megabytes(size)} Mo · ${whole(rows)} bougies validées…`,
        ),
    });
    imported = { ...read, name, size, zone, schema: 1 };
  } catch (error) {
    // The earlier import and source remain in place. If this read was called off, the guard in
    // `report` swallows the message.
    report((error as Error).message, true);
    return false;
  }
  // The read may still succeed after it was replaced, so the signal alone is not relied on.
  if (state.fileRead !== run) return false;
  dropResult(state);
  state.imported = imported;
  state.source = 'file';
  report(importedStatus(imported), true);
  storage.set({ [referenceKey]: imported }).catch(() => {
    // Storing can fail after another file has come in, and the note must not be added to that
    // file's status.
    if (state.imported !== imported) return;
    state.fileStatus += ' Référence non mémorisée : stockage local indisponible.';
    changed();
  });
  return true;
}
