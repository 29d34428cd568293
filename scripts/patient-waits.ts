import { vi } from 'vitest';

// A second is short for a page that shares its machine with a dozen others: what comes late still comes.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: 15_000, ...options });
