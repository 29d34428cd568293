/*
 * Sends made-up change and cancel events to a file field and records the file size each time the
 * form hears a change.
 */
import { expect, test, vi } from 'vitest';
import { followFileFields } from './file-fields';

test('a file field takes the same file again, and a closed file window changes nothing', () => {
  followFileFields(document);
  document.body.innerHTML = '<form><input type="file"></form>';
  const field = document.querySelector('input')!;
  const read = vi.fn();
  document.querySelector('form')!.addEventListener('change', () => read(field.files![0].size));
  const choose = (content: string, type: string) => {
    const chosen = new DataTransfer();
    chosen.items.add(new File([content], 'nq.csv'));
    field.files = chosen.files;
    field.dispatchEvent(new Event(type, { bubbles: true }));
  };
  const closeWindow = () => field.dispatchEvent(new Event('cancel', { bubbles: true }));
  closeWindow();
  choose('old', 'change');
  closeWindow();
  // A cancel that brings another File object must reach the form as a change, while the closings
  // around it add no call: 3 and 5 are the lengths of the two contents.
  choose('newer', 'cancel');
  closeWindow();
  expect(read.mock.calls).toEqual([[3], [5]]);
});
