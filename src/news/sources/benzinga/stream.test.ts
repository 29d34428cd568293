/*
 * Drives the direct stream with a fake socket and fake timers, so that minutes of deadlines and
 * retries pass at once. The tests connect, fire the socket's handlers by hand and compare what the
 * client then holds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createBenzingaDirect } from './stream';

const key = 'a-key-of-benzinga';
let sockets: FakeSocket[];

class FakeSocket {
  onopen?: () => void;
  onmessage?: (message: { data: string }) => void;
  onclose?: (event: { code: number }) => void;
  constructor() {
    sockets.push(this);
  }
  send() {}
  close() {}
}

beforeEach(() => {
  sockets = [];
  vi.useFakeTimers({ now: Date.parse('2026-03-06T15:00:00Z') });
  vi.stubGlobal('WebSocket', FakeSocket);
  vi.stubGlobal('chrome', { storage: {} });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

async function connected() {
  const stream = createBenzingaDirect(() => {});
  await stream.connect({ key, requestPermission: false });
  return stream;
}

/**
 * Sends one message in the older form, to the newest socket. `toUTCString` ends in GMT, and the
 * frame reader drops a date without a zone; `ahead` is in milliseconds.
 */
function publish(action: string, id: number, title = '', ahead = 0): void {
  const content = { title, created: new Date(Date.now() + ahead).toUTCString() };
  sockets.at(-1)!.onmessage!({ data: JSON.stringify({ kind: 'news', data: { action, id, content } }) });
}

test('an article a little ahead of the clock is given out when its time has come', async () => {
  const stream = await connected();
  sockets[0].onopen!();
  publish('Created', 1, 'Soon', 5000);
  publish('Created', 2, 'Too far', 61_000);
  // A message that repeats the key is dropped whole, so this title must not turn up.
  publish('Created', 3, `Echo ${key}`);
  expect(stream.read()).toEqual([]);
  // Both dates have passed after 62 s, yet the silence stays under the 75 s that would start a
  // reconnection.
  vi.advanceTimersByTime(62_000);
  expect(stream.read().map(({ headline }) => headline)).toEqual(['Soon']);
  publish('Deleted', 1);
  expect([stream.read()[0].withdrawn, stream.state().count]).toEqual([true, 0]);
});

test('a socket that never opens is tried again five times; a refused one never', async () => {
  const stream = await connected();
  // Six openings of 12 s and waits of 1, 2, 4, 8 and 16 s make 103 s, well within these ten
  // minutes.
  vi.advanceTimersByTime(600_000);
  expect([sockets.length, stream.state().label]).toEqual([6, 'À reconnecter']);
  await stream.connect({ key, requestPermission: false });
  sockets[6].onclose!({ code: 1008 });
  vi.advanceTimersByTime(600_000);
  expect([sockets.length, stream.state().label]).toEqual([7, 'Accès refusé']);
});
