/*
 * Runs a refused exit twice against one set of dangers under fake timers, with a position that
 * stays open, so that only the trader's own action can remove its line.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { refused } from '../action-result';
import { createDangers } from './dangers';
import { tellHeldExit } from './held-exits';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a line on a position that isn’t closed stays until the trader has put it away, and the next exit brings it back', async () => {
  const alarms: string[] = [];
  const dangers = createDangers(
    () => false,
    text => void alarms.push(text),
  );
  const exit = {
    account: 'ibkr:DU1',
    contract: '1',
    about: 'DU1',
    program: 'TWS',
    isOpen: () => true,
    isMarketClosed: () => false,
    isReadSince: () => true,
    read() {},
  } as const;
  const lines = () => dangers.warnings().map(({ text }) => text);
  const held = expect.stringContaining('Position NON fermée : Refusé. Ferme la position dans TWS.');
  for (const rung of [1, 2]) {
    // The callback never reports that the exit left; the refusal itself sets `leftAt`, which turns
    // the line into news that can be put away.
    await tellHeldExit(dangers, exit, async () => refused('Refusé.'));
    // Ten seconds outlast `exitPatience` of 3900 ms, and `rung` counts alarms across both rounds:
    // 1, then 2.
    await vi.advanceTimersByTimeAsync(10_000);
    expect([lines(), alarms.length]).toEqual([[held], rung]);
    for (const { label, run } of dangers.warnings()[0].actions) if (label === 'Compris') run();
    expect(lines()).toEqual([]);
  }
});
