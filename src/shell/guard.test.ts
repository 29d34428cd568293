/*
 * Checks that `guard` turns a throw or a rejection into undefined and passes a plain result
 * through.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { guard } from './guard';

afterEach(() => vi.restoreAllMocks());

test('a failing step stops nothing and is logged once for each distinct error', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = (message: string) => () => {
    throw new Error(message);
  };
  // The second "a" stays silent because its name and message were already reported.
  for (const message of ['a', 'a', 'b']) expect(guard('tables', fail(message))).toBeUndefined();
  expect(await guard('tables', async () => fail('c')())).toBeUndefined();
  expect(guard('tables', () => 5)).toBe(5);
  expect(log.mock.calls.map(([, error]) => error.message)).toEqual(['a', 'b', 'c']);
});
