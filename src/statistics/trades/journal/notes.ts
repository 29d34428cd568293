/*
 * Reads the two texts of a trade into their fields and writes them back on submit. `load` makes a
 * key and its signal current, and what comes back after that signal has ended is ignored, so a
 * slow answer can't touch the next trade's fields. `saved` holds the texts last read or written,
 * which is what `unsaved` compares with. The disabled controls are state too: all three while
 * nothing has been read, Save alone during a write.
 */
import type { StorageArea } from '../../../shell/host';
import type { Parts } from '../view/parts';

interface JournalEntry {
  notes: string;
  lesson: string;
}

const empty: JournalEntry = { notes: '', lesson: '' };
const asText = (value: unknown) => (typeof value === 'string' ? value : '');

/** The two texts of a trade's journal. Nothing can be typed or saved before the stored ones have been read. */
export function setupNotes(part: Parts, storage: Pick<StorageArea, 'get' | 'set'>) {
  const notes = part<HTMLTextAreaElement>('notes');
  const lesson = part<HTMLTextAreaElement>('lesson');
  const save = part<HTMLButtonElement>('save');
  const status = part('status');
  let current: { key: string; signal: AbortSignal } | undefined;
  let saved = empty;

  const unsaved = () => notes.value !== saved.notes || lesson.value !== saved.lesson;
  function fill(entry: JournalEntry, ready: boolean, message: string): void {
    notes.value = entry.notes;
    lesson.value = entry.lesson;
    // As the fields hold them: they change line ends.
    saved = { notes: notes.value, lesson: lesson.value };
    for (const control of [notes, lesson, save]) control.disabled = !ready;
    status.textContent = message;
  }

  part('form').addEventListener('submit', async event => {
    event.preventDefault();
    if (!current || save.disabled) return;
    // Taken before the wait, because another `load` may replace `current` meanwhile.
    const { key, signal } = current;
    const entry = { notes: notes.value, lesson: lesson.value };
    save.disabled = true;
    try {
      await storage.set({ [key]: entry });
      if (signal.aborted) return;
      saved = entry;
      // Typing goes on during a write: if "ab" was sent and the field now holds "abc", the journal
      // is still unsaved.
      status.textContent = unsaved() ? 'Modifications en cours.' : 'Journal enregistré.';
    } catch {
      // Returning also skips the last line, which could enable Save for the next trade before its
      // texts have been read.
      if (signal.aborted) return;
      status.textContent = 'Impossible d’enregistrer le journal. Réessaie.';
    }
    save.disabled = false;
  });
  part('form').addEventListener('input', () => {
    if (status.textContent === 'Journal enregistré.') status.textContent = 'Modifications en cours.';
  });

  return {
    unsaved,
    saving: () => save.disabled && !notes.disabled,
    /** Shows the texts of a trade, until the signal ends. */
    async load(key: string, signal: AbortSignal): Promise<void> {
      current = { key, signal };
      fill(empty, false, 'Chargement du journal…');
      try {
        const stored = (await storage.get(key))[key] as Partial<JournalEntry> | undefined;
        if (!signal.aborted) fill({ notes: asText(stored?.notes), lesson: asText(stored?.lesson) }, true, '');
      } catch {
        // The controls stay disabled, so the empty fields can't overwrite a journal that wasn't
        // read.
        if (!signal.aborted) status.textContent = 'Impossible de charger le journal enregistré.';
      }
    },
  };
}
