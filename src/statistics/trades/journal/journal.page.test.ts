/*
 * Drives the journal dialog in a real page, with an object in memory as its storage and a chart
 * source that refuses each request. `journal()` builds a new page and dialog for each test, and
 * `open` shows the same trade every time, so a reopened journal looks up the same key. Loading and
 * saving are asynchronous, so the tests wait for the status text before they act.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { closing } from '../closing.fixture';
import { partsOf } from '../view/parts';
import markup from './dom.html?raw';
import { setupTradeJournal } from './journal-dialog';

afterEach(() => {
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

function journal() {
  // Content inside a template element isn't part of the document, so `querySelector` would find no
  // dialog unless the tags were dropped.
  document.body.innerHTML = markup.replace(/<\/?template.*>/g, '');
  const dialog = document.querySelector('dialog')!;
  const stored: Record<string, unknown> = {};
  const storage = {
    get: vi.fn(async () => stored),
    set: vi.fn(async (values: Record<string, unknown>) => void Object.assign(stored, values)),
  };
  const show = setupTradeJournal(dialog, storage);
  const part = partsOf(dialog);
  const notes = part<HTMLTextAreaElement>('notes');
  const says = (text: string) => expect.poll(() => part('status').textContent).toBe(text);
  const loadChart = () => Promise.reject(new Error('Refusé.'));
  const open = (windowDocument = document) =>
    show(closing(1), { source: 'VevozudU', scope: 1, pnl: '', loadChart, windowDocument });
  return { dialog, storage, part, notes, says, open };
}

test('notes outlast a refused write and come back; what could not be read cannot be overwritten', async () => {
  const { storage, part, notes, says, open } = journal();
  open();
  // Opening writes the loading message at once, so an empty status can only mean that the stored
  // texts have been read.
  await says('');
  expect(part('chart-status').textContent).toBe(
    'Bougies indisponibles · exécutions affichées · Entrée introuvable · Refusé.',
  );
  notes.value = 'Trop tôt';
  storage.set.mockRejectedValueOnce(new Error());
  part('save').click();
  await says('Impossible d’enregistrer le journal. Réessaie.');
  // A refused write enables the button again and keeps the typed text, so a second click is
  // enough.
  part('save').click();
  await says('Journal enregistré.');
  part('close').click();
  storage.get.mockRejectedValueOnce(new Error());
  open();
  await says('Impossible de charger le journal enregistré.');
  expect(part('save')).toBeDisabled();
  // Save is disabled here, but so are the fields: this doesn't count as a write under way, and the
  // dialog may close.
  part('close').click();
  open();
  await expect.poll(() => notes.value).toBe('Trop tôt');
});

test('Escape asks every time before typed notes are dropped', async () => {
  const { dialog, notes, says, open } = journal();
  const confirm = vi.spyOn(window, 'confirm').mockReturnValue(false);
  open();
  await says('');
  await userEvent.type(notes, 'a');
  // One press isn't enough: repeated ones reach both the `cancel` and the `close` listener, and
  // each must ask exactly once.
  for (const times of [1, 2, 3]) {
    await userEvent.keyboard('{Escape}');
    await expect.poll(() => confirm.mock.calls.length).toBe(times);
    expect([dialog.open, notes.value]).toEqual([true, 'a']);
  }
  confirm.mockReturnValue(true);
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => dialog.open).toBe(false);
});

test.each(['', 'À garder'])(
  'when its window goes away with "%s" typed, it returns to the main page',
  async typed => {
    const { dialog, notes, says, open } = journal();
    const frame = document.body.appendChild(document.createElement('iframe'));
    open(frame.contentDocument!);
    await says('');
    notes.value = typed;
    // The listener runs before `dispatchEvent` returns, so the result is checked without polling.
    // Without typed text the dialog just closes; with it, it opens again as a modal.
    frame.contentWindow!.dispatchEvent(new Event('pagehide'));
    expect([dialog.ownerDocument === document, dialog.matches(':modal'), notes.value]).toEqual([
      true,
      !!typed,
      typed,
    ]);
  },
);
