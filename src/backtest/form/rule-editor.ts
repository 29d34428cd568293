/*
 * Keeps two lists of condition rows, for entries and exits, with the DOM as the only store:
 * `bindRule` builds a row from a saved rule, and `ruleValues` reads the rows back in their order
 * on the page. A change inside a row bubbles to the row, where `refreshRow` shows the fields that
 * its type reads and adapts their captions and limits. Hidden fields keep their values and are
 * read too, so a rule always has the same keys. Adding or removing a row renumbers its list.
 */
import { html, render } from 'lit-html';
import { fillTimeframeOptions } from '../../tables-alerts/alerts/timeframe-options';
import { longestAverage } from '../../tables-alerts/conditions/average';
import { conditionFields, conditionType } from '../../tables-alerts/conditions/catalog';
import { ruleTypes } from '../../tables-alerts/conditions/rule-types';
import { setupConditionFamily } from '../../tables-alerts/conditions/selects';
import type { TestRule } from '../../tables-alerts/conditions/types';
import { testFrames } from '../frames';
import { candleStages } from './candle-filters';
import { amount, type Control, choice, control, fillField, frameChoice, showField } from './controls';

/** The two lists of conditions of a strategy. */
export type RuleGroup = 'entry' | 'exit';

/** Writes and reads both lists. */
export interface RuleEditor {
  /** Adds a row, filled from a saved rule when given. */
  bindRule(group: RuleGroup, saved?: Partial<TestRule>): void;
  /** Replaces the rows of a list. */
  reset(group: RuleGroup, rules: readonly Partial<TestRule>[]): void;
  /**
   * Reads the rows from top to bottom, the order in which the conditions are combined.
   */
  ruleValues(group: RuleGroup): TestRule[];
}

/** Fields that every type has. */
const common = ['join', 'type', 'frame', 'bar'];
/**
 * Fields that `readRow` turns into numbers; the others stay text. The direction is among them, so
 * `'-1'` becomes -1.
 */
const numbers = ['direction', 'length', 'second', 'threshold'];
const period = { min: 1, max: longestAverage };
/**
 * Makes options whose stored value is also their label.
 */
const same = (...values: string[]) => values.map(value => [value, value] as const);
const entryTimings = Object.entries({
  next: 'Next Bar · entrée à l’ouverture de la bougie suivante',
  current: 'Current Bar · entrée sur la bougie en cours',
});
const signals = Object.entries({
  'new-high': 'New High',
  'new-low': 'New Low',
  'cross-up-open': 'Cross Up Open',
  'cross-down-open': 'Cross Down Open',
  'bullish-bar': 'Signal haussier · variation depuis l’ouverture',
});
/**
 * Keyed by the value of `bar`. Entry rows offer only `next` and `current`, so the text for
 * `previous` speaks of exits.
 */
const timingHints: Record<string, string> = {
  next: 'Next Bar : le signal est confirmé à la clôture ; l’entrée utilise l’ouverture de la bougie suivante du timeframe choisi.',
  current:
    'Current Bar : entrée dès que la condition devient vraie avec les données connues dans la bougie en cours.',
  previous: 'La condition de sortie est évaluée sur la dernière bougie clôturée.',
};

/**
 * The family select has no `name`, which keeps it out of `fieldsOf` and so out of the saved rule.
 * The captions of `length` and `threshold` are empty here because `refreshRow` writes them.
 */
const ruleMarkup = (group: RuleGroup) => [
  html`<header><strong></strong><button type="button">Retirer</button></header>`,
  choice('join', 'Combiner avec la précédente', Object.entries({ and: 'ET', or: 'OU' })),
  html`<label>Famille d’indicateurs<select data-family></select></label>`,
  choice('type', 'Condition', ruleTypes),
  frameChoice('frame', 'Timeframe'),
  group === 'entry'
    ? choice('bar', 'Moment de l’entrée', entryTimings)
    : choice('bar', 'Bougie du signal', candleStages),
  choice('direction', 'Signal', [
    ['1', 'Haussier / au-dessus'],
    ['-1', 'Baissier / en dessous'],
  ]),
  choice('signal', 'Signal', signals),
  choice('measure', 'Mesure', Object.entries({ points: 'Points', percent: '%' })),
  choice('comparison', 'Comparaison', Object.entries({ minimum: '≥ seuil', maximum: '≤ seuil' })),
  choice('level', 'Niveau du canal', Object.entries({ middle: 'Médiane', top: 'Haut', bottom: 'Bas' })),
  choice('family', 'Moyenne 1', same('SMA', 'EMA')),
  choice('otherFamily', 'Moyenne 2', same('SMA', 'EMA')),
  amount('length', '', 20, period),
  amount('second', 'Période 2', 50, period),
  amount('threshold', '', 1.5),
  choice('structure', 'Structure', same('HH', 'HL', 'LL', 'LH')),
  html`<p class="detail"></p>`,
];

const fieldsOf = (row: Element) => [...row.querySelectorAll<Control>('[name]')];

function technicalHint(type: string): string {
  if (type === 'support')
    return 'Le support ou la résistance doit avoir le nombre de tests choisi, dans la tolérance indiquée.';
  return ['mode', 'poc', 'vwap'].includes(type)
    ? 'Le prix doit franchir le niveau dans le sens choisi. Ce niveau exige les données de prix ou de volume correspondantes.'
    : '';
}

/** Shows what the row's type reads, under the names that it has there. */
function refreshRow(row: Element): void {
  const [type, signal, bar] = ['type', 'signal', 'bar'].map(name => control(row, name).value);
  const shown: string[] = conditionFields({ type, signal });
  // Disabling takes the hidden fields out of the browser's validation, so a value the user can't
  // see never blocks the form. `readRow` still finds them, as it queries the row instead of using
  // form data.
  for (const field of fieldsOf(row).filter(({ name }) => !common.includes(name))) {
    field.disabled = !shown.includes(field.name);
    showField(field, !field.disabled);
  }
  const isRise = type === 'signal' && signal === 'bullish-bar';
  const countsTests = conditionType(type)?.countsTests;
  const [threshold, length] = [control(row, 'threshold'), control(row, 'length')];
  // For a type that counts tests, the same two fields change meaning: the threshold becomes a
  // tolerance in ticks and the length a number of tests, at least 2.
  const usualCaption = countsTests ? 'Tolérance (ticks)' : 'Seuil / ratio';
  threshold.previousElementSibling!.textContent = isRise ? 'Hausse minimale' : usualCaption;
  // An empty `min` lifts the limit again after the type has changed.
  threshold.min = isRise ? '0' : '';
  threshold.step = isRise ? 'any' : '0.01';
  length.previousElementSibling!.textContent = countsTests ? 'Nombre de tests' : 'Période / fenêtre';
  length.min = countsTests ? '2' : '1';
  row.querySelector('p')!.textContent = `${timingHints[bar]} ${technicalHint(type)}`.trim();
}

/**
 * Fields that `values` doesn't name keep what they hold, so a partial rule only overrides the
 * defaults.
 */
function fillRow(row: Element, values: Record<string, unknown>): void {
  for (const field of fieldsOf(row)) if (field.name in values) fillField(field, String(values[field.name]));
}

function createRow(group: RuleGroup, saved: Partial<TestRule>): HTMLElement {
  const row = document.createElement('div');
  row.className = 'condition-row';
  render(ruleMarkup(group), row);
  fillRow(row, saved);
  const type = control<HTMLSelectElement>(row, 'type');
  fillTimeframeOptions(
    control<HTMLSelectElement>(row, 'frame'),
    testFrames.map(([key, label]) => ({ key, label })),
  );
  // Comes after the row is filled, so the family select is set up with the saved type already in
  // place.
  setupConditionFamily(row.querySelector('[data-family]')!, type, ruleTypes);
  // This listener sits on the select itself, so it runs before the one on the row: the new type's
  // defaults are in place when `refreshRow` reads the fields. A change to `signal` leaves the
  // values alone. Saved values aren't overwritten on loading, because filling happens before this
  // listener exists.
  type.addEventListener('change', () => {
    if (type.value !== 'signal') fillRow(row, conditionType(type.value)?.defaults ?? {});
  });
  row.addEventListener('change', () => refreshRow(row));
  // Needed once by hand, as a new row hasn't yet had a change event.
  refreshRow(row);
  return row;
}

/**
 * Relies on field names being the keys of a rule. An emptied number field reads as 0.
 */
function readRow(row: Element): TestRule {
  const values = fieldsOf(row).map(({ name, value }) => [
    name,
    numbers.includes(name) ? Number(value) : value,
  ]);
  return Object.fromEntries(values);
}

/** Builds the editor inside the two containers. */
export function createRuleEditor(lists: Record<RuleGroup, HTMLElement>): RuleEditor {
  function numberRules(group: RuleGroup): void {
    [...lists[group].children].forEach((row, index) => {
      row.querySelector('strong')!.textContent =
        `${group === 'entry' ? 'Entrée' : 'Sortie'} · Condition ${index + 1}`;
      // The first condition has nothing to combine with. Its `join` is only hidden, so the value
      // survives and shows again if a row comes before it.
      showField(control(row, 'join'), index > 0);
    });
  }

  function bindRule(group: RuleGroup, saved: Partial<TestRule> = {}): void {
    const row = createRow(group, saved);
    row.querySelector('button')!.addEventListener('click', () => {
      row.remove();
      numberRules(group);
    });
    lists[group].append(row);
    numberRules(group);
  }

  return {
    bindRule,
    // An empty array leaves the list without rows.
    reset(group, rules) {
      lists[group].replaceChildren();
      for (const rule of rules) bindRule(group, rule);
    },
    ruleValues: group => [...lists[group].children].map(readRow),
  };
}
