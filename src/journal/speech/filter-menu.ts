/*
 * Builds a menu of checkboxes that decides which journal sections are read aloud, and keeps that
 * choice in the settings. A click on a box or on the all and none buttons goes through choose()
 * into the shared choice, whose change redraws the menu and tells the panel. The way of reading
 * only limits which boxes are offered and counted; the choice itself is one for all modes. A
 * section without an entry is read, so only an explicit false silences it.
 */
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { fieldsOf } from '../../shell/values/records';
import { journalAudioGroups, journalAudioSections, journalSectionInMode } from '../arguments/audio-sections';
import type { ReadingMode } from './types';

/** Younger than some stored choices. */
const laterSection = 'swingFailure';

/** Which sections are read, by key; one that isn't named is read. */
type Sections = Record<string, boolean>;

/** The trader's choice of what the journal reads. */
export interface JournalAudioSelection {
  includes(section: string): boolean;
  /** Shows the sections of a way of reading; all of them without one. */
  setMode(mode: ReadingMode | undefined): void;
}

/** What the choice needs of the panel. */
export interface AudioSelectionNeeds {
  $: Lookup;
  settings: Pick<Settings, 'add' | 'save'>;
  changed(): void;
}

/** A stored choice without what is no choice. */
export function parseAudioSections(stored: unknown): Sections {
  const values = fieldsOf(stored);
  // Only own boolean entries count, so an inherited name or a text such as 'non' is left out and
  // the section falls back to being read.
  const isChosen = (key: string) => Object.hasOwn(values, key) && typeof values[key] === 'boolean';
  const sections: Sections = Object.fromEntries(
    journalAudioSections.filter(isChosen).map(key => [key, values[key] as boolean]),
  );
  const others = journalAudioSections.filter(key => key !== laterSection);
  // Who wanted to hear nothing still wants to hear nothing.
  if (!(laterSection in sections) && others.every(key => sections[key] === false))
    sections[laterSection] = false;
  return sections;
}

/** The menu "Filtres audio" with the choice that it keeps. */
export function setupJournalAudioSelection(needs: AudioSelectionNeeds): JournalAudioSelection {
  const { $, settings, changed } = needs;
  const menu = $<HTMLDetailsElement>('market-chart-audio-options')!;
  const title = $('market-chart-audio-options-title')!;
  const boxes = new Map<string, HTMLInputElement>();
  const sections = createSharedChoice(settings, {
    name: 'audio sections',
    key: 'marketAudioSections',
    parse: parseAudioSections,
    // The bare changed() inside is the caller's callback from needs, not this method, so it
    // doesn't call itself. Drawing comes first, so the menu is up to date when the panel reacts.
    changed() {
      draw();
      changed();
    },
  });
  let mode: ReadingMode | undefined;
  const includes = (section: string) => sections.value[section] !== false;
  const offered = () => journalAudioSections.filter(key => journalSectionInMode(key, mode));

  function draw(): void {
    const shown = offered();
    for (const [key, box] of boxes) {
      box.checked = includes(key);
      // The whole row is hidden, label included; a hidden box keeps its state, since includes()
      // doesn't depend on the mode.
      box.parentElement!.hidden = !shown.includes(key);
    }
    // Must follow the loop over the boxes: a group disappears when none of its rows is left
    // visible.
    for (const group of menu.querySelectorAll('fieldset'))
      group.hidden = !group.querySelector('label:not([hidden])');
    const count = shown.filter(includes).length;
    const s = count > 1 ? 's' : '';
    paintText($('market-chart-audio-options-count')!, `(${count}/${shown.length})`);
    const text = `${count} type${s} d’analyse sélectionné${s}.`;
    paintText($('market-chart-audio-options-status')!, count ? text : 'Aucune analyse sélectionnée.');
  }

  // Merges into a copy, so entries of sections that the present mode doesn't offer stay untouched.
  const choose = (keys: readonly string[], isRead: boolean) =>
    sections.change({ ...sections.value, ...Object.fromEntries(keys.map(key => [key, isRead])) });

  for (const group of journalAudioGroups) {
    const field = document.createElement('fieldset');
    field.append(Object.assign(document.createElement('legend'), { textContent: group.title }));
    for (const { key, label } of group.sections) {
      const box = Object.assign(document.createElement('input'), { type: 'checkbox', value: key });
      box.addEventListener('change', () => choose([key], box.checked));
      boxes.set(key, box);
      const row = document.createElement('label');
      row.append(box, label);
      field.append(row);
    }
    $('market-chart-audio-options-list')!.append(field);
  }
  // offered() is asked at the click, not now, so the button acts on the mode of that moment.
  $('market-chart-audio-options-all')!.addEventListener('click', () => choose(offered(), true));
  $('market-chart-audio-options-none')!.addEventListener('click', () => choose(offered(), false));
  document.addEventListener('pointerdown', ({ target }) => {
    if (menu.open && !menu.contains(target as Node)) menu.open = false;
  });
  menu.addEventListener('keydown', event => {
    // With the menu closed, Escape passes on to whoever else listens. With it open, the key closes
    // this menu only, and focus goes to the title because the focused box vanishes.
    if (event.key !== 'Escape' || !menu.open) return;
    event.preventDefault();
    event.stopPropagation();
    menu.open = false;
    title.focus();
  });
  draw();

  return {
    includes,
    // Changes what is shown, not what is chosen, so nothing is saved and the panel isn't told.
    setMode(next) {
      if (next === mode) return;
      mode = next;
      draw();
    },
  };
}
