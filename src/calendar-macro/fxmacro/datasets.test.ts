/*
 * Checks paged reads and merges against a scripted service that hands out prepared answers in
 * order and records each offset asked for. The row and page builders derive ids, values and
 * pagination from positions, so a joined result can be compared with one long run of rows. The
 * paging tests cover resuming, starting again, ending and failing; the last test covers merging.
 */
import { expect, test } from 'vitest';
import { sortedJson } from '../../shell/values/same-json';
import { type FxQuery, type FxRawDataset, fxAllPages, fxMergeDataset } from './datasets';

/**
 * Values and ids follow the position, so rows(0, 200) followed by rows(200, 50) equals rows(0,
 * 250), and a gap or a repeated page would show.
 */
const rows = (from: number, count: number) =>
  Array.from({ length: count }, (_, place) => ({ val: from + place, observation_id: `o${from + place}` }));
const head = { currency: 'USD', indicator: 'effr', dataset_version: '7' };
/**
 * With the default total, page(100, 100) announces more at offset 200, while page(200, 50) reaches
 * 250 and ends the read.
 */
const page = (offset: number, count: number, total = 250) => ({
  ...head,
  data: rows(offset, count),
  pagination: { has_more: offset + count < total, next_offset: offset + count, total_count: total },
});

/** Answers in order; tells which offsets were asked for. */
function service(...answers: object[]) {
  const offsets: unknown[] = [];
  const get = async (_: string, { offset }: FxQuery) => {
    offsets.push(offset);
    return answers.shift();
  };
  return { get, offsets };
}

test('a read that was stopped goes on where it was, when the first page is still the same', async () => {
  // As the browser's storage gives it back.
  const saved = JSON.parse(sortedJson(page(0, 200)));
  const resume: FxRawDataset = { payload: saved, fetchedAt: 0, complete: false, pages: 2 };
  // The first page is asked for again only to compare it with the saved rows; the next request
  // then jumps to 200, past the saved second page.
  const { get, offsets } = service(page(0, 100), page(200, 50));
  const progress: unknown[] = [];
  const whole = await fxAllPages(
    get,
    '',
    {},
    {
      resume,
      onPage: ({ pages, rows, complete }) => void progress.push([pages, rows, complete]),
    },
  );
  expect(offsets).toEqual([0, 200]);
  // The first report already counts the 2 saved pages and 200 rows, though only one request has
  // been made.
  expect(progress).toEqual([
    [2, 200, false],
    [3, 250, true],
  ]);
  expect(whole.data).toEqual(rows(0, 250));

  // A total of 251 instead of the saved 250 means the saved rows are no longer trusted as a
  // beginning, so reading starts over and asks for offset 100 too.
  const changed = service(page(0, 100, 251), page(100, 100, 251), page(200, 51, 251));
  await fxAllPages(changed.get, '', {}, { resume });
  expect(changed.offsets).toEqual([0, 100, 200]);

  // This service has no answers, so a single request would fail the read; a complete copy whose
  // total matches its 250 rows is returned without one.
  const finished = service();
  const complete = { ...resume, complete: true, payload: page(0, 250) };
  expect((await fxAllPages(finished.get, '', {}, { resume: complete })).data).toHaveLength(250);
  expect(finished.offsets).toEqual([]);
});

test('without word on further pages a full one is followed by another', async () => {
  // 100 rows fill a page, so another is asked for at 0 + 100; the 99 that follow are fewer than a
  // page and end the read.
  const { get, offsets } = service({ ...head, data: rows(0, 100) }, { ...head, data: rows(100, 99) });
  expect((await fxAllPages(get, '', {})).data).toHaveLength(199);
  expect(offsets).toEqual([0, 100]);
});

// Each name is a piece of the expected error message. In the third case 100 + 100 + 49 gives 249
// rows where 250 were announced.
test.each([
  ['Prochain offset', [{ ...page(0, 100), pagination: { has_more: true, next_offset: 0 } }]],
  ['Page vide', [{ ...head, data: [], pagination: { has_more: true } }]],
  [
    'Nombre total',
    [page(0, 100), page(100, 100), page(200, 49)].map((one, place) =>
      place === 2 ? { ...one, pagination: { has_more: false, total_count: 250 } } : one,
    ),
  ],
  ['La série ou sa version', [page(0, 100), { ...page(100, 100), dataset_version: '8' }]],
  ['incompatibles', [{ error: 'x' }]],
])('a gap or a mix is a failure: %s', async (message, answers) => {
  await expect(fxAllPages(service(...answers).get, '', {})).rejects.toThrow(message);
});

test('new rows replace those they correct; another unit is another series', () => {
  const before = {
    ...head,
    unit: '%',
    data: [
      { id: 'b', date: '2026-02-02', val: 1 },
      { id: 'a', date: '2026-02-01', val: 2 },
    ],
  };
  const after = {
    ...head,
    unit: '%',
    data: [
      { id: 'a', date: '2026-02-01', val: 3 },
      { id: 'c', date: '2026-02-03', val: 4 },
    ],
  };
  // Row a is in both answers and the later value 3 wins; the result is sorted by date, newest
  // first, and the total is counted anew as 3.
  const merged = fxMergeDataset(before, after);
  expect(merged.data.map(({ id, val }) => [id, val])).toEqual([
    ['c', 4],
    ['b', 1],
    ['a', 3],
  ]);
  expect(merged.pagination).toMatchObject({ total_count: 3, has_more: false });
  expect(() => fxMergeDataset(before, { ...after, unit: 'Index' })).toThrow('rechargement intégral');
});
