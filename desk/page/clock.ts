/** The moment that the desk plays: `at` was played at the real time `since`, and time runs `speed` times as fast. */
export interface PlayedClock {
  at: number;
  since: number;
  speed: number;
}

/** Makes every part of the page live in the played moment: `Date` is the only clock that the product reads. */
export function playClock({ at, since, speed }: PlayedClock): void {
  const RealDate = Date;
  const now = () => Math.floor(at + (RealDate.now() - since) * speed);
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, args, self) => Reflect.construct(target, args.length ? args : [now()], self),
    apply: () => new RealDate(now()).toString(),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  });
}
