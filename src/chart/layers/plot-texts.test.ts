import { expect, test } from 'vitest';
import type { Surface } from '../types';
import { nameLine } from './plot-texts';

const name = { text: 'Support · 5 min · 3 tests', unit: '5 min', line: 50, y: 45, color: '' };

/** What a plot of a width says of such lines, each letter taking 6 pixels. */
function namesOn(width: number, count: number): string[] {
  const texts: string[] = [];
  const surface = {
    left: 0,
    right: width,
    top: 0,
    bottom: 100,
    taken: [],
    box() {},
    measure: (text: string) => 6 * text.length,
    text: (text: string) => void texts.push(text),
  } as unknown as Surface;
  for (let line = 0; line < count; line++) nameLine(surface, { ...name, x: width });
  return texts;
}

test('a name that is too long loses what it can, its unit last', () => {
  expect(namesOn(1000, 1)).toEqual(['Support · 5 min · 3 tests']);
  expect(namesOn(290, 1)).toEqual(['Support · 5 min']);
  expect(namesOn(200, 1)).toEqual(['5 min']);
  // Three names fill the room around a price.
  expect(namesOn(1000, 4)).toHaveLength(3);
});
