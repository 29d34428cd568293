import type { StorageArea } from '../src/shell/host';
import { createMemoryArea } from '../src/shell/storage/memory-area.fixture';
import type { Owner, PlayedTime } from './played-time';

interface Request {
  owner: Owner;
  start(): void;
}

/** The locks that all windows share. A closed window gives its own back. */
export function createLocks(time: PlayedTime) {
  const queues = new Map<string, Request[]>();

  /** Another process grants a lock: a busy window hears of it at its next turn only. */
  const grant = ({ owner, start }: Request) => time.later(owner, owner.pace ? 1 : 0, start);
  function next(name: string): void {
    const queue = queues.get(name) ?? [];
    while (queue.length && !queue[0].owner.alive) queue.shift();
    if (queue.length) grant(queue[0]);
  }
  function leave(name: string, request: Request): void {
    const queue = queues.get(name)!;
    const wasFirst = queue[0] === request;
    queue.splice(queue.indexOf(request), 1);
    if (wasFirst) next(name);
  }
  return {
    request<Value>(
      name: string,
      { signal, ifAvailable }: { signal?: AbortSignal; ifAvailable?: boolean },
      run: (lock: object | null) => Value | Promise<Value>,
    ): Promise<Value> {
      const queue = queues.get(name) ?? [];
      queues.set(name, queue);
      if (ifAvailable && queue.length) return Promise.resolve(run(null));
      return new Promise((resolve, reject) => {
        let started = false;
        const withdraw = () => {
          if (started) return;
          leave(name, request);
          reject(signal!.reason);
        };
        const request: Request = {
          owner: time.owner(),
          start() {
            if (started || !queue.includes(request)) return;
            started = true;
            signal?.removeEventListener('abort', withdraw);
            const done = (async () => run({}))();
            const end = () => leave(name, request);
            done.then(end, end);
            done.then(resolve, reject);
          },
        };
        signal?.addEventListener('abort', withdraw);
        queue.push(request);
        if (queue.length === 1) grant(request);
      });
    },
    /** The platform frees what a closed window held. */
    release(owner: Owner): void {
      for (const [name, queue] of queues) {
        const held = queue[0]?.owner === owner;
        for (const request of queue.filter(request => request.owner === owner))
          queue.splice(queue.indexOf(request), 1);
        if (held) next(name);
      }
    },
  };
}

/** A storage area of which each window hears in its own time. */
export function sharedArea(time: PlayedTime): StorageArea {
  const area = createMemoryArea();
  return {
    ...area,
    onChanged: {
      addListener(listener) {
        const owner = time.owner();
        area.onChanged.addListener(changes => time.later(owner, 1, () => listener(changes)));
      },
      removeListener() {},
    },
  };
}

/** Puts what a browser offers in place of the platform's. Gives what takes it away again. */
export function installBrowser(facilities: Record<string, unknown>): () => void {
  const names = Object.keys(facilities);
  const former = names.map(name => Object.getOwnPropertyDescriptor(globalThis, name));
  for (const name of names)
    Object.defineProperty(globalThis, name, { configurable: true, writable: true, value: facilities[name] });
  return () => {
    for (const [index, name] of names.entries())
      if (former[index]) Object.defineProperty(globalThis, name, former[index]);
      else Reflect.deleteProperty(globalThis, name);
  };
}
