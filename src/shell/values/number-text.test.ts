import { expect, test } from 'vitest';
import { pastedNumber, typedNumber } from './number-text';

test.each([
  ['21738,25', '21738.25'],
  ['21738.25', '21738.25'],
  [',5', '.5'],
  ['-6,1', '-6.1'],
  ['21,738.25', '21738.25'],
  ['21.738,25', '21738.25'],
  ['1,234,567.89', '1234567.89'],
  ['21,738', '21.738'],
  // One sign too many: a finger that hits twice, and the full stop of a sentence.
  ['21738,,25', '21738.25'],
  ['21738,25.', '21738.25'],
  ['0,125.', '0.125'],
])('%s as typed reads %s, at once and key by key', (text, read) => {
  expect(typedNumber('', text)).toBe(read);
  expect([...text].reduce(typedNumber, '')).toBe(read);
});

test.each([
  ['21738,25', '21738.25'],
  ['21 738,25', '21738.25'],
  ['21\u202f738,25', '21738.25'],
  ['21\u00a0738.25 $', '21738.25'],
  [',25', '.25'],
  ['21,738.25', '21738.25'],
  ['21.738,25', '21738.25'],
  ['1,234,567.89', '1234567.89'],
  ['1,234,567', '1234567'],
  ['21738,25.', '21738.25'],
  // Two prices would fit.
  ['21,738', ''],
  ['-1,234 USD', ''],
  ['21,738.', ''],
  // Only one does.
  ['0,125', '0.125'],
  ['1234,125', '1234.125'],
  ['21.738', '21.738'],
])('%s as pasted reads "%s"', (text, read) => {
  expect(pastedNumber(text)).toBe(read);
});
