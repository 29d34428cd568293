/*
 * Checks how requests to the desktop connector fail and how long they may take. A stubbed `chrome`
 * global plays the browser, and each case sets what its native messaging call returns. Timers and
 * globals are restored after each test so that no stub reaches the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { failureOf } from '../feeds/relays/relay-error';
import { messageOf } from '../shell/net/failures';
import { nativeRelayMessage } from './connector';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function answer(sendNativeMessage?: () => Promise<unknown>): void {
  vi.stubGlobal('chrome', { storage: {}, runtime: { sendNativeMessage } });
}

// Each row holds a name, the browser's call, a part of the expected message and the setup flag.
// The refusal also contains "not found", so it proves that denied access is tested first. The 900
// letters prove that a detail is cut to 300.
test.each<[string, (() => Promise<unknown>) | undefined, string, boolean | undefined]>([
  ['no native messages', undefined, 'doit être installé sous Windows', true],
  [
    'no connector',
    async () => Promise.reject(new Error('Specified native messaging host not found.')),
    'Le connecteur Windows est introuvable',
    true,
  ],
  [
    'a refusal of the browser',
    async () => Promise.reject(new Error('Access to the host not found is denied')),
    'Chrome refuse l’accès au connecteur',
    true,
  ],
  [
    'a lost connector',
    async () => Promise.reject(new Error('x'.repeat(900))),
    `connexion. ${'x'.repeat(300)} Une nouvelle`,
    undefined,
  ],
  ['a refused request', async () => ({ ok: false, error: 'Non.' }), 'Non.', undefined],
  ['an answer that confirms nothing', async () => ({ ok: 1 }), 'n’a pas confirmé la connexion', undefined],
])('%s is told in French', async (_, send, text, setupRequired) => {
  answer(send);
  const error = await nativeRelayMessage({ action: 'connect', provider: 'ibkr' }).catch(failure => failure);
  expect(messageOf(error)).toContain(text);
  expect(failureOf(error).setupRequired).toBe(setupRequired);
});

test('Rithmic has a time limit, IBKR waits for TWS', async () => {
  vi.useRealTimers();
  // The signal is aborted from the start, so the Rithmic request fails at once instead of after 80
  // seconds. IBKR gets no limit and receives the answer after 20 ms.
  const timeout = vi
    .spyOn(AbortSignal, 'timeout')
    .mockImplementation(() => AbortSignal.abort(new DOMException('late', 'TimeoutError')));
  answer(() => new Promise(done => setTimeout(() => done({ ok: true }), 20)));
  const late = nativeRelayMessage({ action: 'connect', provider: 'rithmic' });
  await expect(late).rejects.toMatchObject({
    name: 'TimeoutError',
    message: expect.stringContaining('dépassé pour Rithmic'),
  });
  expect(timeout).toHaveBeenCalledWith(80_000);
  await expect(nativeRelayMessage({ action: 'connect', provider: 'ibkr' })).resolves.toEqual({ ok: true });
});
