import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { untilAborted } from '../shell/abortable';
import { askTwice } from './ask-twice';

beforeEach(
  () => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] }),
);
afterEach(() => void vi.useRealTimers());

/** Requests with answers after so many ms each; `open` counts those that hold a connection. */
function service(delays: number[]) {
  const state = { asked: 0, open: 0 };
  async function ask(signal: AbortSignal): Promise<number> {
    const number = state.asked++;
    state.open++;
    const answer = new Promise<number>(resolve => setTimeout(() => resolve(number), delays[number]));
    return untilAborted(answer, signal).finally(() => void state.open--);
  }
  return { state, ask };
}

test.each([
  ['a quick answer needs no second question', [100], 100, 0],
  ['a lost question is repeated', [60_000, 100], 3100, 1],
  ['a slow answer still counts', [4000, 60_000], 4000, 0],
  ['the repeat is awaited once the first is given up', [60_000, 6000], 9000, 1],
])('%s', async (_, delays, ms, expected) => {
  const { state, ask } = service(delays);
  let reply: number | undefined;
  void askTwice(ask).then(value => (reply = value));
  await vi.advanceTimersByTimeAsync(ms - 1);
  expect(reply).toBeUndefined();
  await vi.advanceTimersByTimeAsync(1);
  expect([reply, state.open]).toEqual([expected, 0]);
});

test('questions without an answer hold one connection after 5 s, and none once they are called off', async () => {
  const { state, ask } = service([60_000, 60_000]);
  const caller = new AbortController();
  const reply = askTwice(ask, caller.signal).catch(error => error.name);
  await vi.advanceTimersByTimeAsync(5000);
  expect(state).toEqual({ asked: 2, open: 1 });
  caller.abort();
  expect(await reply).toBe('AbortError');
  expect(state.open).toBe(0);
});
