/*
 * Checks which line is drawn where one session ends and the next begins at the same place. Each
 * case sets colours and switches, and the strokes that come out tell whose line won.
 */
import { expect, test } from 'vitest';
import { candles, drawingOf, drawLayers } from './drawn-layers.fixture';
import { type SessionSeparators, separatorsLayer } from './separators';

const bars = candles(Date.parse('2026-03-05T10:50-05:00'), Array(60).fill(100));

test.each<[string, SessionSeparators, string[]]>([
  [
    'the session that starts colours the common line',
    { colors: { 'NY Midtime': '#00ff00' }, lines: {} },
    ['#00ff00'],
  ],
  [
    'without its start the end of the other remains',
    { colors: { 'NY / London': '#ff0000' }, lines: { 'NY Midtime': { start: false, end: true } } },
    ['#ff0000'],
  ],
  [
    'both may be off',
    {
      colors: {},
      lines: { 'NY / London': { start: true, end: false }, 'NY Midtime': { start: false, end: true } },
    },
    [],
  ],
])('%s', (_, separators, colors) => {
  const { calls } = drawLayers([separatorsLayer(() => separators)], drawingOf(bars));
  // White is let through as well, so a line left in the default colour would show up as an extra
  // entry.
  const lines = calls.filter(
    ({ name, stroke }) => name === 'stroke' && /^#(00ff00|ff0000|ffffff)$/.test(String(stroke)),
  );
  expect(lines.map(({ stroke }) => stroke)).toEqual(colors);
});
