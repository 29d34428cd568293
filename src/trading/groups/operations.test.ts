import { afterEach, expect, test, vi } from 'vitest';
import { accepted } from '../action-result';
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
  expect((await begin('reduction')).text).toContain('Cet ordre n’a pas été envoyé');
  void begin('exit');
  expect(state()).toEqual(['cancel false', 'reduction true', 'exit true']);
  void begin('exit');
  expect(state()).toEqual(['cancel false', 'reduction true', 'exit true']);
});

test('an account that has answered a group’s close can be left again while another one is silent', async () => {
  const operations = createOperations(() => {});
  void operations.exit(() => new Promise(() => {}));
  const sale = operations.reduction(async () => accepted('Vendu.'), { click: {}, account: '4101' });
  expect((await sale).outcome).toBe('accepted');
  expect((await operations.exit(async () => accepted('Fermé.'))).outcome).toBe('accepted');
});
