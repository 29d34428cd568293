/*
 * Takes conferences from a typed form or a CSV file, checks them and commits them to the shared
 * list. Both ways report through one status line and call `added` only after the commit has
 * succeeded. A refused input leaves the list as it was.
 */
import type { SharedValue } from '../../../shell/shared-value';
import { webAddress } from '../links';
import { failureText } from '../sources/source-error';
import { type ConferenceEntry, conferenceTime, parseConferenceCsv } from './conferences';

/**
 * Checked before the file is read, so that an oversized one is never loaded as text.
 */
const largestFile = 5 * 1024 * 1024;
/**
 * Limits one import, not the stored list.
 */
const mostConferences = 1000;

/**
 * Connects the form and the file by which the trader adds conferences to the agenda. `added` hears of them, with the day
 * of one that was typed in.
 */
export function setupConferenceForm(
  find: <Kind extends HTMLElement = HTMLElement>(name: string) => Kind,
  conferences: SharedValue<readonly ConferenceEntry[]>,
  added: (day?: string) => void,
): void {
  const form = find<HTMLFormElement>('call-form');
  const status = find('call-status');
  const input = find<HTMLInputElement>('import');

  async function add(): Promise<void> {
    const value = (name: string) =>
      (form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement).value.trim();
    const title = value('title');
    if (!title) return void (status.textContent = 'Indique le titre de la conférence.');
    // "2026-03-06T10:00" splits into day and clock. An empty field gives two empty strings, which
    // conferenceTime refuses.
    const [day, clock = ''] = value('time').split('T');
    // conferenceTime accepts whole seconds only, so a fraction such as ".250" is cut off first.
    const time = conferenceTime(day, clock.replace(/\.\d+$/, ''));
    if (time === undefined) {
      status.textContent =
        'Heure NY invalide ou ambiguë lors du changement d’heure. Choisis un autre horaire confirmé.';
      return;
    }
    // The random id keeps two typed conferences apart even when all their fields are equal.
    const conference: ConferenceEntry = {
      id: `manual:${crypto.randomUUID()}`,
      title,
      symbol: value('symbol').toUpperCase(),
      time,
      date: day,
      importance: Number(value('importance')),
      link: webAddress(value('url')),
      details: 'Conférence confirmée · ajout manuel',
    };
    try {
      await conferences.commit(list => [...list, conference]);
    } catch {
      status.textContent = 'Impossible d’enregistrer cette conférence.';
      return;
    }
    // Reset only after the commit: when saving fails, the trader's input is still there for
    // another try.
    form.reset();
    status.textContent = 'Conférence enregistrée.';
    added(day);
  }

  async function importFile(): Promise<void> {
    const [file] = input.files ?? [];
    if (!file) return;
    try {
      if (file.size > largestFile) throw new Error('Le fichier CSV dépasse 5 Mo.');
      const imported = parseConferenceCsv(await file.text());
      if (imported.length > mostConferences) throw new Error('Maximum 1 000 conférences par import.');
      // Keyed by id, so importing the same file again replaces its entries instead of doubling
      // them.
      await conferences.commit(list => [
        ...new Map([...list, ...imported].map(entry => [entry.id, entry])).values(),
      ]);
      status.textContent = `${imported.length} conférence(s) importée(s).`;
      added();
    } catch (error) {
      status.textContent = failureText(error, 'Impossible d’enregistrer ces conférences.');
    }
    // Without this, choosing the same file again would fire no change event.
    input.value = '';
  }

  form.addEventListener('submit', event => {
    event.preventDefault();
    void add();
  });
  input.addEventListener('change', () => void importFile());
}
