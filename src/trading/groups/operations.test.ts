import { afterEach, expect, test, vi } from 'vitest';
import { createOperations, type OperationKind } from './operations';

afterEach(() => void vi.useRealTimers());

test('a sale of a part calls back a slow cancellation only and never leaves twice, and a close waits for neither', async () => {
  vi.useFakeTimers();
  const operations = createOperations(() => {});
  const wanted: Partial<Record<OperationKind, () => boolean>> = {};
  const begin = (kind: OperationKind) =>
    operations[kind](stands => {
      wanted[kind] = stands;
      return new Promise(() => {});
    });
  const state = () => Object.entries(wanted).map(([kind, stands]) => `${kind} ${stands()}`);
  void begin('cancel');
  void begin('reduction');
  expect(state()).toEqual(['cancel true', 'reduction true']);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(state()).toEqual(['cancel false', 'reduction true']);
  expect((await begin('reduction')).outcome).toBe('refused');
  void begin('exit');
  expect(state()).toEqual(['cancel false', 'reduction true', 'exit true']);
});
