import { fieldsOf, isRecord } from '../../shell/values/records';
import type { TestRule } from '../../tables-alerts/conditions/types';
import { candleFilterFields, candleFilters } from './candle-filters';
import { type Control, fillField } from './controls';
import type { RuleEditor } from './rule-editor';

/** Where the strategy of the last successful run is kept. */
export const strategyKey = 'zirivezBacktestStrategy';

/** A strategy as it is stored: the texts of the form by field name, and its rules. */
export interface SavedBacktestStrategy {
  fields: Record<string, string[]>;
  entry: TestRule[];
  exit: TestRule[];
}

/** A filter that is switched off remembers its settings. */
const keptWhileOff = candleFilters.flatMap(candleFilterFields);

const storedControls = (form: HTMLFormElement) =>
  [...form.querySelectorAll<Control>('[name]:not([type="file"])')].filter(
    field => !field.closest('.condition-row'),
  );

const isBox = (field: Control): field is HTMLInputElement & { type: 'checkbox' } => field.type === 'checkbox';

/** The strategy that the form holds now. */
export function readStrategy(form: HTMLFormElement, rules: RuleEditor): SavedBacktestStrategy {
  const fields: SavedBacktestStrategy['fields'] = {};
  for (const field of storedControls(form)) {
    const { name, value } = field;
    if (isBox(field)) fields[name] = [...(fields[name] ?? []), ...(field.checked ? [value] : [])];
    else if (!field.disabled || keptWhileOff.includes(name)) fields[name] = [value];
  }
  return { fields, entry: rules.ruleValues('entry'), exit: rules.ruleValues('exit') };
}

/** Fills the fields that a stored record names. */
export function restoreFields(form: HTMLFormElement, stored: unknown): void {
  const fields = fieldsOf(fieldsOf(stored).fields);
  for (const field of storedControls(form)) {
    const values = fields[field.name];
    if (!Array.isArray(values)) continue;
    if (isBox(field)) field.checked = values.includes(field.value);
    else fillField(field, String(values[0] ?? ''));
  }
}

/** Rebuilds both lists of rules from a stored record. */
export function restoreRules(rules: RuleEditor, stored: unknown): void {
  for (const group of ['entry', 'exit'] as const) {
    const list = fieldsOf(stored)[group];
    rules.reset(group, Array.isArray(list) ? list.filter(isRecord) : []);
  }
}
