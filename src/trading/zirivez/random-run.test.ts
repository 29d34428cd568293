import { expect, test } from 'vitest';
import { randomRun } from './random-run.fixture';

test('under random clicks and faults no entry leaves twice, goes elsewhere or is wrongly called accepted', async () => {
  const runs = [];
  for (let seed = 1; seed <= 200; seed++) runs.push(await randomRun(seed));
  expect(runs.flatMap(({ breaches }) => breaches)).toEqual([]);
  expect(new Set(runs.flatMap(({ outcomes }) => outcomes))).toEqual(
    new Set(['accepted', 'refused', 'unknown', 'unsent']),
  );
}, 240_000);
