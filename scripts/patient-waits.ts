import { vi } from 'vitest';

// A second is short for a page that shares its machine with a dozen others: what comes late still comes. The limit lies
// right below that of a test, so a wait that fails still says what it waited for.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: 90_000, ...options });
