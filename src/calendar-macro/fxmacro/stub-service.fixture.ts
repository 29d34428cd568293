import { vi } from 'vitest';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';

/** What a stubbed service answers: a record as JSON, or a whole response. */
export type StubAnswer = object | ((url: URL, request: Request) => object | Promise<object>);

/** Puts answers by their path in the place of the service, at a fixed moment. For tests. */
export function stubService(now: number, stored: Record<string, unknown> = {}) {
  vi.useFakeTimers({ now });
  const storage = createMemoryArea(stored);
  const answers: Record<string, StubAnswer> = {};
  const requests: { at: number; path: string; query: Record<string, string>; headers: Headers }[] = [];
  vi.stubGlobal('chrome', { storage: { local: storage }, permissions: { contains: async () => true } });
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const url = new URL(address);
    const headers = new Headers(init.headers);
    requests.push({
      at: Date.now() - now,
      path: url.pathname,
      query: Object.fromEntries(url.searchParams),
      headers,
    });
    const answer = answers[url.pathname];
    const body = typeof answer === 'function' ? await answer(url, new Request(address, init)) : answer;
    init.signal?.throwIfAborted();
    if (!body) return new Response('{}', { status: 404 });
    return body instanceof Response ? body : new Response(JSON.stringify(body));
  });
  return {
    storage,
    answers,
    requests,
    paths: () => requests.splice(0).map(({ path }) => path),
    /** Lets the played time run until some work has ended. */
    async finish<Value>(work: Promise<Value>): Promise<Value> {
      let isOver = false;
      const over = () => {
        isOver = true;
      };
      work.then(over, over);
      while (!isOver) await vi.advanceTimersByTimeAsync(50);
      return work;
    },
  };
}

/** Ends a test with a stubbed service; the gap after its last request must be over for the next one. */
export async function endStub(): Promise<void> {
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  vi.unstubAllGlobals();
}
