/*
 * Runs the sign-in against a stubbed `fetch` and mocked panel services, on a clock that moves only
 * when a test advances it. Each test builds its own setup, calls the returned functions and then
 * reads the outcome from the shared `state` object and the recorded calls. Together they follow an
 * attempt through request, lock, storage and session start, and through the ways it can end early:
 * time limit, refusal, network failure and cancellation.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hour } from '../../market-time/time/clock';
import type { ZirivezSession } from '../../trading/types';
import { createSignIn, type SignInServices } from './sign-in';

const trader = { userName: 'anna', apiKey: 'key' };

// Fake timers also replace `Date`, so session ends computed from `Date.now()` and the timeouts
// that wait for them advance together.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * `more` is spread last, so it replaces a default service, and an explicit `undefined` removes
 * one. `createSignIn` picks out `state`, `form` and `recovery` when called: later changes must go
 * into the `state` object, not replace it.
 */
function setUp(reply: (signal: AbortSignal) => Promise<Response>, more: Partial<SignInServices> = {}) {
  vi.stubGlobal('fetch', (_: string, { signal }: { signal: AbortSignal }) => reply(signal));
  const session = (token: unknown) =>
    typeof token === 'string' ? { token, expiresAt: Date.now() + 2 * hour } : undefined;
  const services = {
    state: { selectedChartFeed: 'zirivez' } as SignInServices['state'],
    form: { keepKey: () => true, busy: vi.fn(), clearKey: vi.fn() },
    makeSession: session,
    normalizeSession: (value: unknown) => value as ZirivezSession,
    lockSession: <Result>(work: () => Promise<Result>) => work(),
    storeSession: vi.fn(async () => {}),
    saveLogin: vi.fn(async () => {}),
    recovery: { watch: vi.fn(), stop: vi.fn() },
    rejectSession: vi.fn(),
    report: vi.fn(),
    status: vi.fn(),
    sessionStarted: vi.fn(),
    loadMarket: vi.fn(),
    ...more,
  };
  return { services, ...createSignIn(services) };
}
const accept = async () => Response.json({ success: true, token: 'new' });
/**
 * Settles only when the signal aborts, and then rejects with the abort's own reason.
 */
const never = (signal: AbortSignal) =>
  new Promise<Response>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

test('a sign-in stores and starts the session, even when the key could not be remembered', async () => {
  const { services, connectZirivez, startSession } = setUp(accept, {
    saveLogin: () => Promise.reject(new Error('no vault')),
  });
  expect(await connectZirivez(trader)).toBe(true);
  expect(services.state.token).toBe('new');
  expect(services.storeSession).toHaveBeenCalledTimes(1);
  expect(services.form.clearKey).toHaveBeenCalled();
  expect(services.status).toHaveBeenLastCalledWith(
    expect.stringContaining('Impossible de mémoriser'),
    'warn',
  );

  // The storage event of its own write brings the session again, a renewal a later end.
  const session = services.state.activeZirivezSession!;
  // The same token with the same end returns at once. The later end is stored, but the unchanged
  // token stops the call before `loadMarket`, so the count stays at 1.
  startSession(session);
  startSession({ ...session, expiresAt: session.expiresAt + hour });
  expect(services.loadMarket).toHaveBeenCalledTimes(1);
  expect(services.state.activeZirivezSession?.expiresAt).toBe(session.expiresAt + hour);
});

test('a sign-in without an answer ends after 15 s with its own message and keeps the session in force', async () => {
  const { services, connectZirivez } = setUp(never);
  const old = { token: 'old', expiresAt: Date.now() + hour };
  Object.assign(services.state, { token: 'old', activeZirivezSession: old });
  const result = connectZirivez(trader);
  // The first attempt is still running, so this one is refused before it can touch the form or the
  // request.
  expect(await connectZirivez(trader)).toBe(false);
  await vi.advanceTimersByTimeAsync(14_999);
  expect(services.form.busy).toHaveBeenLastCalledWith(true);
  await vi.advanceTimersByTimeAsync(1);
  expect(await result).toBe(false);
  expect(services.report).toHaveBeenLastCalledWith('Connexion VevozudU trop longue.', 'warn');
  expect(services.form.busy).toHaveBeenLastCalledWith(false);
  expect(services.storeSession).not.toHaveBeenCalled();
  // The attempt stopped the renewal at its start, so its failure must hand the old session back to
  // `recovery`.
  expect(services.recovery.watch).toHaveBeenCalledWith(old);
});

test.each([
  [async () => Response.json({ success: false, errorCode: 10 }), /désactivée par VevozudU/],
  [async () => Response.json({ success: true }), 'Jeton de session manquant ou expiré.'],
  [() => Promise.reject(new TypeError('Failed to fetch')), 'Connexion à VevozudU impossible.'],
])('the trader reads why a sign-in failed', async (reply, message) => {
  const { services, connectZirivez } = setUp(reply);
  expect(await connectZirivez(trader)).toBe(false);
  expect(services.report).toHaveBeenLastCalledWith(expect.stringMatching(message), 'warn');
});

test('a sign-in given up while it waits for another window writes and says nothing', async () => {
  let enter = () => {};
  const { services, connectZirivez, cancelSignIn } = setUp(accept, {
    lockSession: work =>
      new Promise((resolve, reject) => {
        enter = () => work().then(resolve, reject);
      }),
  });
  const result = connectZirivez(trader);
  // Lets the reply arrive, so that the attempt now waits at the lock, whose work starts only with
  // `enter()`.
  await vi.advanceTimersByTimeAsync(0);
  expect(cancelSignIn()).toBe(true);
  enter();
  expect(await result).toBe(false);
  expect(services.saveLogin).not.toHaveBeenCalled();
  // The one report is the progress message from the start; a cancellation adds none.
  expect(services.report).toHaveBeenCalledTimes(1);
});

test('without a renewal the session is rejected when it ends; another feed keeps its chart', () => {
  const { services, startSession } = setUp(accept, { recovery: undefined });
  // The market must be present: without one, even another feed would get `loadMarket`.
  Object.assign(services.state, { selectedChartFeed: 'ibkr', market: {} });
  startSession({ token: 'a', expiresAt: Date.now() + hour });
  expect(services.loadMarket).not.toHaveBeenCalled();
  expect(services.status).toHaveBeenCalledWith('VevozudU connecté.');
  vi.advanceTimersByTime(hour);
  expect(services.rejectSession).toHaveBeenCalledWith('a');
});
