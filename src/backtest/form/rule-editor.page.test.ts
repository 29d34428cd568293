/*
 * Drives the rule editor through real DOM events and checks two things: which fields a row shows
 * against what it returns, and how the rows are renumbered after a removal.
 */
import { expect, test } from 'vitest';
import { type Control, control } from './controls';
import { createRuleEditor } from './rule-editor';

function setUp() {
  const lists = { entry: document.createElement('div'), exit: document.createElement('div') };
  const choose = (field: Control, value: string) => {
    field.value = value;
    // The row listens on its own element, so the event has to bubble up from the field.
    field.dispatchEvent(new Event('change', { bubbles: true }));
  };
  const shown = () =>
    [...lists.entry.querySelectorAll<Control>('label:not([hidden]) [name]')].map(({ name }) => name);
  return { lists, choose, shown, editor: createRuleEditor(lists) };
}

test('a row shows what its type reads, and is read whole', () => {
  const { lists, choose, shown, editor } = setUp();
  // `previous` is no entry timing, so the rule is later read with `next`.
  editor.bindRule('entry', { bar: 'previous', frame: '1h' });
  choose(control(lists.entry, 'type'), 'rsi');
  expect(shown()).toEqual(['type', 'frame', 'bar', 'direction', 'length', 'threshold']);
  choose(lists.entry.querySelector('[data-family]')!, 'structure');
  expect(shown()).toEqual(['type', 'frame', 'bar', 'structure']);
  // The length of 14 and threshold of 50 were set on switching to `rsi`; hidden now, they are
  // still read.
  const [rule] = editor.ruleValues('entry');
  expect(rule).toMatchObject({
    type: 'structure',
    frame: '1h',
    bar: 'next',
    length: 14,
    threshold: 50,
    direction: 1,
  });
  expect(Object.keys(rule)).toHaveLength(15);
});

test('the row after a removed one becomes the first', () => {
  const { lists, shown, editor } = setUp();
  editor.reset('entry', [{}, { type: 'support', length: 3, join: 'or' }]);
  // The first button in the list removes the first row.
  lists.entry.querySelector('button')!.click();
  expect(lists.entry.textContent).toMatch(/Entrée · Condition 1.*Nombre de tests/s);
  expect(shown()).not.toContain('join');
  expect(editor.ruleValues('entry')).toMatchObject([{ type: 'support', length: 3, join: 'or' }]);
});
