import { sessions } from '../../market-time/time/named-sessions';
import { createDraft } from '../../shell/draft';
import { $ } from '../../shell/lookup';
import { rebase } from '../../shell/values/rebase';
import type { SessionSeparators } from '../layers/separators';
import { fieldParts } from './field-parts';

/** Sessions whose lines are drawn until the trader chooses. */
const defaultSessionVerticalLines: ReadonlySet<string> = new Set(['NY / London', 'Aussie Session']);
const usualColor = '#ffffff';

/** The stored settings of the session lines, with the single colour of the past. */
export const sessionSeparatorKeys = [
  'chartSessionSeparatorColors',
  'chartSessionSeparatorColor',
  'chartSessionVerticalLines',
];

/** Calls of the session lines. */
export interface SessionSeparatorsContext {
  save(changes: Record<string, unknown>): void;
  requestChart(): void;
}

type Lines = SessionSeparators['lines'][string];

const entryOf = (stored: unknown, label: string): unknown =>
  stored && typeof stored === 'object' ? (stored as Record<string, unknown>)[label] : undefined;

const isColor = (value: unknown): value is string =>
  typeof value === 'string' && /^#[\da-f]{6}$/i.test(value);

/** The stored lines of a session; an older single switch counts for both. */
function storedLines(stored: unknown, label: string): NonNullable<Lines> {
  const entry = entryOf(stored, label);
  const usual = typeof entry === 'boolean' ? entry : defaultSessionVerticalLines.has(label);
  const lineOf = (name: string) => {
    const line = entryOf(entry, name);
    return typeof line === 'boolean' ? line : usual;
  };
  return { start: lineOf('start'), end: lineOf('end') };
}

/** The stored lines and colours of all sessions. */
function separatorsOf(stored: Readonly<Record<string, unknown>>): SessionSeparators {
  const colorOf = (label: string) => {
    const color = entryOf(stored.chartSessionSeparatorColors, label) ?? stored.chartSessionSeparatorColor;
    return isColor(color) ? color : usualColor;
  };
  const lines = stored.chartSessionVerticalLines;
  return {
    colors: Object.fromEntries(sessions.map(({ label }) => [label, colorOf(label)])),
    lines: Object.fromEntries(sessions.map(({ label }) => [label, storedLines(lines, label)])),
  };
}

/** One session in the dialog. */
interface SessionRow {
  color: string;
  start: boolean;
  end: boolean;
}

/** Builds the rows in which the trader picks the lines and the colour of each session. */
export function setupSessionSeparators({ save, requestChart }: SessionSeparatorsContext) {
  const list = $('session-color-options')!;
  const rows = sessions.map(({ label, from, to }) => {
    const row = document.createElement('div');
    row.className = 'session-line-row';
    const name = document.createElement('span');
    const hours = document.createElement('span');
    hours.className = 'detail';
    hours.textContent = `${from} – ${to}`;
    name.append(label, ' ', hours);
    const start = lineBox('Début', label);
    const end = lineBox('Fin', label);
    const color = document.createElement('input');
    color.type = 'color';
    color.setAttribute('aria-label', `Couleur de la ligne verticale · ${label}`);
    row.append(name, start.field, end.field, color);
    list.append(row);
    const fields = fieldParts<SessionRow>({ color, start: start.input, end: end.input });
    return { label, fields, draft: createDraft(fields) };
  });
  const rowOf = ({ colors, lines }: SessionSeparators, label: string) =>
    ({ color: colors[label], ...lines[label] }) as SessionRow;

  let stored: Readonly<Record<string, unknown>> = {};
  let chosen = separatorsOf(stored);
  /** With the colour that is being picked. */
  let shown: SessionSeparators = chosen;
  function readRows(): SessionSeparators {
    const read = rows.map(({ label, fields }) => ({ label, ...fields.read() }));
    return {
      colors: Object.fromEntries(read.map(({ label, color }) => [label, color])),
      lines: Object.fromEntries(read.map(({ label, start, end }) => [label, { start, end }])),
    };
  }
  function take(next: Readonly<Record<string, unknown>>): void {
    stored = next;
    chosen = separatorsOf(stored);
    for (const { label, draft } of rows) draft.follow(rowOf(chosen, label));
    shown = readRows();
  }
  for (const { label, draft } of rows) draft.open(rowOf(chosen, label));

  // A colour is seen on the chart while it is being picked, and stored once it is.
  list.addEventListener('input', () => {
    shown = readRows();
    requestChart();
  });
  list.addEventListener('change', () => {
    const before = chosen;
    const after = readRows();
    const changeOf = (key: string, part: keyof SessionSeparators) => (value: unknown) =>
      rebase(separatorsOf({ ...stored, [key]: value })[part], before[part], after[part]);
    chosen = shown = after;
    for (const { label, draft } of rows) draft.open(rowOf(chosen, label));
    save({
      chartSessionSeparatorColors: changeOf('chartSessionSeparatorColors', 'colors'),
      chartSessionVerticalLines: changeOf('chartSessionVerticalLines', 'lines'),
    });
    requestChart();
  });

  return {
    separators: () => shown,
    /** Takes over what is stored, except for a colour that is being picked. */
    take,
  };
}

function lineBox(text: string, session: string) {
  const field = document.createElement('label');
  const input = document.createElement('input');
  input.type = 'checkbox';
  input.setAttribute('aria-label', `${text} de session · ${session}`);
  field.append(input, text);
  return { field, input };
}
