/*
 * Draws the same two levels in two places, as a choice list in the journal and as a button over
 * the chart, and keeps them in step at each pass. Each place remembers the key of its latest
 * choice for the click on the button.
 */
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { JournalPass } from '../pass/record';
import type { ChoiceLists } from './choice-lists';
import { levelLines } from './level-lines';

/**
 * The indicative stop and target in the journal and over the chart, where a click presses the journal's own argument.
 * Gives back what draws them from a pass.
 */
export function createLevelsView($: Lookup, lists: ChoiceLists): (pass: JournalPass) => void {
  const places = (['stop', 'target'] as const).map(name => {
    const place = {
      name,
      list: $(`market-outlook-${name}`)!,
      copy: $<HTMLButtonElement>(`chart-journal-${name}`)!,
      fields: [$(`market-outlook-${name}-field`)!, $(`chart-journal-${name}-field`)!],
      key: '',
    };
    // The key is read at the click, not when the listener is added, so it is that of the last
    // drawn pass.
    place.copy.addEventListener('click', () => lists.toggle(place.list, place.key));
    return place;
  });
  return pass => {
    const lines = levelLines(pass);
    for (const place of places) {
      const { name, list, copy, fields } = place;
      for (const field of fields) paintHidden(field, !lines);
      if (!lines) continue;
      const { choice, title } = lines[name];
      place.key = choice.key;
      lists.update(list, [choice]);
      paintText(copy, choice.text ?? '');
      for (const element of [list, copy]) paintAttribute(element, 'title', title);
      // Must follow `lists.update`, since the copy can be pressed only while the list's first
      // element is a button.
      const isPlain = list.firstElementChild?.tagName !== 'BUTTON';
      if (copy.disabled !== isPlain) copy.disabled = isPlain;
    }
  };
}
