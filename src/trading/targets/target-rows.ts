import { levelTags } from './distances';
import type { BracketLevel, LevelUnit } from './types';

const units: [LevelUnit, string][] = [
  ['points', 'Points'],
  ['ticks', 'Ticks'],
  ['percent', '%'],
  ['usd', '$ US'],
  ['price', 'Prix'],
];

/** The fields of one level in a dialog. */
export interface TargetRow {
  tag: string;
  input: HTMLInputElement;
  select: HTMLSelectElement;
  label: HTMLLabelElement;
  unitLabel: HTMLLabelElement;
}

/** Builds the rows of the six levels into a container. */
export function buildTargetRows(container: HTMLElement, allowPrice = false): TargetRow[] {
  const page = container.ownerDocument;
  const labelled = (text: string, field: HTMLElement) => {
    const label = page.createElement('label');
    label.append(text, field);
    return label;
  };
  container.classList.add('target-rows');
  return levelTags.map(tag => {
    const input = Object.assign(page.createElement('input'), { type: 'number', step: 'any' });
    input.inputMode = 'decimal';
    const select = page.createElement('select');
    for (const [unit, text] of units) if (allowPrice || unit !== 'price') select.add(new Option(text, unit));
    const label = labelled(`${tag} · ${allowPrice ? 'Distance / prix' : 'Distance'}`, input);
    const unitLabel = labelled(`${tag} · Unité`, select);
    container.append(label, unitLabel);
    return { tag, input, select, label, unitLabel };
  });
}

/** Shows levels in the rows; a row without one is empty and counts in `unit`. */
export function fillTargetRows(
  rows: readonly TargetRow[],
  levels: readonly BracketLevel[],
  unit: LevelUnit = 'points',
): void {
  for (const { tag, input, select } of rows) {
    const level = levels.find(level => level.tag === tag);
    input.value = level ? String(level.value) : '';
    select.value = level?.unit ?? unit;
  }
}

/** The levels of the rows that are filled. What a number field can't read looks empty: that level has NaN. */
export function readTargetRows(rows: readonly TargetRow[]): BracketLevel[] {
  return rows
    .filter(({ input }) => input.value !== '' || input.validity.badInput)
    .map(({ tag, input, select }) => ({ tag, value: input.valueAsNumber, unit: select.value as LevelUnit }));
}
