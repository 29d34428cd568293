/** Whose code runs: a window of the browser, or the world outside. */
export interface Owner {
  alive: boolean;
  /** By how many ms the clock on this owner's wall is ahead of the true time. */
  wallAhead: number;
  /** On a busy computer its code runs only every so many ms. */
  pace?: number;
}

/** An answer on its way. */
interface WireAnswer {
  status: number;
  text: string;
}

interface Timer {
  id: number;
  at: number;
  order: number;
  owner: Owner;
  run(): void;
  every?: number;
}

const real = { Date, performance, setImmediate: globalThis.setImmediate };

/** Everything outside the browser. */
export const outside: Owner = { alive: true, wallAhead: 0 };

/**
 * A clock that only moves when told to, in place of the platform's. Each timer belongs to the window that set it and
 * dies with it; a window's wall clock may be wrong, its timers never are.
 */
export function playTime(start: number) {
  let now = start;
  let owner = outside;
  let last = 0;
  const heap: Timer[] = [];
  const known = new Map<number, Timer>();

  const before = (a: Timer, b: Timer) => a.at < b.at || (a.at === b.at && a.order < b.order);
  function push(timer: Timer): void {
    let at = heap.push(timer) - 1;
    while (at > 0) {
      const parent = (at - 1) >> 1;
      if (!before(heap[at], heap[parent])) break;
      [heap[at], heap[parent]] = [heap[parent], heap[at]];
      at = parent;
    }
  }
  function pop(): Timer {
    const first = heap[0];
    const tail = heap.pop()!;
    if (!heap.length) return first;
    heap[0] = tail;
    for (let at = 0; ; ) {
      let least = at;
      for (const child of [2 * at + 1, 2 * at + 2])
        if (child < heap.length && before(heap[child], heap[least])) least = child;
      if (least === at) return first;
      [heap[at], heap[least]] = [heap[least], heap[at]];
      at = least;
    }
  }

  function add(run: () => void, ms = 0, repeat = false, by = owner): number {
    const wait = Math.max(repeat ? 1 : 0, Number(ms) || 0);
    const timer = { id: ++last, at: now + wait, order: last, owner: by, run, ...(repeat && { every: wait }) };
    known.set(timer.id, timer);
    push(timer);
    return timer.id;
  }

  /** Runs code as its owner. Whatever it awaits goes on before the next timer, so it stays the owner's. */
  function as<Value>(who: Owner, run: () => Value): Value {
    const former = owner;
    owner = who;
    try {
      return run();
    } finally {
      owner = former;
    }
  }
  /** Lets everything end that needs no time. */
  const settle = () => new Promise<void>(done => void real.setImmediate(done));

  class PlayedDate extends real.Date {
    constructor(...given: [] | [number]) {
      super(...((given.length ? given : [wall()]) as [number]));
    }
    static override now = () => wall();
  }
  const wall = () => Math.floor(now) + owner.wallAhead;
  /** With it a page lets other tasks go first. */
  class PlayedChannel {
    port1 = { onmessage() {}, close() {} };
    port2 = { postMessage: () => add(() => this.port1.onmessage()) };
  }

  const replaced = {
    Date: PlayedDate,
    MessageChannel: PlayedChannel,
    performance: { now: () => now - start, mark() {}, measure() {}, timeOrigin: start },
    setTimeout: (run: () => void, ms?: number, ...given: []) => add(() => run(...given), ms),
    setInterval: (run: () => void, ms?: number) => add(run, ms, true),
    clearTimeout: (id?: number) => void known.delete(id!),
    clearInterval: (id?: number) => void known.delete(id!),
  };
  const names = Object.keys(replaced) as (keyof typeof replaced)[];
  const former = names.map(name => Object.getOwnPropertyDescriptor(globalThis, name)!);
  for (const name of names)
    Object.defineProperty(globalThis, name, { configurable: true, writable: true, value: replaced[name] });
  const { timeout } = AbortSignal;
  AbortSignal.timeout = ms => {
    const limit = new AbortController();
    add(() => limit.abort(new DOMException('', 'TimeoutError')), ms);
    return limit.signal;
  };

  return {
    settle,
    outside,
    now: () => now,
    owner: () => owner,
    /** Runs code of a window or of the world, and lets it come to rest. */
    async run<Value>(who: Owner, run: () => Value): Promise<void> {
      owner = who;
      run();
      await settle();
      owner = outside;
    },
    as,
    /** The same questions, answered as their owner would. */
    asked<Questions extends Record<string, () => unknown>>(who: Owner, questions: Questions): Questions {
      const entries = Object.entries(questions).map(([name, ask]) => [name, () => as(who, ask)]);
      return Object.fromEntries(entries);
    },
    /** Runs something later, as its owner. */
    later: (who: Owner, ms: number, run: () => void) => void add(run, ms, false, who),
    /** Makes a request of the running window: it is carried outside, and its answer comes back to its own window. */
    request(
      signal: AbortSignal | null | undefined,
      carry: () => Promise<WireAnswer | 'silence' | 'cut'>,
    ): Promise<Partial<Response>> {
      const window = owner;
      return new Promise((resolve, reject) => {
        if (signal?.aborted) return reject(signal.reason);
        signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
        add(
          async () => {
            const answer = await carry();
            if (answer === 'silence') return;
            const arrive = () => {
              if (answer === 'cut') return reject(new TypeError('Failed to fetch'));
              const { status, text } = answer;
              const ok = status >= 200 && status < 300;
              resolve({ ok, status, text: async () => text, json: async () => JSON.parse(text) });
            };
            add(arrive, 0, false, window);
          },
          0,
          false,
          outside,
        );
      });
    },
    async pass(ms: number): Promise<void> {
      const until = now + ms;
      await settle();
      while (heap.length && heap[0].at <= until) {
        const timer = pop();
        if (!known.has(timer.id)) continue;
        const { pace, alive } = timer.owner;
        const turn = pace ? Math.ceil(timer.at / pace) * pace : timer.at;
        if (alive && turn > timer.at) {
          timer.at = turn;
          timer.order = ++last;
          push(timer);
          continue;
        }
        if (timer.every === undefined || !timer.owner.alive) known.delete(timer.id);
        if (!timer.owner.alive) continue;
        now = timer.at;
        owner = timer.owner;
        timer.run();
        await settle();
        owner = outside;
        if (timer.every !== undefined && known.has(timer.id)) {
          timer.at = now + timer.every;
          timer.order = ++last;
          push(timer);
        }
      }
      now = until;
    },
    /** Gives the platform its clock back. */
    end(): void {
      for (const [index, name] of names.entries()) Object.defineProperty(globalThis, name, former[index]);
      AbortSignal.timeout = timeout;
    },
  };
}

/** A clock that is played. */
export type PlayedTime = ReturnType<typeof playTime>;
