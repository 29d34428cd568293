/*
 * Runs the audio filter menu on the real markup with settings kept in memory, and checks parsing
 * on its own. Clicks go through the page's buttons, and results are read from the count, the
 * status line, the boxes and the storage.
 */
import { beforeEach, expect, test } from 'vitest';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { journalAudioSections } from '../arguments/audio-sections';
import markup from './dom.html?raw';
import { parseAudioSections, setupJournalAudioSelection } from './filter-menu';

beforeEach(() => {
  // What stands inside a template element isn't part of the document, so the tags go and their
  // content stays to be looked up.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});

async function setup(stored?: object) {
  const area = createMemoryArea({ marketAudioSections: stored });
  const settings = createSettings(area);
  const selection = setupJournalAudioSelection({ $, settings, changed() {} });
  // Restored only after the menu has added its choice to the settings.
  await settings.restore();
  const count = () => $('market-chart-audio-options-count')!.textContent;
  const press = (id: string) => $(`market-chart-audio-options-${id}`)!.click();
  return { selection, area, count, press };
}

test('all boxes of a way of reading are changed, and none of the others', async () => {
  const { selection, count, press, area } = await setup();
  // Nothing is stored yet, and a section without an entry counts as read.
  expect(count()).toBe('(42/42)');
  selection.setMode('realtime');
  press('none');
  expect(count()).toBe('(0/23)');
  expect($('market-chart-audio-options-status')!.textContent).toBe('Aucune analyse sélectionnée.');
  const stored = async () => Object.keys((await area.get('marketAudioSections')).marketAudioSections ?? {});
  await expect.poll(stored).toHaveLength(23);
  selection.setMode('arguments');
  // The 23 sections switched off in realtime stay off here: 42 - 23 = 19.
  expect(count()).toBe('(19/42)');
  expect([selection.includes('news'), selection.includes('macro')]).toEqual([false, true]);
});

test('a stored choice comes back', async () => {
  const { count } = await setup({ fvg: false });
  expect(count()).toBe('(41/42)');
  expect(document.querySelector<HTMLInputElement>('[value="fvg"]')!.checked).toBe(false);
});

test('only sound choices are taken, and silence stays silence with a new section', () => {
  // An unknown key is dropped, and so is a value that isn't a boolean.
  expect(parseAudioSections({ macro: false, other: false, fvg: 'non' })).toEqual({ macro: false });
  for (const stored of [undefined, 'macro', ['macro']]) expect(parseAudioSections(stored)).toEqual({});
  const older = journalAudioSections.filter(key => key !== 'swingFailure').map(key => [key, false]);
  expect(parseAudioSections(Object.fromEntries(older))).toHaveProperty('swingFailure', false);
  // With one section left out, that one counts as read, so this is no full silence and nothing is
  // added.
  expect(parseAudioSections(Object.fromEntries(older.slice(1)))).not.toHaveProperty('swingFailure');
});
