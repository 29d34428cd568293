/*
 * Checks when the end of a position counts as hidden from the windows. Each case runs its spells
 * through one follower on a fake clock with a single window, and asks for the verdict right after
 * the last turn.
 */
import { expect, test } from 'vitest';
import type { Court, StormWindow } from '../types';
import { followSpells } from './spells';

/** Each side of the position, for how many ms it lasted, and what a window showed then. */
type Spells = [sign: number, lasted: number, shown: number][];

test.each<[string, Spells, boolean, boolean]>([
  [
    'a position was seen, and its end, too',
    [
      [1, 5000, 1],
      [0, 1000, 0],
      [1, 0, 0],
    ],
    false,
    false,
  ],
  [
    'the other side shows that a position ended',
    [
      [1, 5000, 1],
      [0, 0, 1],
      [-1, 0, 1],
    ],
    false,
    false,
  ],
  [
    'a position seems to have gone on',
    [
      [1, 5000, 1],
      [0, 0, 1],
      [1, 0, 1],
    ],
    false,
    true,
  ],
  [
    'a position came and went between two reads',
    [
      [-1, 700, 0],
      [1, 0, 0],
    ],
    false,
    true,
  ],
  [
    'a page that reads nothing is no excuse',
    [
      [-1, 4000, 0],
      [1, 0, 0],
    ],
    false,
    false,
  ],
  [
    'while nothing can be read it is one',
    [
      [-1, 4000, 0],
      [1, 0, 0],
    ],
    true,
    true,
  ],
])('%s', (_, lines, unreadable, hidden) => {
  // The fakes below read both variables anew at each call, so the loop moves the clock and the
  // screen.
  let [time, shown] = [0, 0];
  const spells = followSpells({
    court: { isUnreadable: () => unreadable } as Court,
    now: () => time,
    open: () => [{ shown: () => shown } as StormWindow],
  });
  for (const [sign, lasted, visible] of lines) {
    // The side turns while the window still shows the value of the spell before.
    spells.turn(sign);
    shown = visible;
    // A spell of 700 gets looks at 0, 250 and 500 and leaves the clock at 750; one of 0 gets none.
    for (const end = time + lasted; time < end; time += 250) spells.look();
  }
  expect(spells.isEndHidden()).toBe(hidden);
});
