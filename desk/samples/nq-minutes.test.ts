/*
 * Writes about 18 days of sample minutes, reads them back through the product's own importer, and
 * compares the result with the description and the tape.
 */
import { expect, test } from 'vitest';
import { readImportedNqArchive } from '../../src/recognition/archive/storage/import';
import { newYorkTime } from '../clock';
import { Tape } from '../market/tape';
import { describeNqMinutes, nqMinutesFile } from './nq-minutes';

test('the sample imports as it is described, over a change of the clocks, and ends at the last close', async () => {
  const [tape, now, years] = [new Tape(), newYorkTime('2026-03-11T09:25'), 0.05];
  const { name, ...described } = describeNqMinutes(now, years);
  const file = new File([...nqMinutesFile(tape, now, years).content()].map(String), name);
  const { metadata, c, scale } = await readImportedNqArchive(file, 'NY', () => {});
  const close = newYorkTime('2026-03-10T17:00');
  // The end names the start of the last minute, 16:59, hence 60 seconds before the close.
  expect(metadata).toMatchObject({ ...described, end: new Date(close - 60_000).toISOString() });
  // Imported closes are stored multiplied by `scale`.
  expect(c.at(-1)! / scale).toBe(tape.last({ offset: 0, volume: 'nq' }, close).price);
});
