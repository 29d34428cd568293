/*
 * Types, pastes and composes prices in a browser page and checks what the number field makes of
 * them. The listeners are put on the document once, while the fields are made anew before each
 * test. `paste` goes through the clipboard, and `compose` drives the browser's input method over
 * its debugging protocol, as plain key presses would start no composition.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { readDecimalCommas } from './decimal-comma';
import { furnishToolWindow } from './windows/floating-tools';

const fields = '<input type="number" min="0" step="0.25"><input type="text">';
/**
 * Functions rather than elements, since each test gets new fields.
 */
const [number, text] = [0, 1].map(at => () => document.querySelectorAll('input')[at]);
const press = (keys: string) => userEvent.keyboard(keys);
const undo = '{Control>}z{/Control}';

/** As a phone's keyboard writes: it shows a text while it composes, and hands it over at the end. */
async function compose(...texts: string[]): Promise<void> {
  for (const text of texts) {
    const caret = { selectionStart: text.length, selectionEnd: text.length };
    await cdp().send('Input.imeSetComposition', { text, ...caret });
  }
  await cdp().send('Input.insertText', { text: texts.at(-1)! });
}

async function paste(copied: string): Promise<void> {
  text().value = copied;
  text().select();
  await press('{Control>}c{/Control}');
  number().focus();
  await press('{Control>}v{/Control}');
}

beforeAll(() => readDecimalCommas(document));
beforeEach(() => {
  document.body.innerHTML = fields;
  number().focus();
});

// 21,750 may mean 21.75 or 21750, so leaving the field empties it; in 1.125 the point typed last
// shows that decimals were meant, and 0,125 can't be thousands. With the caret in the middle, 2125
// becomes 21,25 and then 21,725; with the 7 of 2175 selected, the comma replaces it and leaves
// 21,5.
test.each([
  ['a price', () => press('21738,25'), '21738.25'],
  ['a price with a point', () => press('21738.25'), '21738.25'],
  ['both signs', () => press('21,738.25'), '21738.25'],
  ['a price that may be another one, once it is left', () => press('21,750{Tab}'), ''],
  ['the same from a phone', () => compose('21,750').then(() => press('{Tab}')), ''],
  ['three decimals behind a point', () => press('1,5{Backspace}{Backspace}.125{Tab}'), '1.125'],
  ['three decimals of less than one', () => press('0,125{Tab}'), '0.125'],
  ['a comma in the middle', () => press('2125{ArrowLeft}{ArrowLeft},7'), '21.725'],
  ['a comma over a selection', () => press('2175{ArrowLeft}{Shift>}{ArrowLeft}{/Shift},'), '21.5'],
  [
    'both signs, one of them over a selection',
    () => press('21,7380{Shift>}{ArrowLeft}{/Shift}.25'),
    '21738.25',
  ],
  ['a comma that was taken back', () => press(`21{ArrowLeft}{ArrowRight},${undo}`), '21'],
  ['a pasted price', () => paste('21 738,25'), '21738.25'],
  ['a pasted price that may be another one', () => paste('21,738'), ''],
  [
    'keys of a phone',
    () =>
      compose('2')
        .then(() => compose(','))
        .then(() => compose('5')),
    '2.5',
  ],
  ['a composed price', () => compose('216', '21600,', '21600,50'), '21600.50'],
  ['composed both signs', () => compose('21,738.25'), '21738.25'],
  ['composed in the middle', () => press('125{ArrowLeft}').then(() => compose(',7')), '12.75'],
  [
    'composed and taken back',
    () =>
      press('1')
        .then(() => compose('2,5'))
        .then(() => press(undo)),
    '1',
  ],
])('%s reads as it was meant', async (_, write, value) => {
  await write();
  // An empty value could also mean a text that the field can't read, so `badInput` must be false,
  // too.
  expect([number().value, number().validity.badInput]).toEqual([value, false]);
});

test('a click that ends the composing finds the price, and the field tells of it as of typed text', async () => {
  const heard = vi.fn(({ type }: Event) => `${type} ${number().value}`);
  for (const type of ['input', 'change']) number().addEventListener(type, heard);
  const caret = { selectionStart: 4, selectionEnd: 4 };
  await cdp().send('Input.imeSetComposition', { text: '12,3', ...caret });
  await userEvent.click(text());
  // The composing tells of inputs of its own, so only the last two count: the corrected text, then
  // the change on leaving.
  expect(heard.mock.results.slice(-2).map(({ value }) => value)).toEqual(['input 12.3', 'change 12.3']);
  // 12.3 is no multiple of 0.25: the price stays as typed, and the field marks it.
  expect(number().validity.stepMismatch).toBe(true);
});

test('a text field keeps its comma, and a window of its own reads one, too', async () => {
  text().focus();
  await press('12,5');
  expect(text().value).toBe('12,5');

  // Events in the frame don't reach the outer document, so the tool window needs listeners of its
  // own.
  const frame = document.body.appendChild(document.createElement('iframe'));
  const { main } = furnishToolWindow(frame.contentWindow!, 'Carnet');
  main.innerHTML = fields;
  main.querySelector('input')!.focus();
  await press('12,5');
  expect(main.querySelector('input')!.value).toBe('12.5');
});
