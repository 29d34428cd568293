/*
 * Compares the bars of a scene day, unit by unit, with its daily bar, then its close with that of
 * the plain tape.
 */
import { expect, test } from 'vitest';
import { newYorkTime } from '../clock';
import { Tape } from './tape';

const instrument = { offset: 0, volume: 'nq' } as const;
const [open, close] = ['2026-03-09T18:00', '2026-03-10T17:00'].map(newYorkTime);

test('with the scene every unit still tells the same day, which ends where it would have', () => {
  const tape = new Tape(1, { scene: true });
  const [day] = tape.bars(instrument, { days: 1 }, open, close, 1);
  for (const ms of [900_000, 60_000, 5000]) {
    // The session has 16,560 pieces of five seconds, so the limit cuts nothing off.
    const bars = tape.bars(instrument, { ms }, open, close, 20_000);
    expect(bars.filter(({ o, h, l, c }) => h < Math.max(o, c) || l > Math.min(o, c))).toEqual([]);
    expect({
      h: Math.max(...bars.map(({ h }) => h)),
      l: Math.min(...bars.map(({ l }) => l)),
      v: bars.reduce((sum, { v }) => sum + v, 0),
    }).toEqual({ h: day.h, l: day.l, v: day.v });
  }
  // The shift left by the scene shrinks to zero over ten quarters, by 16:00.
  expect(day.c).toBe(new Tape().bars(instrument, { days: 1 }, open, close, 1)[0].c);
});
