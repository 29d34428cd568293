/** How a piece of work waits for its lock. */
export interface LockOptions<Value> {
  /** Ends the wait with the signal's reason; work that has begun goes on. */
  signal?: AbortSignal;
  /** Runs at once in place of the work when another holds the lock, instead of waiting. */
  whenTaken?: () => Value | Promise<Value>;
}

const mostTries = 10;

/** Those who wait for each lock that is held in this window, where the host has no locks. */
const held = new Map<string, Set<() => void>>();

/**
 * Runs a piece of work while no other window runs one under the same name. Where the host has no locks, the work of
 * this window still runs one after another.
 */
export async function withLock<Value>(
  name: string,
  run: () => Value | Promise<Value>,
  { signal, whenTaken }: LockOptions<Value> = {},
): Promise<Value> {
  signal?.throwIfAborted();
  const locks = globalThis.navigator?.locks as LockManager | undefined;
  if (!locks) return withWindowLock(name, run, { signal, whenTaken });
  // The platform refuses a signal beside `ifAvailable`: nobody waits there.
  const options = whenTaken ? { ifAvailable: true } : { signal };
  for (let tries = 1; ; tries++) {
    let hasBegun = false;
    try {
      return await locks.request(name, options, lock => {
        hasBegun = true;
        return lock || !whenTaken ? run() : whenTaken();
      });
    } catch (error) {
      // While a script opens a window the browser calls nobody back: a lock that comes then is lost, and its work not begun.
      const isLost = !hasBegun && !signal?.aborted && !(error instanceof DOMException);
      if (!isLost || tries === mostTries) throw error;
    }
  }
}

async function withWindowLock<Value>(
  name: string,
  run: () => Value | Promise<Value>,
  { signal, whenTaken }: LockOptions<Value>,
): Promise<Value> {
  const waiting = held.get(name);
  if (waiting && whenTaken) return whenTaken();
  if (waiting) {
    await new Promise<void>((resolve, reject) => {
      const leave = () => {
        waiting.delete(enter);
        reject(signal?.reason);
      };
      const enter = () => {
        signal?.removeEventListener('abort', leave);
        resolve();
      };
      waiting.add(enter);
      signal?.addEventListener('abort', leave, { once: true });
    });
  } else held.set(name, new Set());
  try {
    return await run();
  } finally {
    const queue = held.get(name)!;
    const [next] = queue;
    if (next) {
      queue.delete(next);
      next();
    } else held.delete(name);
  }
}
