/*
 * Stubs the global `fetch` with rejections and checks which of them `platformFetch` rewords on its
 * way out.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { platformFetch } from './platform-fetch';

afterEach(() => vi.unstubAllGlobals());

test.each([
  [new TypeError('Failed to fetch'), 'Connexion réseau impossible.'],
  [new TypeError('Invalid value'), 'Invalid value'],
  [new DOMException('Lecture interrompue.', 'AbortError'), 'Lecture interrompue.'],
])('a lost network is told in French, and stays the failure that it is: %s', async (error, text) => {
  vi.stubGlobal('fetch', () => Promise.reject(error));
  const failure = await platformFetch('https://service.example').catch(reason => reason);
  // The class is compared too: a reworded failure must still be a `TypeError`, and a cancellation
  // still a `DOMException`.
  expect([failure.constructor, failure.message]).toEqual([error.constructor, text]);
});
