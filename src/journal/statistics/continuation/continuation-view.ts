/*
 * Draws a collapsible section from each pass. Creating the view adds the outcome rows once, and
 * the function it gives back repaints them. Rows for averages are made at their first drawing and
 * then reused, while list entries are added or removed to match the trend lines. Drawing checks
 * for an empty reading, paints the title, and goes on to the details when the section is open.
 */
import type { Lookup } from '../../../shell/lookup';
import { makeElement } from '../../../shell/make-element';
import { paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import type { JournalLine } from '../../journal-line';
import { paintLine } from '../../journal-line';
import type { ChoiceLists } from '../../panel/choice-lists';
import type { JournalPass } from '../../pass/record';
import type { BiasStudy } from '../types';
import { continuationRows } from './continuation';
import {
  averageAges,
  continuationContext,
  continuationTitle,
  dipLine,
  keyLevelChoices,
  outcomeShares,
  trendLineAges,
} from './continuation-texts';

/** Adds a row that is headed by its name and gives back its cells. */
function addRow(body: HTMLElement, name: string, cells: number): HTMLElement[] {
  const page = body.ownerDocument;
  const added = Array.from({ length: cells }, () => makeElement(page, 'td'));
  body.append(makeElement(page, 'tr', {}, makeElement(page, 'th', { scope: 'row' }, name), ...added));
  return added;
}

/**
 * How long the trend has lasted, its key levels and how trends like it went on. Gives back what draws it from a pass;
 * while the section is closed that is its title alone.
 */
export function createContinuationView($: Lookup, lists: ChoiceLists): (pass: JournalPass) => void {
  const part = (name: string) => $(`market-continuation-${name}`)!;
  const section = $<HTMLDetailsElement>('market-continuation')!;
  const averages = new Map<number, HTMLElement[]>();
  // The cells stand in the order of `continuationRows`, because the shares are later painted by
  // index: the text at position 2 lands in the row of the third entry.
  const outcomes = continuationRows.map(({ label }) => addRow(part('results'), label, 1)[0]);
  let drawn: BiasStudy | undefined;

  function drawAverages(study: BiasStudy): void {
    // This compares the object itself, so a study changed in place would keep its old cells.
    if (drawn === study) return;
    drawn = study;
    for (const { period, cells } of averageAges(study)) {
      let places = averages.get(period);
      if (!places) averages.set(period, (places = addRow(part('averages'), String(period), cells.length)));
      for (const [index, { text, tone = '' }] of cells.entries()) {
        paintText(places[index], text);
        paintAttribute(places[index], 'data-text-tone', tone);
      }
    }
  }

  function drawTrendLines(lines: readonly JournalLine[]): void {
    const list = part('trendlines');
    // Entries leave or join at the end until the counts agree, so that each line finds an element
    // at its index: with 4 entries and 2 lines the last two go.
    while (list.childElementCount > lines.length) list.lastElementChild!.remove();
    while (list.childElementCount < lines.length) list.append(list.ownerDocument.createElement('li'));
    for (const [index, line] of lines.entries()) paintLine(list.children[index] as HTMLElement, line);
  }

  return ({ study: reading, market }) => {
    // A study without bars still counts as present when its row has a bar.
    const isEmpty = !reading || !(reading.row.bar || reading.study.bars.length);
    paintHidden(section, isEmpty);
    if (isEmpty) return;
    paintText(part('summary'), continuationTitle(reading));
    if (!section.open) return;
    const { study, results } = reading;
    paintText(part('context'), continuationContext(reading));
    lists.update(part('levels'), keyLevelChoices(reading, market));
    drawAverages(study);
    for (const [index, text] of outcomeShares(results).entries()) paintText(outcomes[index], text);
    drawTrendLines(trendLineAges(reading));
    paintLine(part('dip'), dipLine(reading));
  };
}
