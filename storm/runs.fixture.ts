import { expect, test } from 'vitest';
import { brokers } from './brokers';
import { createDice } from './dice';
import { knownRuns } from './known-runs';

/** So many days on which nothing goes wrong. */
const calmDays = 25;

/** Plays what once went wrong at a broker, then as many random runs as a test run can take. */
export function testRuns(broker: string, seeds: number): void {
  const { make, makeCalm, play } = brokers[broker];

  test.each(knownRuns[broker])('%s', async (_, lines) => {
    expect((await play(lines)).breaches).toEqual([]);
  });

  test(`nothing rings on a calm day at ${broker}`, async () => {
    const broken: Record<string, string[]> = {};
    for (let seed = 1; seed <= calmDays; seed++) {
      const { breaches } = await play(makeCalm(createDice(seed)));
      if (breaches.length)
        broken[`npm run storm -- --calm --broker ${broker} --seeds 1 --from ${seed}`] = breaches;
    }
    expect(broken).toEqual({});
  }, 600_000);

  test(`no random run at ${broker} keeps an exit back or loses a protection in silence`, async () => {
    const broken: Record<string, string[]> = {};
    for (let seed = 1; seed <= seeds; seed++) {
      const { breaches } = await play(make(createDice(seed)));
      if (breaches.length) broken[`npm run storm -- --broker ${broker} --seeds 1 --from ${seed}`] = breaches;
    }
    expect(broken).toEqual({});
  }, 600_000);
}
