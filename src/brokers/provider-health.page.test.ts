/*
 * Checks how a provider's state follows the age of its last success and the failures reported
 * after it, and that the ticket button's title tells the same.
 */
import { expect, test } from 'vitest';
import { RelayError } from '../feeds/relays/relay-error';
import { createProviderHealth } from './provider-health';

test('a success ages, and a failure weighs by what was before', () => {
  document.body.innerHTML = '<button id="open-ibkr-ticket"></button>';
  const health = createProviderHealth();
  const now = Date.now();
  expect(health.read('ibkr')).toMatchObject({ state: 'disconnected', detail: 'Connexion non établie.' });
  health.set('ibkr', 'stable', 'ok', now);
  health.set('alpha', 'stable', 'ok', now);
  // At 90,000 ms the success still counts, and one millisecond later it no longer does; `alpha`
  // stays stable at that same age.
  expect([now + 90_000, now + 90_001].map(time => health.read('ibkr', time).state)).toEqual([
    'stable',
    'unstable',
  ]);
  expect(health.read('alpha', now + 90_001).state).toBe('stable');

  const failed = (error: unknown) => {
    health.failed('ibkr', error);
    return health.read('ibkr').state;
  };
  expect(failed(new Error('x'))).toBe('unstable');
  expect(failed(new RelayError('x', { status: 403 }))).toBe('disconnected');
  // The same plain error gave "unstable" after a success, but cannot lift the state that the 403
  // left.
  expect(failed(new Error('x'))).toBe('disconnected');
  expect(document.querySelector('button')!.title).toBe('Non connecté · x');
});
