/*
 * Runs the history menu against real page markup and browser storage, with one dashboard list
 * beside it. Each opening builds a fresh history object, so what a second opening shows must come
 * from storage. The tests follow the list's value and the status line through imports, a saved
 * archive and a failed write.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { saveHistoricalNq } from '../../recognition/archive/storage/store';
import { $ } from '../../shell/lookup';
import markup from '../dom.html?raw';
import { chooseFirstSource } from '../selection/first-source';
import { createStatisticsHistory } from './history';
import { createHistoryMenu } from './history-menu';

const minutes = '2024-01-08,09:30,10,11,9,10\n2024-01-08,09:31,10,11,9,10';
const source = () => $<HTMLSelectElement>('volatility-source')!;
const status = () => $('replay-stats-history-status')!.textContent;

/** The statistics menu, with a dashboard that has just been opened. */
async function openMenu() {
  // Content of a `template` isn't part of the document, so the tags are stripped to make its
  // elements reachable.
  document.body.innerHTML = `${markup.replaceAll(/<\/?template[^>]*>/g, '')}<select id="volatility-source">
    <option value="nq">NQ</option><option value="chart">Graphique</option><option value="file">Fichier</option></select>`;
  const history = createStatisticsHistory();
  createHistoryMenu(history);
  $<HTMLDialogElement>('stat-menu-dialog')!.showModal();
  await chooseFirstSource(source(), history);
}

function importFile(): void {
  const chosen = new DataTransfer();
  chosen.items.add(new File([minutes], 'nq.csv'));
  $<HTMLInputElement>('replay-stats-history-file')!.files = chosen.files;
  $('replay-stats-history-load')!.click();
}

beforeEach(() => saveHistoricalNq());
afterEach(async () => {
  vi.restoreAllMocks();
  await saveHistoricalNq();
});

test('a dashboard shows what the trader gave last, also after a restart, unless he chose', async () => {
  await openMenu();
  expect(source().value).toBe('chart');
  importFile();
  await expect.poll(() => source().value).toBe('file');
  // Plays the restart: the new history object has nothing in memory yet.
  await openMenu();
  expect(source().value).toBe('file');

  const archive = {
    zone: 'NY' as const,
    start: '2024-01-08T14:30:00Z',
    end: '2024-01-08T14:31:00Z',
    count: 2,
  };
  await saveHistoricalNq({ ...archive, file: new File([minutes], 'archive.csv') });
  await expect.poll(() => source().value).toBe('nq');

  source().value = 'chart';
  // `followHistory` takes a plain `Event` for the trader's own choice and stops following; a
  // `CustomEvent` would not.
  source().dispatchEvent(new Event('change'));
  importFile();
  // The import must be over before the list is checked, or an unchanged value would prove nothing.
  await expect.poll(status).toMatch(/^nq\.csv .* bougies 1 min$/);
  expect(source().value).toBe('chart');
});

test('a history that could not be stored says so for as long as it serves', async () => {
  await openMenu();
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('refused');
  });
  importFile();
  await expect.poll(status).toMatch(/Enregistrement local indisponible\.$/);
  put.mockRestore();
  // Toggling the section makes the menu read and describe the history again, now from the copy in
  // memory that carries `sessionOnly`.
  $('replay-stats-history')!.toggleAttribute('open');
  // An unchanged text can't be polled for, so the repaint gets time to happen.
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(status()).toMatch(/^nq\.csv .* Enregistrement local indisponible\.$/);
});
