/*
 * Runs each row of the tables in two windows of one browser: both prepare and open the dialog, a
 * makes its changes, then b, and the stored record and both pages are polled until they agree with
 * the row. No step here clears the storage between tests, so a later row starts from what the
 * earlier ones left. At the end one window is reloaded and checked again.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Road, roadOf, started, walk } from './open';
import { chart } from './two-windows/chart';
import { ideas } from './two-windows/ideas';
import { journal } from './two-windows/journal';
import { news } from './two-windows/news';
import { recognition } from './two-windows/recognition';
import { look, open, type Row, shownBy, take } from './two-windows/row';
import { tables } from './two-windows/tables';
import { trading } from './two-windows/trading';

const table = Object.entries({ chart, journal, news, trading, ideas, recognition, tables }).flatMap(
  ([area, rows]) => rows.map(row => [`${area}: ${row.record}`, row] as const),
);

/** Two windows of one browser, open all the time. */
let a: Road;
let b: Road;
let leave = () => {};
let walked: Promise<void>;

beforeAll(async () => {
  const left = new Promise<void>(resolve => {
    // The walk waits for this promise, so both windows stay open until afterAll resolves it.
    leave = resolve;
  });
  await new Promise<void>((resolve, reject) => {
    walked = walk({ at: '2026-03-06T09:40', held: true }, async road => {
      const second = await road.openWindow('/');
      await started(second);
      [a, b] = [road, roadOf(road.desk, second)];
      resolve();
      await left;
    });
    // A walk that fails before both windows have started fails the setup at once, which would
    // otherwise stay pending.
    walked.catch(reject);
  });
});
afterAll(() => {
  leave();
  return walked;
});

async function expectShown({ page }: Road, row: Row): Promise<void> {
  const expected = shownBy(row);
  await expect.poll(() => look(page, row, expected)).toEqual(expected);
}

test.for(table)('%s keeps what either window changes', async ([, row]) => {
  for (const window of [a, b]) {
    await take(window, row.first ?? []);
    await open(window.page, row);
  }
  await take(a, row.a);
  await take(b, row.b);
  await expect
    .poll(() => a.page.evaluate(key => panel.local.get(key), row.record))
    .toMatchObject({ [row.record]: row.stored });
  for (const window of [a, b]) await expectShown(window, row);
});

describe('after a reload', () => {
  beforeAll(() => a.reload());
  // A Map keeps the last value of a repeated key: of the two chartOverlays rows, only the second
  // is checked here.
  const newest = new Map(table);
  test.for([...newest])('%s is as both windows left it', async ([, row]) => {
    await take(a, row.first ?? []);
    await expectShown(a, row);
  });
});
