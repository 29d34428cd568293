/*
 * Checks how `askFor` falls back on `contains` when the browser rejects its `request`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { askFor } from './permission';

afterEach(() => vi.unstubAllGlobals());

test('a question that the browser won’t put without a click fails only for what was never granted', async () => {
  const permissions = {
    request: () => Promise.reject(new Error('This function must be called during a user gesture')),
    contains: async ({ origins }: { origins: string[] }) => origins[0] === 'https://granted.example/*',
  };
  vi.stubGlobal('chrome', { storage: {}, permissions });
  // Each `otherwise` is the opposite of the expected outcome, so neither result can come from it:
  // it counts only where the host has no permissions.
  expect(await askFor({ origins: ['https://granted.example/*'] }, 'refused')).toBe(true);
  await expect(askFor({ origins: ['https://other.example/*'] }, 'allowed')).rejects.toThrow('user gesture');
});
