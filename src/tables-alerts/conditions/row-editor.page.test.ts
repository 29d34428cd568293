/*
 * Tests the condition editor in a real DOM: it picks values as a user would, reads the conditions
 * back and judges them on generated bars. `openEditor` gives a fresh container and finds controls
 * by their visible caption, so a field that is hidden counts as absent. The first test goes
 * through the whole catalog, which means that a type added there is covered without a change here.
 */
import { expect, test, vi } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { alertConditionTypes, conditionType } from './catalog';
import { evaluateCondition } from './row';
import { createConditionEditor } from './row-editor';
import type { AlertCondition } from './types';

function openEditor(direction?: -1) {
  const rows = document.createElement('div');
  document.body.replaceChildren(rows);
  const editor = createConditionEditor(rows, direction);
  /** The control under a caption of a condition, if it is shown. */
  const control = (caption: string, index = 0) => {
    // Skipping hidden labels makes `control` return undefined for a field that the chosen type
    // doesn't use.
    const labels = [...rows.children[index].querySelectorAll<HTMLElement>('label:not([hidden])')];
    return labels
      .find(label => label.firstChild!.textContent === caption)
      ?.querySelector<HTMLInputElement>('input, select');
  };
  const choose = (caption: string, value: string) => {
    const field = control(caption)!;
    field.value = value;
    // Setting a value by script fires no event, and the editor reacts to `change`.
    field.dispatchEvent(new Event('change', { bubbles: true }));
  };
  return { rows, editor, control, choose };
}

test('every type is written by the editor, read back equal and can be judged', () => {
  const report = vi.spyOn(console, 'error');
  // 420 bars are more than the longest period of 400 that the editor accepts; the fixed seed keeps
  // them the same in each run.
  const closed = randomBars(420, { seed: 2 });
  const unit = {
    closed,
    revision: 0,
    tickSize: 0.25,
    indicatorLevel: () => ({ price: closed[419].o, estimated: false }),
  };
  const { editor, choose, control } = openEditor();
  const unknown: string[] = [];
  for (const { key } of alertConditionTypes) {
    editor.reset();
    editor.append();
    choose('Condition', key);
    const [written] = editor.read();
    expect(written).toMatchObject({ type: key, frame: '5m', join: 'and' });
    expect(control('Signal') !== undefined, key).toBe(conditionType(key)!.fields.includes('direction'));
    // A trip through JSON drops undefined fields, so the comparison below shows that the editor
    // needs none of them.
    const stored: AlertCondition = JSON.parse(JSON.stringify(written));
    editor.reset([stored]);
    expect(editor.read()).toEqual([stored]);

    // Without closed bars a condition must be unknown, not false.
    expect(
      evaluateCondition(stored, () => ({ ...unit, closed: [] })),
      key,
    ).toBeUndefined();
    // Collected instead of asserted at once, so that a failure lists all the types concerned.
    if (evaluateCondition(stored, () => unit) === undefined) unknown.push(key);
  }
  expect(unknown).toEqual([]);
  expect(report).not.toHaveBeenCalled();
});

test('fields follow the type, and a new type brings its usual values', () => {
  const { editor, choose, control } = openEditor(-1);
  editor.append();
  expect(editor.read()).toEqual([
    { join: 'and', type: 'price-average', frame: '5m', direction: -1, family: 'SMA', length: 20 },
  ]);
  // For types that count tests the two number fields get other captions and their own defaults.
  choose('Condition', 'support');
  expect([control('Nombre de tests')!.value, control('Tolérance (ticks)')!.value]).toEqual(['2', '10']);
  choose('Condition', 'candlestick');
  expect(editor.read()[0]).toMatchObject({ direction: 0, candlePattern: 'all' });
  // Changing the family picks one of its types. That type has no neutral side, so the 0 chosen for
  // candlesticks falls back to the editor's default of -1.
  choose('Famille d’indicateurs', 'oscillators');
  expect(editor.read()[0]).toMatchObject({ type: 'rsi', direction: -1, length: 14, threshold: 50 });
  choose('Condition', 'signal');
  expect(control('Seuil')).toBeUndefined();
  // A saved 0 on a type without a neutral side is replaced in the same way, while the saved join
  // and timeframe stay.
  editor.reset([{ join: 'or', type: 'bos', frame: '1h', direction: 0 }]);
  expect(editor.read()).toEqual([{ join: 'or', type: 'bos', frame: '1h', direction: -1 }]);
});
