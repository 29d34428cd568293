/*
 * Drives the targets dialog on its real markup, with a storage in memory. `openDialog` builds
 * page, settings and store; the tests then type, apply and call `update` as a pass would, and read
 * back fields, texts and storage. Replacing `shown.contract` plays the change to another
 * instrument, which the dialog notices at the next update or save.
 */
import { expect, test, vi } from 'vitest';
import type { Contract } from '../../../feeds/types';
import { $ } from '../../../shell/lookup';
import { createSettings } from '../../../shell/settings';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import markup from '../dom.html?raw';
import { setupJournalTargets } from './targets-dialog';

const contract = (id: string) => ({ id, name: `${id}H6`, tickSize: 0.25, tickValue: 0.5 }) as Contract;
const key = (id: string) => `marketJournalTargetsV1:${id}`;
const field = (name: string) => $<HTMLInputElement>(`market-tp-sl-${name}`)!;
const text = (name: string) => field(name).textContent;

function type(name: string, value: string): void {
  field(name).value = value;
  // Setting `value` from code fires no event, yet the dialog marks edits and clears errors on
  // input. The event has to bubble because the listener is on the form.
  field(name).dispatchEvent(new Event('input', { bubbles: true }));
}

function openDialog(stored: Record<string, unknown> = {}) {
  // The content of a template element isn't part of the document, so the tags are removed to let
  // the lookup find the dialog.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  // The contract sits in an object so that the function handed over below sees a later
  // replacement.
  const shown = { contract: contract('MNQ') };
  const storage = createMemoryArea(stored);
  const changed = vi.fn();
  const refresh = vi.fn();
  const targets = setupJournalTargets({
    $,
    settings: createSettings(storage),
    contract: () => shown.contract,
    refresh,
    changed,
  });
  const update = () => targets.update(shown.contract, 1.5, undefined);
  return { targets, shown, storage, changed, update };
}

test('targets are read for each instrument, edited and kept', async () => {
  // The short target of -1 is refused on reading, so only the long one arrives.
  const { targets, shown, storage, changed, update } = openDialog({
    [key('MNQ')]: { long: { value: 12.5, unit: 'points' }, short: { value: -1, unit: 'points' } },
  });
  // The first question gets an empty answer and starts the reading; `changed` then tells that
  // stored targets are there.
  expect(targets.settingsFor(shown.contract)).toEqual({});
  await vi.waitFor(() => expect(changed).toHaveBeenCalledOnce());
  expect(targets.settingsFor(shown.contract)).toEqual({ long: { value: 12.5, unit: 'points' } });

  field('button').click();
  update();
  expect([field('long').value, field('button').dataset.custom]).toEqual(['12,5', 'true']);
  expect([text('context'), text('short-result')]).toEqual(['MNQH6 · R/R visé 1,5:1', 'TP automatique']);

  // An empty field is valid and means automatic, but the -3 stops the whole apply, so the cleared
  // long target isn't applied yet either.
  type('long', '');
  type('short', '-3');
  field('apply').click();
  expect(field('short').validationMessage).toBe('Saisis un TP Short positif.');
  // The space and the decimal comma are both accepted: the text is read as 1000.5.
  type('short', '1 000,5');
  update();
  expect([text('status'), text('long-result')]).toEqual(['Modifications à appliquer.', '']);
  field('apply').click();
  const applied = { short: { value: 1000.5, unit: 'points' } };
  expect([targets.settingsFor(shown.contract), text('status')]).toEqual([applied, 'Cibles appliquées.']);
  // The targets hold before they are stored, hence the wait for the storage.
  await vi.waitFor(async () => expect((await storage.get(key('MNQ')))[key('MNQ')]).toEqual(applied));
});

test('another instrument closes the fields, and a refused storage is said', async () => {
  const { targets, shown, storage, update } = openDialog();
  // Only writing fails here; the dialog still reads its empty storage.
  vi.spyOn(storage, 'set').mockRejectedValue(new Error('full'));
  field('button').click();
  type('long', '8');
  field('apply').click();
  await vi.waitFor(() =>
    expect(text('status')).toBe('Cibles appliquées pour cette session. Sauvegarde locale indisponible.'),
  );
  shown.contract = contract('MES');
  update();
  expect(text('status')).toMatch(/^Instrument changé/);
  expect([$<HTMLButtonElement>('market-tp-sl-apply')!.disabled, text('long-result')]).toEqual([true, '']);
  // The failed write doesn't undo the choice: the first instrument keeps its 8 for the session,
  // and the second gets none of it.
  expect([targets.settingsFor(contract('MNQ')).long?.value, targets.settingsFor(shown.contract)]).toEqual([
    8,
    {},
  ]);
});
