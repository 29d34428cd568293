/** The moment that the desk plays: `at` was played at the real time `since`, and time runs `speed` times as fast. */
export interface PlayedClock {
  at: number;
  since: number;
  speed: number;
}

/**
 * Makes a page or a worker live in the played moment: `Date` is the only clock that the product reads, and waits of
 * a second and more belong to the played time. Shorter ones are for the eye and stay. Its source also runs as a
 * script of its own, so it uses nothing from outside.
 */
export function playClock({ at, since, speed }: PlayedClock): void {
  const RealDate = Date;
  const now = () => Math.floor(at + (RealDate.now() - since) * speed);
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, args, self) => Reflect.construct(target, args.length ? args : [now()], self),
    apply: () => new RealDate(now()).toString(),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  });
  for (const name of ['setTimeout', 'setInterval'] as const) {
    const real = globalThis[name] as (run: TimerHandler, wait?: number, ...values: unknown[]) => number;
    const played = (run: TimerHandler, wait = 0, ...values: unknown[]) =>
      real(run, wait < 1000 ? wait : wait / speed, ...values);
    Object.assign(globalThis, { [name]: played });
  }
}

/** Lets the workers that this page starts live in the played moment, too. */
export function playWorkerClocks(clock: PlayedClock): void {
  const start = `data:text/javascript,${encodeURIComponent(`(${playClock})(${JSON.stringify(clock)})`)}`;
  globalThis.Worker = new Proxy(Worker, {
    construct(target, [url, options]: [string | URL, WorkerOptions?]) {
      const imports = [start, new URL(url, location.href).href].map(
        from => `import ${JSON.stringify(from)};`,
      );
      const script = new Blob(imports, { type: 'text/javascript' });
      return new target(URL.createObjectURL(script), options);
    },
  });
}
