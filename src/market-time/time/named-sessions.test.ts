/*
 * Checks which sessions hold a minute, by their index in the list, and that overlapping ones get
 * separate lanes.
 */
import { expect, test } from 'vitest';
import { inside, sessionLane, sessions } from './named-sessions';

test('the sessions of a minute', () => {
  const at = (hour: number, minute = 0) =>
    sessions.flatMap((session, index) => (inside(session, 60 * hour + minute) ? [index] : []));
  // Ends are exclusive, so 16:00 gives only 7; 23:59 still finds 9 because its 00:00 end is stored
  // as 1440.
  expect([at(0), at(7, 59), at(8, 29), at(15, 50), at(16), at(17), at(17, 59), at(18), at(23, 59)]).toEqual([
    [10],
    [0],
    [0, 1],
    [5, 6],
    [7],
    [],
    [],
    [8],
    [9],
  ]);
  // Two sessions at one minute never share a lane.
  for (let minute = 0; minute < 1440; minute++) {
    const lanes = at(0, minute).map(sessionLane);
    expect(new Set(lanes).size).toBe(lanes.length);
  }
});
