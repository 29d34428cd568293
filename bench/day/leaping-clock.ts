declare global {
  /** The clock of this thread. */
  var leaps: LeapingClock;
  /** In a page: it and its workers do once what has fallen due. From the first turn on they do so only in turns. */
  var takeTurn: () => Promise<void>;
}

/** Between its leaps it runs as ever. */
interface LeapingClock {
  /** The sum of all leaps, in ms. */
  ahead: number;
  /** Waits end only by `ring`, not by themselves. */
  held: boolean;
  /** Ends the waits that are over. One that repeats does so once, however many turns it has missed. */
  ring(): void;
}

/**
 * Gives a thread a clock that can leap. Waits under 100 ms stay out of it. Its source also runs as a script of its
 * own, so it uses nothing from outside.
 */
export function installLeaps(ahead: number): void {
  const { setTimeout: once, setInterval: repeat, clearTimeout: clear } = globalThis;
  const realNow = Date.now;
  const waits = new Map<unknown, { due: number; period?: number; run(): void }>();
  globalThis.leaps = { ahead, held: false, ring };
  Date.now = () => realNow() + leaps.ahead;

  function ring(): void {
    const now = Date.now();
    const over = [...waits].filter(([, { due }]) => due <= now);
    for (const [handle, wait] of over.sort((a, b) => a[1].due - b[1].due)) {
      if (!waits.has(handle)) continue;
      if (wait.period) wait.due = now + wait.period;
      else end(handle as number);
      wait.run();
    }
  }
  function end(handle: number): void {
    waits.delete(handle);
    clear(handle);
  }
  const start =
    (real: typeof once, repeats: boolean) =>
    (run: (...values: unknown[]) => void, ms = 0, ...values: unknown[]) => {
      if (ms < 100) return real(run, ms, ...values);
      // A timer that never rings: its handle is what the caller expects of this platform.
      const handle = once(() => {}, 2 ** 30);
      waits.set(handle, {
        due: Date.now() + ms,
        period: repeats ? ms : undefined,
        run: () => run(...values),
      });
      return handle;
    };
  Object.assign(globalThis, {
    setTimeout: start(once, false),
    setInterval: start(repeat as typeof once, true),
    clearTimeout: end,
    clearInterval: end,
  });
  repeat(() => leaps.held || ring(), 50);
}

/** Lets the workers that a page starts follow its leaps. `source` is that of `installLeaps`. */
function leadWorkers(source: string): void {
  globalThis.Worker = new Proxy(Worker, {
    construct(target, [url, options]: [string | URL, WorkerOptions?]) {
      const follow = `globalThis.__name = value => value; (${source})(${leaps.ahead});
        new BroadcastChannel('leaps').onmessage = ({ data }) => Object.assign(leaps, data).ring();`;
      const imports = [
        `data:text/javascript,${encodeURIComponent(follow)}`,
        new URL(url, location.href).href,
      ];
      const script = new Blob(
        imports.map(from => `import ${JSON.stringify(from)};`),
        { type: 'text/javascript' },
      );
      return new target(URL.createObjectURL(script), options);
    },
  });
}

/** Gives a page its `takeTurn`. It runs before `installLeaps`, and keeps the real timers. */
function installTurns(): void {
  const { setTimeout: once, fetch: realFetch, requestAnimationFrame: realFrame } = globalThis;
  const rest = (ms: number) => new Promise(done => once(done, ms));

  // A request that the desk holds back on purpose is not waited for longer.
  const patience = 2000;
  const underWay = new Set<Promise<unknown>>();
  globalThis.fetch = (...request) => {
    const answer = realFetch(...request);
    const over = Promise.race([answer.catch(() => {}), rest(patience)]).then(() => {});
    underWay.add(over);
    void over.then(() => underWay.delete(over));
    return answer;
  };

  // Drawn without a graphics card, sixty frames a second would take most of the run.
  const frames = new Map<number, FrameRequestCallback>();
  let lastFrame = 0;
  globalThis.requestAnimationFrame = draw => {
    frames.set(++lastFrame, draw);
    return lastFrame;
  };
  globalThis.cancelAnimationFrame = id => void frames.delete(id);
  function drawFrame(): void {
    for (const [id, draw] of frames) realFrame(time => frames.delete(id) && draw(time));
  }
  setInterval(() => leaps.held || drawFrame(), 400);

  const workers = new BroadcastChannel('leaps');
  globalThis.takeTurn = async () => {
    await rest(30);
    // No request is to time out because of a leap.
    for (let count = 0; underWay.size && count < 3; count++) await Promise.all(underWay);
    leaps.held = true;
    workers.postMessage({ ahead: leaps.ahead, held: true });
    leaps.ring();
    drawFrame();
    // The workers' alarms have to be heard before the next leap.
    for (const _ of [1, 2]) await rest(20);
  };
}

/** What a page runs before its own scripts. tsx marks every function with its name, also those that run there. */
export const pageScript = `globalThis.__name = value => value;
  (${installTurns})(); (${installLeaps})(0); (${leadWorkers})(${JSON.stringify(String(installLeaps))});`;
