import { sessions } from '../../market-time/time/named-sessions';
import { $ } from '../../shell/lookup';
import type { SessionSeparators } from '../layers/separators';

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
  save(values: Record<string, unknown>): void;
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

/** Builds the rows in which the trader picks the lines and the colour of each session. */
export function setupSessionSeparators({ save, requestChart }: SessionSeparatorsContext) {
  const list = $('session-color-options')!;
  const sessionInputs = sessions.map(({ label, from, to }) => {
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
    return { label, color, start: start.input, end: end.input };
  });

  let separators: SessionSeparators;
  function readRows(): void {
    separators = {
      colors: Object.fromEntries(sessionInputs.map(({ label, color }) => [label, color.value])),
      lines: Object.fromEntries(
        sessionInputs.map(({ label, start, end }) => [label, { start: start.checked, end: end.checked }]),
      ),
    };
  }
  function restore(stored: Readonly<Record<string, unknown>>): void {
    const { chartSessionSeparatorColors, chartSessionSeparatorColor, chartSessionVerticalLines } = stored;
    for (const { label, color, start, end } of sessionInputs) {
      const chosen = entryOf(chartSessionSeparatorColors, label) ?? chartSessionSeparatorColor;
      color.value = isColor(chosen) ? chosen : usualColor;
      const lines = storedLines(chartSessionVerticalLines, label);
      start.checked = lines.start;
      end.checked = lines.end;
    }
    readRows();
  }
  restore({});

  // A colour is seen on the chart while it is being picked, and stored once it is.
  list.addEventListener('input', () => {
    readRows();
    requestChart();
  });
  list.addEventListener('change', () => {
    readRows();
    save({
      chartSessionSeparatorColors: separators.colors,
      chartSessionVerticalLines: separators.lines,
    });
    requestChart();
  });

  return { separators: () => separators, restore };
}

function lineBox(text: string, session: string) {
  const field = document.createElement('label');
  const input = document.createElement('input');
  input.type = 'checkbox';
  input.setAttribute('aria-label', `${text} de session · ${session}`);
  field.append(input, text);
  return { field, input };
}
