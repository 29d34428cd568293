/*
 * Moves one set of contracts through the March roll by reassigning the time that it reads, and
 * compares the lead, the listing and the price offsets.
 */
import { expect, test } from 'vitest';
import { newYorkTime } from '../clock';
import { createContracts } from './contracts';

test('in a long run the June expiry takes the lead, and no contract changes its own price', () => {
  let now = newYorkTime('2026-03-13T12:00');
  const contracts = createContracts(() => now);
  const listed = () =>
    contracts.available.filter(({ symbolId }) => symbolId === 'F.US.MNQ').map(({ name }) => name);
  const lead = () => contracts.available.find(({ activeContract }) => activeContract)!.name;
  // March led at the start, so its offset is 0 and June's is one carry, 860 ticks.
  const offsets = () => ['H', 'M'].map(letter => contracts.instrument(`CON.F.US.MNQ.${letter}26`)!.offset);
  const before = offsets();
  expect([lead(), listed()]).toEqual(['NQH6', ['MNQH6', 'MNQM6', 'MNQU6']]);
  now = newYorkTime('2026-03-15T18:00');
  // Five days earlier March still led, so it stays listed and four expiries show.
  expect([lead(), listed()]).toEqual(['NQM6', ['MNQH6', 'MNQM6', 'MNQU6', 'MNQZ6']]);
  // The third Friday is over.
  now = newYorkTime('2026-03-22T18:00');
  expect([lead(), listed()]).toEqual(['NQM6', ['MNQM6', 'MNQU6', 'MNQZ6']]);
  expect(offsets()).toEqual(before);
});
