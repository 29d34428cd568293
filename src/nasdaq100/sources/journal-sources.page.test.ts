/*
 * Checks that a stored queue stays still while its dialog is closed, although the section inside
 * is already open, and goes on once the dialog is shown.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { companySourceKey } from '../../providers/fundamentals/stored-records';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import markup from '../dom.html?raw';
import { setupJournalSources } from './journal-sources';
import type { CompanySource } from './source';

afterEach(() => vi.unstubAllGlobals());

test('what waits goes on whenever the dialog around the open section is opened again', async () => {
  const waiting = { provider: 'eodhd', rate: 60, pending: ['AAPL', 'MSFT'] };
  vi.stubGlobal('chrome', {
    storage: { local: createMemoryArea({ [companySourceKey]: waiting }), session: createMemoryArea() },
  });
  // The content of a template element is inert and cannot be found by lookup, so the tags are
  // stripped to make the markup live.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  const dialog = $<HTMLDialogElement>('nasdaq100-dialog')!;
  const section = $<HTMLDetailsElement>('journal-fundamental-sources')!;
  section.hidden = false;
  section.open = true;
  const asked: string[] = [];
  // A pace of 1 ms replaces the stored rate, which would put a second between the two symbols.
  const eodhd: CompanySource = {
    label: 'EODHD',
    hint: '',
    gateKey: 'gate',
    pace: 1,
    open: async () => {},
    async read({ symbol }) {
      asked.push(symbol);
      const values = { pe: 30 };
      return { schema: 1, symbol, source: 'EODHD', fetchedAt: Date.now(), values } as never;
    },
  };
  setupJournalSources(section, () => ({ eodhd }));
  // Gives the restore time to finish, so that the empty list is not just a matter of timing.
  await new Promise(done => setTimeout(done, 300));
  expect(asked).toEqual([]);
  dialog.showModal();
  await expect.poll(() => asked).toEqual(['AAPL', 'MSFT']);
});
