/*
 * Builds the rows in which alert conditions are written, and turns them back into plain condition
 * objects. A row creates the controls for all fields at once; the chosen type then decides which
 * are shown and enabled, and reading skips the disabled ones. The catalog supplies types, defaults
 * and limits, while the table of field views supplies captions and choices. The list of rows and
 * the elements in the container change together, and after a change the rows are numbered again.
 */
import { candlestickTypes } from '../../chart/detectors/candlestick-patterns';
import { chartPatternTypes } from '../../chart/detectors/chart-pattern-analysis';
import { frames } from '../../market-time/time/frames';
import { fillTimeframeOptions } from '../alerts/timeframe-options';
import { alertConditionChoices, barSignals, conditionFields, conditionType } from './catalog';
import { setupConditionFamily } from './selects';
import type { AlertCondition } from './types';

/** Writes and reads a list of conditions. */
export interface ConditionEditor {
  /** Adds a condition, filled from a saved one when given. */
  append(saved?: AlertCondition): void;
  /** Replaces all conditions. */
  reset(conditions?: readonly AlertCondition[]): void;
  read(): AlertCondition[];
}

/**
 * `first` is the value that a number field starts with. `name` is both the key in the condition
 * and the key under which a row finds its control.
 */
interface FieldView {
  name: keyof AlertCondition;
  label: string;
  /** What a select offers, as value and label; a field without choices takes a number. */
  choices?: readonly (readonly [value: string, label: string])[];
  first?: number;
}

const every = ['all', 'Toutes les figures'] as const;
const same = (...values: string[]) => values.map(value => [value, value] as const);
/**
 * Must stay the third choice of the direction field, because a row picks this option out by its
 * position.
 */
const neutral = ['0', 'Les deux sens / neutre'] as const;

const joinView: FieldView = {
  name: 'join',
  label: 'Combiner avec',
  choices: [
    ['and', 'ET'],
    ['or', 'OU'],
  ],
};

/** The fields that depend on the type, in the order in which they stand. */
const fieldViews: readonly FieldView[] = [
  {
    name: 'direction',
    label: 'Signal',
    choices: [['1', 'Haussier / au-dessus'], ['-1', 'Baissier / en dessous'], neutral],
  },
  {
    name: 'event',
    label: 'Événement',
    choices: [
      ['touch', 'Retour / niveau atteint'],
      ['created', 'Formation / nouveau niveau'],
    ],
  },
  {
    name: 'level',
    label: 'Ligne du canal',
    choices: [
      ['middle', 'Milieu'],
      ['top', 'Haut'],
      ['bottom', 'Bas'],
    ],
  },
  { name: 'pattern', label: 'Figure chartiste', choices: [every, ...same(...chartPatternTypes)] },
  {
    name: 'candlePattern',
    label: 'Chandelier japonais',
    choices: [every, ...candlestickTypes.map(({ id, name }) => [id, name] as const)],
  },
  {
    name: 'divergence',
    label: 'Divergence RSI',
    choices: [
      ['regular', 'Divergence régulière'],
      ['non-confirmation', 'Prix non confirmé par le RSI'],
    ],
  },
  {
    name: 'signal',
    label: 'Signal de bougie',
    choices: barSignals.map(({ key, label }) => [key, label] as const),
  },
  { name: 'family', label: 'Moyenne 1', choices: same('SMA', 'EMA') },
  { name: 'otherFamily', label: 'Moyenne 2', choices: same('SMA', 'EMA') },
  { name: 'length', label: 'Période', first: 20 },
  { name: 'second', label: 'Période 2', first: 50 },
  { name: 'structure', label: 'Structure', choices: same('HH', 'HL', 'LH', 'LL') },
  {
    name: 'comparison',
    label: 'Comparaison',
    choices: [
      ['minimum', 'Au moins (≥)'],
      ['maximum', 'Au plus (≤)'],
    ],
  },
  {
    name: 'measure',
    label: 'Mesure',
    choices: [
      ['points', 'Points'],
      ['percent', '%'],
    ],
  },
  { name: 'threshold', label: 'Seuil', first: 1.5 },
];

const longestPeriod = 400;
const firstFrame = '5m';
/**
 * Controls hold strings. The fields named here are turned into numbers when read, including
 * `direction`, which is a select with the values "1", "-1" and "0".
 */
const numbers: readonly string[] = ['direction', 'length', 'second', 'threshold'];

interface Field {
  label: HTMLLabelElement;
  caption: HTMLSpanElement;
  control: HTMLInputElement | HTMLSelectElement;
}

interface Row {
  element: HTMLElement;
  read(): AlertCondition;
  /** Says which condition of the list it is, and whether it may be removed. */
  place(index: number, removable: boolean): void;
}

function createField(caption: string, control: Field['control']): Field {
  const label = document.createElement('label');
  const text = document.createElement('span');
  text.textContent = caption;
  // Browsers would bring back what was typed here before, for another condition.
  control.autocomplete = 'off';
  label.append(text, control);
  return { label, caption: text, control };
}

function createSelect(choices: FieldView['choices'] = []): HTMLSelectElement {
  const select = document.createElement('select');
  select.append(...choices.map(([value, label]) => new Option(label, value)));
  return select;
}

function createNumber({ name, first }: FieldView): HTMLInputElement {
  const input = document.createElement('input');
  input.type = 'number';
  input.value = String(first);
  input.step = name === 'threshold' ? 'any' : '1';
  // Periods run in whole steps from 1 to 400. The threshold takes decimals, and its limits depend
  // on the type, so `refresh` sets them.
  if (name !== 'threshold') [input.min, input.max] = ['1', String(longestPeriod)];
  return input;
}

/**
 * Builds one row. The order matters: fill the selects, put in the values while the neutral option
 * is still there, then call `refresh` to fit the fields to the type.
 */
function createRow(saved: AlertCondition | undefined, defaultDirection: 1 | -1, remove: () => void): Row {
  const family = createSelect();
  const type = createSelect();
  const frame = createSelect();
  setupConditionFamily(family, type, alertConditionChoices);
  fillTimeframeOptions(frame, frames);

  const join = createField(joinView.label, createSelect(joinView.choices));
  // The fields that come and go with the type. Join, type and timeframe are kept out of this map,
  // so `refresh` never hides or disables them.
  const special = new Map(
    fieldViews.map(view => [
      view.name,
      createField(view.label, view.choices ? createSelect(view.choices) : createNumber(view)),
    ]),
  );
  // The order here is the order on the page, and the keys are those of the stored condition.
  const fields = new Map<string, Field>([
    ['join', join],
    ['type', createField('Condition', type)],
    ['frame', createField('Timeframe', frame)],
    ...special,
  ]);
  const [direction, length, threshold, signal] = (
    ['direction', 'length', 'threshold', 'signal'] as const
  ).map(name => special.get(name)!);
  // Held on to because `refresh` takes the option out of the select and puts it back later.
  const neutralOption = (direction.control as HTMLSelectElement).options[2];

  /** Shows the fields of the chosen type. */
  function refresh(): void {
    // An unknown type yields an empty object, which means no neutral side, no limits and the usual
    // captions.
    const { countsTests, bounds, neutral: isNeutral } = conditionType(type.value) ?? {};
    const shown = conditionFields({ type: type.value, signal: signal.control.value });
    for (const [name, { label, control }] of special) {
      const isShown = shown.some(field => field === name);
      // `disabled` does more than hide: `read` leaves disabled controls out, so a value that the
      // type doesn't use is not stored.
      label.hidden = control.disabled = !isShown;
      // A form that checks its fields then refuses an emptied number, which `read` would otherwise
      // turn into 0.
      control.required = isShown;
    }
    if (isNeutral) direction.control.append(neutralOption);
    else {
      // Done before the option is removed. Otherwise the browser would fall back to the first
      // choice, the bullish one, even in an editor whose default is -1.
      if (neutralOption.selected) direction.control.value = String(defaultDirection);
      neutralOption.remove();
    }
    length.caption.textContent = countsTests ? 'Nombre de tests' : 'Période';
    threshold.caption.textContent = countsTests ? 'Tolérance (ticks)' : 'Seuil';
    // A count of tests starts at 2, a period at 1.
    (length.control as HTMLInputElement).min = countsTests ? '2' : '1';
    const limits = threshold.control as HTMLInputElement;
    // An empty string means no limit, and clears the one left by the type chosen before.
    limits.min = String(bounds?.min ?? '');
    limits.max = String(bounds?.max ?? '');
  }

  // Runs when a type is picked, not when a saved condition is filled in, as values set by script
  // fire no event. The length falls back to 20 when the type names none, while the threshold keeps
  // its value.
  type.addEventListener('change', () => {
    const { defaults, neutral: isNeutral } = conditionType(type.value) ?? {};
    if (defaults?.threshold !== undefined) threshold.control.value = String(defaults.threshold);
    length.control.value = String(defaults?.length ?? 20);
    refresh();
    // Comes after `refresh`, which has just put the neutral option back; before that the select
    // might have no option with this value.
    if (isNeutral) direction.control.value = neutral[0];
  });
  // The chosen signal also decides which fields are shown, the threshold for example.
  signal.control.addEventListener('change', refresh);

  const { countsTests, defaults } = conditionType(saved?.type ?? '') ?? {};
  // Later spreads win: general defaults, then those of a type that counts tests, then the saved
  // condition. The defaults fill what such a condition lacks, since the starting values of 20 and
  // 1.5 are meant for periods and thresholds.
  const values = {
    type: alertConditionChoices[0][0],
    frame: firstFrame,
    direction: defaultDirection,
    ...(countsTests && defaults),
    ...saved,
  };
  for (const [name, value] of Object.entries(values)) {
    const field = fields.get(name);
    // A saved key without a control is passed over, and so is missing when the row is read back.
    if (field) field.control.value = String(value);
  }
  // Fits the fields to the saved type and signal. A saved direction of 0 on a type without a
  // neutral side becomes the default direction here.
  refresh();

  const title = document.createElement('strong');
  const button = document.createElement('button');
  button.type = 'button';
  button.textContent = 'Retirer';
  button.addEventListener('click', remove);
  const header = document.createElement('header');
  header.append(title, button);
  const element = document.createElement('div');
  element.className = 'condition-row fields';
  const labels = [...fields.values()].map(({ label }) => label);
  // Index 1 is the type field, as long as the family has not been inserted yet. The next line puts
  // the family between join and type; it is not in `fields`, so it is never stored.
  labels[1].className = 'condition-type';
  labels.splice(1, 0, createField('Famille d’indicateurs', family).label);
  element.append(header, ...labels);

  return {
    element,
    read() {
      const row: Record<string, string | number> = {};
      for (const [name, { control }] of fields)
        if (!control.disabled) row[name] = numbers.includes(name) ? Number(control.value) : control.value;
      return row as unknown as AlertCondition;
    },
    place(index, removable) {
      title.textContent = `Condition ${index + 1}`;
      button.setAttribute('aria-label', `Retirer la condition ${index + 1}`);
      button.disabled = !removable;
      // The first condition has nothing to combine with. Its join is hidden but not disabled, so
      // it is still read and stored, with "and" as the value of a new row.
      join.label.hidden = index === 0;
    },
  };
}

/**
 * Builds the editor of a list of conditions inside `rows`. A container marked `data-required` always keeps one. New
 * conditions look for `defaultDirection`.
 */
export function createConditionEditor(rows: HTMLElement, defaultDirection: 1 | -1 = 1): ConditionEditor {
  // The rows in the order in which they stand in the container.
  let list: Row[] = [];

  function show(next: Row[]): void {
    list = next;
    // With the `data-required` mark the last remaining row can't be removed; a second row makes
    // both removable again.
    const removable = list.length > 1 || rows.dataset.required === undefined;
    for (const [i, row] of list.entries()) row.place(i, removable);
  }

  function append(saved?: AlertCondition): void {
    // The handler uses `row` before its declaration is finished, which works because it runs only
    // on a later click.
    const row = createRow(saved, defaultDirection, () => {
      row.element.remove();
      show(list.filter(other => other !== row));
    });
    rows.append(row.element);
    show([...list, row]);
  }

  return {
    append,
    // Without conditions the list is left empty even in a required container, so the caller has to
    // append the first row itself.
    reset(conditions = []) {
      rows.replaceChildren();
      list = [];
      for (const condition of conditions) append(condition);
    },
    // Builds new objects at each call, so callers may keep or change them without touching the
    // rows.
    read: () => list.map(row => row.read()),
  };
}
