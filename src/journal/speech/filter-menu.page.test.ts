import { beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import { journalAudioSections } from '../arguments/audio-sections';
import markup from './dom.html?raw';
import { parseAudioSections, setupJournalAudioSelection } from './filter-menu';

beforeEach(() => {
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});

function setup() {
  let restore = (_: Record<string, unknown>) => {};
  const save = vi.fn();
  const selection = setupJournalAudioSelection({
    $,
    settings: { add: entry => void (restore = entry.restore), save },
    changed() {},
  });
  const count = () => $('market-chart-audio-options-count')!.textContent;
  const press = (id: string) => $(`market-chart-audio-options-${id}`)!.click();
  return {
    selection,
    save,
    count,
    press,
    restore: (stored: unknown) => restore({ marketAudioSections: stored }),
  };
}

test('all boxes of a way of reading are changed, and none of the others', () => {
  const { selection, count, press, save } = setup();
  expect(count()).toBe('(42/42)');
  selection.setMode('realtime');
  press('none');
  expect(count()).toBe('(0/23)');
  expect($('market-chart-audio-options-status')!.textContent).toBe('Aucune analyse sélectionnée.');
  expect(Object.keys(save.mock.lastCall![0].marketAudioSections)).toHaveLength(23);
  selection.setMode('arguments');
  expect(count()).toBe('(19/42)');
  expect([selection.includes('news'), selection.includes('macro')]).toEqual([false, true]);
});

test('a stored choice comes back, unless the trader has already made another', () => {
  const first = setup();
  first.restore({ fvg: false });
  expect(first.count()).toBe('(41/42)');
  expect(document.querySelector<HTMLInputElement>('[value="fvg"]')!.checked).toBe(false);
  document.querySelector<HTMLInputElement>('[value="fvg"]')!.click();
  first.restore({ fvg: false, rsi: false });
  expect(first.count()).toBe('(42/42)');
});

test('only sound choices are taken, and silence stays silence with a new section', () => {
  expect(parseAudioSections({ macro: false, other: false, fvg: 'non' })).toEqual({ macro: false });
  for (const stored of [undefined, 'macro', ['macro']]) expect(parseAudioSections(stored)).toBeUndefined();
  const older = journalAudioSections.filter(key => key !== 'swingFailure').map(key => [key, false]);
  expect(parseAudioSections(Object.fromEntries(older))).toHaveProperty('swingFailure', false);
  expect(parseAudioSections(Object.fromEntries(older.slice(1)))).not.toHaveProperty('swingFailure');
});
