/*
 * Checks how faults show in the hub's frames and the REST answers of an in-process world. A helper
 * signs in, subscribes to one contract and lets twenty seconds pass; the tests then compare what
 * it collected, or set further faults on the world it returns. Timers are fake, so whatever waits
 * on one moves only when a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newYorkTime } from './clock';
import type { AnswerFault, FaultChange } from './faults';
import { connectInProcess } from './in-process';
import { createWorld } from './world';

// The fake time starts at the moment at which the world is created, so trade timestamps can be
// compared with Date.now().
beforeEach(() => void vi.useFakeTimers({ now: newYorkTime('2026-03-06T10:05') }));
afterEach(() => void vi.useRealTimers());

interface Frame {
  type?: number;
  target?: string;
  invocationId?: string;
  error?: string;
  arguments?: [string, { timestamp: string }[] | { timestamp: string }];
}

/** A page that is signed in, and everything that the market hub tells it. */
async function connect(faults: FaultChange = {}) {
  const world = createWorld({ at: '2026-03-06T10:05' });
  // Set before the socket opens, so that a fault of the handshake can take effect.
  world.faults.set(faults);
  const { fetch, WebSocket } = connectInProcess(world);
  const token = world.tokens.issue('demo');
  const post = (path: string, signal?: AbortSignal) =>
    fetch(`http://desk/api${path}`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}` },
      body: '{}',
      signal,
    });

  const socket = new WebSocket(`ws://desk/hubs/market?access_token=${token}`);
  const frames: Frame[] = [];
  const seen = { closed: false, junk: false };
  const say = (frame: object) => socket.send(`${JSON.stringify(frame)}\x1e`);
  // The handshake must be the first frame; it names the protocol of all that follow.
  socket.addEventListener('open', () => say({ protocol: 'json', version: 1 }));
  socket.addEventListener('close', () => {
    seen.closed = true;
  });
  socket.addEventListener('message', event => {
    // Each frame ends with \x1e and one message may hold several, so the empty piece after the
    // last mark is dropped.
    for (const text of (event as MessageEvent<string>).data.split('\x1e').filter(Boolean))
      try {
        frames.push(JSON.parse(text));
      } catch {
        seen.junk = true;
      }
  });
  // Lets the socket open and the handshake pass before anything is subscribed.
  await vi.advanceTimersByTimeAsync(10);
  const [{ id }] = world.contracts.available;
  // The invocation ids count from 1: quotes are '1', trades '2' and market depth '3'.
  for (const [at, method] of ['Quotes', 'Trades', 'MarketDepth'].entries())
    say({ type: 1, invocationId: String(at + 1), target: `SubscribeContract${method}`, arguments: [id] });
  await vi.advanceTimersByTimeAsync(20_000);
  const times = frames
    .filter(({ target }) => target === 'GatewayTrade')
    .flatMap(frame => frame.arguments![1])
    .map(({ timestamp }) => Date.parse(timestamp));
  return { world, post, frames, seen, times };
}

// Each row holds a fault, how to read an answer, and the reading expected of the spoiled one. The
// last fault is for another path, so even the first answer is a plain 200.
test.each<[AnswerFault, (answer: Response) => unknown, unknown]>([
  [{ status: 429 }, ({ status }) => status, 429],
  [{ errorCode: 9 }, async answer => (await answer.json()).errorCode, 9],
  [{ answer: 'malformed' }, answer => answer.json().catch(() => 'unreadable'), 'unreadable'],
  [{ path: '/Order/search', status: 500 }, ({ status }) => status, 200],
])('the fault %o spoils the answers that it fits, as often as it says', async (fault, read, expected) => {
  const { post } = await connect({ answers: [{ ...fault, times: 1 }] });
  const answers = await Promise.all([0, 1].map(async () => read(await post('/Account/search'))));
  // By now the single use is spent, so this answer shows what a sound one reads as. For the first
  // row the pair above must be 429 and then this value.
  const sound = await read(await post('/Account/search'));
  expect(answers).toEqual([expected, sound]);
});

test('an answer comes late, or never', async () => {
  const { post, world } = await connect({ answers: [{ delay: 5000 }] });
  const answered = vi.fn();
  void post('/Account/search').then(answered);
  // The answer is due after 5000 ms: 4900 is just short of it, and the 200 that follow carry the
  // clock past it.
  await vi.advanceTimersByTimeAsync(4900);
  expect(answered).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(answered).toHaveBeenCalledTimes(1);
  world.faults.set({ answers: [{ answer: 'silence' }] });
  const given = post('/Account/search', AbortSignal.abort(new Error('given up')));
  await expect(given).rejects.toThrow('given up');
});

test('a sound hub tells every trade once, in order and at once', async () => {
  const { times, seen, frames } = await connect();
  expect(times.length).toBeGreaterThan(50);
  expect(times).toEqual(times.toSorted((a, b) => a - b));
  // The clock stands still after the helper's last advance, so this is the age of the newest trade
  // when the twenty seconds ended.
  expect(Date.now() - times.at(-1)!).toBeLessThan(1000);
  expect([seen, frames.some(({ error }) => error)]).toEqual([{ closed: false, junk: false }, false]);
});

test('a hub can be silent, refuse, and keep, lose or mix its trades', async () => {
  // Not even a reply to the handshake arrives.
  expect((await connect({ hubs: { silent: true } })).frames).toEqual([]);
  expect((await connect({ hubs: { refuseHandshake: true } })).seen.closed).toBe(true);
  const refused = await connect({ hubs: { refuse: ['SubscribeContractMarketDepth'] } });
  // Only the subscription to market depth, the third, comes back with an error.
  expect(refused.frames.filter(({ error }) => error).map(({ invocationId }) => invocationId)).toEqual(['3']);

  const late = await connect({ hubs: { lateTrades: 3000 } });
  // With trades held for 3000 ms, the newest one told must be more than 2979 ms old.
  expect(Date.now() - late.times.at(-1)!).toBeGreaterThan(3000 - 21);
  expect((await connect({ hubs: { loseTrades: true } })).times).toEqual([]);
  const { times } = await connect({ hubs: { reorderTrades: true } });
  expect(times).not.toEqual(times.toSorted((a, b) => a - b));
});

test('connections and sessions end on demand', async () => {
  for (const [now, expected] of [
    ['cut', { closed: true, junk: false }],
    ['close', { closed: true, junk: false }],
    ['junk', { closed: false, junk: true }],
    ['expire', { closed: false, junk: false }],
  ] as const) {
    // Each round has a world of its own, so an expired session or a cut socket doesn't reach the
    // next.
    const { world, seen, post, frames } = await connect();
    world.faults.set({ now });
    await vi.advanceTimersByTimeAsync(10);
    expect(seen, now).toEqual(expected);
    // Type 7 is the hub protocol's close message: 'close' announces the end, while 'cut' drops the
    // socket without it.
    expect(frames.at(-1)?.type === 7, now).toBe(now === 'close');
    // Only 'expire' touches the token: the socket stays open, but the next request gets a 401.
    expect((await post('/Account/search')).status, now).toBe(now === 'expire' ? 401 : 200);
  }
});
