import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { withLock } from './locks';

const pause = (ms: number) => new Promise(done => setTimeout(done, ms));

test('a lock that came while a window opened is asked for again, and work that began is not repeated', async () => {
  const lost = () =>
    vi.spyOn(navigator.locks, 'request').mockRejectedValueOnce(new Error('callback no longer runnable'));
  lost();
  expect(await withLock('fenêtre', () => 'envoyé')).toBe('envoyé');
  const refused = vi.fn().mockRejectedValue(new Error('refusé'));
  lost();
  await expect(withLock('fenêtre', refused)).rejects.toThrow('refusé');
  expect(refused).toHaveBeenCalledOnce();
  vi.restoreAllMocks();
});

describe.each([
  ['with the locks of the host', true],
  ['on a host without locks', false],
])('%s', (_, hasLocks) => {
  beforeAll(() => {
    if (!hasLocks) Object.defineProperty(navigator, 'locks', { value: undefined, configurable: true });
  });
  afterAll(() => {
    if (!hasLocks) Reflect.deleteProperty(navigator, 'locks');
  });

  test('work of one name runs one after another, also past a failure', async () => {
    const log: string[] = [];
    const work = (name: string) =>
      withLock('compte', async () => {
        log.push(`${name} in`);
        await pause(5);
        log.push(`${name} out`);
        if (name === 'b') throw new Error('refusé');
        return name;
      });
    const results = await Promise.allSettled(['a', 'b', 'c'].map(work));
    expect(log).toEqual(['a in', 'a out', 'b in', 'b out', 'c in', 'c out']);
    expect(results.map(result => result.status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  });

  test('one who will not wait is told at once, and one who gave up never runs', async () => {
    let finish = () => {};
    const first = withLock('ordre', () => new Promise<void>(done => (finish = done)));
    await pause(5);
    expect(await withLock('ordre', () => 'envoyé', { whenTaken: () => 'occupé' })).toBe('occupé');
    const caller = new AbortController();
    const abandoned = vi.fn();
    const waiting = withLock('ordre', abandoned, { signal: caller.signal });
    caller.abort(new Error('annulé'));
    await expect(waiting).rejects.toThrow('annulé');
    const last = withLock('ordre', () => 'dernier');
    finish();
    await first;
    expect(await last).toBe('dernier');
    expect(abandoned).not.toHaveBeenCalled();
    expect(await withLock('ordre', () => 'envoyé', { whenTaken: () => 'occupé' })).toBe('envoyé');
  });
});
