import { createServer, type Server } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { beforeEach, inject } from 'vitest';

/** Stands for the first place. No system gives out a port below 32768 by itself. */
const firstPort = 28_470;

/** Takes a place by listening on its port, which is free again however a run ends. Nothing while another has it. */
const take = (port: number) =>
  new Promise<Server | undefined>(resolve => {
    const place = createServer();
    place.once('error', () => resolve(undefined));
    place.listen(port, '127.0.0.1', () => resolve(place));
  });

// A machine walks as many roads at once as one run does. With four runs side by side each page would get a quarter of what
// it needs, and all of them would be late.
beforeEach(async () => {
  while (true) {
    // Also before the first try: whoever has just had a turn lets the others go first.
    await wait(100);
    for (const index of inject('browsers').keys()) {
      const place = await take(firstPort + index);
      if (place) return () => void place.close();
    }
  }
}, 900_000);
