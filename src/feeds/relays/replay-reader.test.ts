/*
 * Checks how replay history is read when the relay is lost, when IBKR imposes pauses, and when the
 * connector or a page does not match the request. openReader scripts the relay's answers and the
 * connector's reply, and records the codes sent and the pauses announced. Fake time lets minutes
 * of waiting pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { messageOf } from '../../shell/net/failures';
import { createIbkrReplayReader } from './replay-reader';

const now = Date.parse('2026-03-06T15:00:00Z');
beforeEach(() => {
  vi.useFakeTimers({ now });
  vi.stubGlobal('chrome', { storage: { session: { get: async () => ({ ibkrRelaySession: 'trading' }) } } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A reader whose relay answers with these pages or errors, one after the other. */
function openReader(answers: (object | number)[], change = {}) {
  const codes: string[] = [];
  vi.stubGlobal('fetch', async (_: string, { headers }: { headers: Record<string, string> }) => {
    codes.push(headers.Authorization);
    // The last answer stays and is repeated, so a list with one entry answers every request alike.
    const answer = answers.length > 1 ? answers.shift()! : answers[0];
    return typeof answer === 'number'
      ? new Response('{}', { status: answer })
      : new Response(JSON.stringify(answer), { status: 'error' in answer ? 500 : 200 });
  });
  // Each start of the relay yields a new code, which shows in the recorded headers whether the
  // reader connected again.
  let started = 0;
  const message = vi.fn(async () => ({
    ok: true,
    provider: 'ibkr',
    port: 8777,
    orders: false,
    replayOnly: true,
    code: `replay-${++started}`,
    ...change,
  }));
  const waits: number[] = [];
  const read = createIbkrReplayReader({
    message,
    storage: { get: async () => ({ ibkrAutomaticConnection: { mode: 'live' } }) },
    onPacing: seconds => waits.push(seconds),
  });
  const request = { symbol: 'MNQH26', frame: '1m', from: now - 600_000, before: now };
  return {
    codes,
    message,
    waits,
    // Unless a test passes its own, each read gets a new signal and so does not reuse the
    // connection remembered for another.
    read: (signal = new AbortController().signal) => read({ ...request, signal }),
  };
}

const page = {
  provider: 'IBKR',
  symbol: 'MNQH26',
  contract: 'MNQH26',
  frame: '1m',
  source: 'replay',
  before: now,
  bars: [],
};
const limited = { error: 'Historique IBKR · 420 · pacing' };

test('a lost replay relay is opened once more, under its new code', async () => {
  const { read, codes, message } = openReader([401, page]);
  await expect(read()).resolves.toMatchObject({ symbol: 'MNQH26' });
  expect(codes).toEqual(['Bearer replay-1', 'Bearer replay-2']);
  expect(message).toHaveBeenCalledWith(expect.objectContaining({ code: 'trading', mode: 'live' }));
});

test('IBKR’s limits hold back every read, longer each time, and end the fourth refusal', async () => {
  const { read, waits } = openReader([limited]);
  const outcome = read().catch(messageOf);
  // The first three refusals cost 60, 120 and 180 seconds, so the fourth comes at 360 and ends the
  // read.
  await vi.advanceTimersByTimeAsync(361_000);
  expect(await outcome).toBe('IBKR limite encore les demandes historiques. Réessaie après le délai imposé.');
  // Each pause ends with a 0, and giving up adds the last one.
  expect(waits).toEqual([60, 0, 120, 0, 180, 0, 0]);
  void read().catch(() => {});
  await vi.advanceTimersByTimeAsync(0);
  // The fourth refusal, at 360 seconds, still set a pause of 240. A new read at 361 therefore has
  // 239 left to wait.
  expect(waits.at(-1)).toBe(239);
});

test('the notice of a pause goes with the last read that waited for it', async () => {
  const { read, waits } = openReader([limited]);
  const load = new AbortController();
  const outcome = read(load.signal).catch(() => {});
  await vi.advanceTimersByTimeAsync(1000);
  // Aborting ends the pause after one second of sixty; as no other read is waiting, the notice is
  // taken back with 0.
  load.abort();
  await outcome;
  expect(waits).toEqual([60, 0]);
});

test('a relay that could trade, or another contract, is refused', async () => {
  await expect(openReader([page], { orders: true }).read()).rejects.toThrow(
    'n’a pas confirmé le relais IBKR dédié',
  );
  // The page names another expiry than the requested symbol, so it is refused although the relay
  // answered normally.
  await expect(openReader([{ ...page, contract: 'MNQM26' }]).read()).rejects.toThrow(
    'contrat MNQH26 demandé',
  );
});
