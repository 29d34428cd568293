/*
 * Checks when the score view keeps or drops its message that the bias has turned. Each case makes
 * a turn with two readings a minute apart, then draws a third one at another time or in another
 * mode and compares the text.
 */
import { expect, test } from 'vitest';
import { fundamentalFlip } from '../../providers/fundamentals/flip/flip';
import type { Lookup } from '../../shell/lookup';
import { createScoreView } from './score-view';

const start = Date.parse('2026-03-06T15:00Z');

function setup() {
  const elements = new Map<string, HTMLElement>();
  // Gives the same element for the same id, so that text painted by one reading is still there for
  // the next.
  const $ = (id: string) => elements.get(id) ?? elements.set(id, document.createElement('p')).get(id)!;
  const draw = createScoreView($ as Lookup, () => {});
  return (direction: number, minutes: number, replay: boolean) => {
    const input = { now: start + minutes * 60_000, replay, records: new Map() };
    // Coverage is forced to 1 because there are no records, and a turn is told only between
    // covered readings.
    const model = { ...fundamentalFlip(input), coverage: 1, direction };
    const { records: sourceRecords } = input;
    draw({ horizon: 'short', shortDays: 30, input, model, sourceRecords, outsideEarnings: [] }, 'MNQH6');
    return $('market-fundamental-transition').textContent;
  };
}

// The columns are the mode of the first two readings, the minute and mode of the third, and
// whether the message stays. Minute 0 lies before the turn at minute 1.
test.each([
  ['stays as time goes on', true, 2, true, true],
  ['is forgotten when the replay is wound back', true, 0, true, false],
  ['is forgotten when the replay ends', true, 2, false, false],
  ['is forgotten when a replay begins', false, 2, true, false],
])('a turn of the bias %s', (_, wasReplay, minutes, isReplay, isTold) => {
  const read = setup();
  read(1, 0, wasReplay);
  const turn = read(-1, 1, wasReplay);
  expect(turn).toMatch(/^Évolution du biais/);
  expect(read(-1, minutes, isReplay)).toBe(isTold ? turn : '');
});
