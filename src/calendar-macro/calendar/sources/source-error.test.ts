import { expect, test } from 'vitest';
import { CalendarSourceError, failureText } from './source-error';

test.each([
  [new CalendarSourceError('Page illisible.'), 'Page illisible.'],
  [new DOMException('The requested file could not be read.', 'NotReadableError'), 'Impossible.'],
  [new TypeError('x is undefined'), 'Impossible.'],
])('the trader reads no English of the browser: %s', (error, text) => {
  expect(failureText(error, 'Impossible.')).toBe(text);
});
