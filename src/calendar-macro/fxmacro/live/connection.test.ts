/*
 * Checks the rules of the connection against a fake calendar and fake timers, so that neither the
 * network nor real waiting is involved. `connect` builds a new connection, calendar and list of
 * told statuses for a test, which then drives ticks, key changes, pauses or stops and looks at
 * results, status and call counts. Advancing the clock also lets pending promises settle, and
 * several tests need that step before they count calls.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FxMacroCalendar, FxWindowOptions } from './calendar-source';
import { createFxMacroConnection, type FxConnectionStatus } from './connection';

const now = Date.parse('2026-03-06T14:00:00Z');

beforeEach(() => void vi.useFakeTimers({ now }));
afterEach(() => void vi.useRealTimers());

/** A connection over a calendar that answers at once, with what it told. */
function connect(key = 'secret') {
  // Kept in an object because `load` and `credential` read it at each call: assigning `state.key`
  // changes the key under a live connection.
  const state = { key };
  const told: FxConnectionStatus[] = [];
  const load = vi.fn(async ({ signal }: FxWindowOptions) => {
    signal?.throwIfAborted();
    return {
      loaded: 1,
      cached: 0,
      failures: [],
      partial: false,
      publicMode: false,
      message: `lu avec ${state.key}`,
    };
  });
  // `satisfies` checks the shape but keeps the mock types, so a test can still replace `load` with
  // `mockImplementation`.
  const calendar = {
    restore: async () => {},
    readEvents: () => [],
    readNews: () => [],
    load,
    pollUpdates: vi.fn(async () => ({ message: 'contrôlé' })),
    startStream: vi.fn(async () => ({ started: true, mode: 'connecting' as const })),
    stopStream: vi.fn(),
    status: () => ({ mode: 'rest' as const, connected: false, message: '' }),
  } satisfies FxMacroCalendar;
  const connection = createFxMacroConnection({
    calendar,
    credential: () => state.key,
    onChange: () => {},
    onStatus: (_, status) => told.push(status),
  });
  return { connection, calendar, state, told };
}

// The fake load puts the key into its own message, so the masking has something to hide.
test('the key never stands in a message', async () => {
  const { connection, told } = connect();
  const result = await connection.connect();
  expect(result.message).toBe('lu avec [clé masquée]');
  expect(JSON.stringify(told)).not.toContain('secret');
  expect(connection.status()).toMatchObject({ active: true, restAvailable: true });
});

test('without a key nothing is asked, and the trader hears where it belongs', async () => {
  const { connection, calendar } = connect('');
  expect(await connection.connect()).toMatchObject({ failed: true, missingCredential: true });
  // The tick ends at the inactive status; `refreshLive` gets as far as the empty key and returns
  // before it polls.
  connection.tick();
  await connection.refreshLive();
  expect(connection.status()).toMatchObject({ mode: 'missing-key', active: false });
  for (const ask of [calendar.load, calendar.startStream, calendar.pollUpdates])
    expect(ask).not.toHaveBeenCalled();
});

test('it looks for news every second, reads the window every minute and takes another key at once', async () => {
  const { connection, calendar, state } = connect();
  await connection.connect();
  // The ticks fall on seconds 0 to 60, which makes 61 polls. Connecting loaded once and set the
  // next reload 60 seconds ahead, so just the last tick loads again: two loads.
  for (let second = 0; second < 61; second++) {
    connection.tick();
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(calendar.pollUpdates).toHaveBeenCalledTimes(61);
  expect(calendar.load).toHaveBeenCalledTimes(2);
  state.key = 'autre';
  await connection.refreshLive();
  expect(calendar.startStream).toHaveBeenCalledTimes(2);
});

test('a replay pauses everything until it ends', async () => {
  const { connection, calendar, told } = connect();
  const running = connection.refresh();
  // The pause comes while the first connect still waits for `restore`; the caller gets a paused
  // result, not a rejection.
  connection.setEnabled(false);
  expect(await running).toMatchObject({ paused: true, message: expect.stringMatching(/suspendu en Replay/) });
  connection.setEnabled(true);
  await vi.advanceTimersByTimeAsync(10);
  // Emptied in place, because `onStatus` keeps pushing to this same array.
  told.length = 0;
  connection.setEnabled(false);
  connection.setEnabled(false);
  expect(told.filter(({ mode }) => mode === 'paused')).toHaveLength(1);
  expect(await connection.refresh({ force: true })).toMatchObject({ paused: true });
  connection.tick();
  expect(calendar.pollUpdates).not.toHaveBeenCalled();
  connection.setEnabled(true);
  await vi.advanceTimersByTimeAsync(10);
  expect(connection.status()).toMatchObject({ active: true });
});

test('equal windows share a load, others wait for it, and a stop ends them all', async () => {
  const { connection, calendar } = connect();
  await connection.connect();
  const answers: (() => void)[] = [];
  calendar.load.mockImplementation(
    ({ signal }) =>
      new Promise((resolve, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason));
        answers.push(() =>
          resolve({ loaded: 0, cached: 1, failures: [], partial: false, publicMode: false, message: '' }),
        );
      }),
  );
  const window = { from: '2026-03-01', to: '2026-03-07' };
  const asked = [
    connection.refresh(window),
    connection.refresh(window),
    connection.refresh({ ...window, force: true }),
  ];
  // Gathered before the stop, so that the rejection it causes already has a handler.
  const results = Promise.allSettled(asked);
  await vi.advanceTimersByTimeAsync(10);
  // The first two requests share one load; the forced one counts as another window and waits its
  // turn.
  expect(answers).toHaveLength(1);
  answers[0]();
  await vi.advanceTimersByTimeAsync(10);
  expect(answers).toHaveLength(2);
  connection.disconnect();
  expect((await results).map(({ status }) => status)).toEqual(['fulfilled', 'fulfilled', 'rejected']);
  expect(connection.status().message).toBe(
    'FXMacroData : connexion arrêtée ; publications mémorisées conservées.',
  );
});
