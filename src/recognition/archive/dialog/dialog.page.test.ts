import { expect, test, vi } from 'vitest';
import { $ } from '../../../shell/lookup';
import type { ArchiveProgress, ArchiveState } from '../client';
import { setupNqArchive } from './dialog';
import markup from './dom.html?raw';

test('the trader imports a file and sees which archive is active', async () => {
  // Content inside a template element is inert and not found by a lookup in the document, so the
  // tags are removed and their content kept.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  let state: ArchiveState = { source: 'integrated', name: '', revision: 0, ready: false, pending: true };
  let finish: (error?: Error) => void = () => {};
  let progress: (now: ArchiveProgress) => void = () => {};
  const startHistoricalPot = vi.fn();
  const importHistoricalNq = vi.fn((_file, _zone, options) => {
    progress = options.progress;
    return new Promise<ArchiveState>((resolve, reject) => {
      finish = error => (error ? reject(error) : resolve(state));
    });
  });
  setupNqArchive($, {
    startHistoricalPot,
    historicalNqArchive: () => state,
    historicalPotStatus: () => 'Chargement…',
    importHistoricalNq,
    restoreBuiltInHistoricalNq: vi.fn(),
  });

  $('open-nq-archive')!.click();
  $('open-nq-archive')!.click();
  // Opening twice must not subscribe twice.
  expect(startHistoricalPot).toHaveBeenCalledOnce();
  expect($('nq-archive-active')!.textContent).toBe('Chargement…');

  const files = $<HTMLInputElement>('nq-archive-file')!;
  const submit = $<HTMLButtonElement>('nq-archive-import')!;
  const bar = $<HTMLProgressElement>('nq-archive-progress')!;
  const message = $('nq-archive-message')!;
  const choose = () => {
    const chosen = new DataTransfer();
    chosen.items.add(new File(['x'], 'nq.csv'));
    files.files = chosen.files;
    submit.click();
  };
  choose();
  // A position of -1 means the bar has no value and shows activity without an amount.
  expect([submit.disabled, bar.hidden, bar.position]).toEqual([true, false, -1]);
  progress({ phase: 'read', message: 'Lecture', percent: 130 });
  // 130 percent is held to the bar's maximum of 100.
  expect([message.textContent, bar.value]).toEqual(['Lecture', 100]);
  progress({ phase: 'index', message: 'Indexation' });
  expect(bar.position).toBe(-1);
  finish(new Error('Trie le fichier.'));
  await vi.waitFor(() => expect(message.textContent).toBe('Trie le fichier.'));
  // After a failure the chosen file stays, ready for another try.
  expect([submit.disabled, bar.hidden, files.files!.length]).toEqual([false, true, 1]);

  choose();
  // Set before finish runs, because the promise resolves with whatever state holds at that moment.
  state = {
    source: 'imported',
    name: 'nq.csv',
    revision: 1,
    ready: true,
    pending: false,
    start: '2025-01-02T14:30:00Z',
    end: '2025-03-04T21:59:00Z',
    count: 52_107,
    ignored: 4,
    sessionOdds: 'pending',
  };
  finish();
  await vi.waitFor(() =>
    expect(message.textContent).toBe(
      'Archive importée et active. 4 ligne(s) ignorée(s) : ce ne sont pas des bougies.',
    ),
  );
  expect(files.files).toHaveLength(0);
  // The dots stand for separators that depend on the locale data. 14:30Z and 21:59Z in winter are
  // 9:30 and 16:59 in New York.
  expect($('nq-archive-active')!.textContent).toMatch(
    /^nq\.csv · 52.107 bougies d’une minute · du 2 janv\. 2025.* 0?9 h 30 au 4 mars 2025.* 16 h 59, heure de New York\.$/,
  );
  expect($('nq-archive-session-status')!.textContent).toMatch(/^Recalcul/);
});
