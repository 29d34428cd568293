/*
 * Runs the macro source against a stub service and its storage, from the first request to what a
 * later session finds. Each test sets the answers by path, lets service.finish carry the load to
 * its end, then looks at the result, the store's view and the requests made. A second source over
 * the same storage plays the next session, so whatever it knows must have been saved. The bare
 * calls of service.paths() between two loads clear the record, and the checks after them see new
 * requests alone.
 */
import { afterEach, expect, test } from 'vitest';
import { calendarDay as day } from '../../../market-time/time/clock';
import { endStub, stubService } from '../stub-service.fixture';
import { createFxMacroSource } from './macro-source';

/**
 * Half an hour after the release of the February row: 6 February 13:30 UTC plus 28 days is 6 March
 * 13:30. That value therefore counts as already published.
 */
const now = Date.parse('2026-03-06T14:00:00Z');

// Takes the stub down after each test, so that nothing of it reaches the next one.
afterEach(endStub);

/** One month's value of a US series, published on the sixth of the next month. */
const row = (month: string, val: number) => ({
  date: `${month}-01`,
  val,
  announcement_datetime: (Date.parse(`${month}-06T13:30:00Z`) + 28 * day) / 1000,
  announcement_id: `a${month}`,
  observation_id: `o${month}`,
  publication_time_status: 'confirmed',
  publication_time_precision: 'minute',
});
/**
 * One whole page: has_more is false and total_count equals the number of rows. Answers in several
 * pages overwrite the pagination.
 */
const series = (indicator: string, unit: string, ...data: object[]) => ({
  currency: 'USD',
  indicator,
  unit,
  selected_series_id: 's',
  data,
  pagination: { has_more: false, total_count: data.length },
});
const member = (name: string) => ({ name, coverage: { available: true } });

/** A service with two US series, the second one in many pages. */
function usService() {
  const service = stubService(now);
  const { answers } = service;
  answers['/v1/catalogue'] = { results: [], total: 0, pages: 1, page: 1 };
  answers['/v1/data_catalogue/usd'] = {
    catalogue: { unemployment: member('Unemployment'), effr: member('Funds rate') },
  };
  answers['/v1/calendar/usd'] = {
    data: [
      {
        release: 'unemployment',
        announcement_datetime: Date.parse('2026-03-06T13:30:00Z') / 1000,
        unit: '%',
      },
    ],
  };
  // Newest first, as the rates below are too.
  answers['/v1/announcements/usd/unemployment'] = series(
    'unemployment',
    '%',
    row('2026-02', 4.2),
    row('2026-01', 4.1),
  );
  // One value a day for 250 days, the newest dated the day before now.
  const rates = Array.from({ length: 250 }, (_, place) => ({
    date: new Date(now - (place + 1) * day).toISOString().slice(0, 10),
    val: 3.5,
  }));
  answers['/v1/announcements/usd/effr'] = ({ searchParams }) => {
    const offset = Number(searchParams.get('offset'));
    // Pages of 100 make three requests: offsets 0 and 100 announce more, while at 200 the sum 300
    // is past 250 and the series ends with 50 rows.
    const more = offset + 100 < rates.length;
    return {
      ...series('effr', '%', ...rates.slice(offset, offset + 100)),
      dataset_version: '1',
      pagination: { has_more: more, next_offset: offset + 100, total_count: rates.length },
    };
  };
  // Both series have a readable predictions answer without any rows, so a test about observations
  // sees no forecast failures.
  for (const indicator of ['unemployment', 'effr'])
    answers[`/v1/predictions/usd/${indicator}`] = series(indicator, '%');
  return service;
}

test('without a key only US series are read, and only once', async () => {
  const service = stubService(now);
  service.answers['/v1/announcements/usd/unemployment'] = series('unemployment', '%', row('2026-02', 4.2));
  const source = createFxMacroSource(service.storage);
  const result = await service.finish(source.load({ countries: ['US', 'DE', 'FR'] }));
  // Of the three countries asked for, the two that share EUR bring no series without a key, just a
  // message that names them.
  expect(result).toMatchObject({ loaded: 1, publicMode: true, requests: 4 });
  expect(result.message).toContain('DE, FR : les séries EUR');
  expect(result.message).toContain('EUR : clé FXMacroData requise.');
  service.paths();

  const restored = createFxMacroSource(service.storage);
  await restored.restore();
  // The second source has made no request yet, so this value can come from storage alone.
  expect(restored.read().map(({ actual }) => actual)).toEqual(['4.2%']);
  service.answers['/v1/announcements/usd/gdp'] = new Response('', { status: 500 });
  expect(await service.finish(restored.load())).toMatchObject({ cached: 1 });
  // The stored series counts as cached and isn't asked for again, even though this load does go to
  // the service for others.
  expect(service.paths()).not.toContain('/v1/announcements/usd/unemployment');
});

test('a key that can’t be sent sends nothing', async () => {
  const service = stubService(now);
  // The key contains a line break. The load still resolves, with the refusal as a failure in its
  // result, and stops before the first request.
  const result = await service.finish(createFxMacroSource(service.storage).load({ credential: 'a\nb' }));
  expect(result.failures).toEqual([{ kind: 'rights', message: 'Clé FXMacroData invalide.' }]);
  expect(service.requests).toEqual([]);
});

test('the collection of all US series fills the schedule and needs no request the next time', async () => {
  const service = usService();
  const source = createFxMacroSource(service.storage);
  const options = { credential: 'cle', fullCatalogue: true };
  expect(await service.finish(source.load(options))).toMatchObject({ loaded: 2, failures: [] });
  // The 252 rows are the 2 of unemployment and the 250 of effr, which shows that all three pages
  // were joined.
  expect(source.collectionStatus()).toMatchObject({ state: 'complete', done: 2, total: 2, rows: 252 });
  // The calendar gives just the release and its time; the actual and previous values come from the
  // two observations of the series.
  expect(source.readSchedule()).toMatchObject([
    { indicator: 'unemployment', actual: '4.2%', previous: '4.1%' },
  ]);
  service.paths();

  const next = createFxMacroSource(service.storage);
  expect(await service.finish(next.load(options))).toMatchObject({ cached: 2, requests: 0 });
  await service.finish(next.load({ ...options, force: true, changedIndicators: ['unemployment'] }));
  // A forced update reads a recent window, not the whole history: here the 40 days up to today.
  expect(service.requests[0].query).toMatchObject({ start_date: '2026-01-25', end_date: '2026-03-06' });
  // The exact list shows that effr, which didn't change, is left alone, and that the forecasts are
  // read again with the observations.
  expect(service.paths()).toEqual(['/v1/announcements/usd/unemployment', '/v1/predictions/usd/unemployment']);
});

test('a collection that was stopped goes on with the page where it stood', async () => {
  const service = usService();
  const stop = new AbortController();
  const effr = service.answers['/v1/announcements/usd/effr'] as (url: URL) => object;
  service.answers['/v1/announcements/usd/effr'] = (url: URL) => {
    // The abort strikes while the third page is being answered, after the pages at 0 and 100 have
    // arrived.
    if (url.searchParams.get('offset') === '200') stop.abort();
    return effr(url);
  };
  const options = { credential: 'cle', fullCatalogue: true };
  const source = createFxMacroSource(service.storage);
  // A stop by the caller rejects the load, unlike a failure of the service, which is listed in the
  // result.
  await expect(service.finish(source.load({ ...options, signal: stop.signal }))).rejects.toThrow();
  // unemployment is the one series done; effr, cut off in its last page, doesn't count.
  expect(source.collectionStatus()).toMatchObject({ state: 'paused', done: 1 });
  service.paths();

  const next = createFxMacroSource(service.storage);
  await service.finish(next.load(options));
  const offsets = service.requests.filter(({ path }) => path.endsWith('announcements/usd/effr'));
  // The new session asks for the first page again and then goes straight to 200. Offset 100 is
  // missing because that page was kept on the device.
  expect(offsets.map(({ query }) => query.offset)).toEqual(['0', '200']);
  expect(next.collectionStatus()).toMatchObject({ state: 'complete', done: 2 });
});

test('a quota in the forecasts keeps the observations and stops the rest', async () => {
  const service = usService();
  service.answers['/v1/predictions/usd/unemployment'] = () => new Response('', { status: 429 });
  const source = createFxMacroSource(service.storage);
  const result = await service.finish(source.load({ credential: 'cle', fullCatalogue: true }));
  expect(result.failures).toMatchObject([{ kind: 'quota', surface: 'predictions' }]);
  // Both observations of unemployment are there although the forecasts for them were refused.
  expect(source.read().map(({ indicator }) => indicator)).toEqual(['unemployment', 'unemployment']);
  // The refused request is the last one made: after a quota nothing more is asked for.
  expect(service.requests.at(-1)!.path).toBe('/v1/predictions/usd/unemployment');
});

test('what can’t be stored isn’t taken over, and the trader hears of it', async () => {
  const service = usService();
  const { set } = service.storage;
  // Just the write that contains the unemployment entry fails; other writes go through to the real
  // stub.
  service.storage.set = async values => {
    if ('fxMacroDataCacheV1:USD:unemployment' in values) throw new Error('full');
    return set(values);
  };
  const source = createFxMacroSource(service.storage);
  const result = await service.finish(source.load({}));
  expect(result.failures.find(({ kind }) => kind === 'storage')?.message).toContain('Sauvegarde locale');
  // The answer did arrive, but a series that couldn't be written doesn't appear in memory either,
  // so both stay in step.
  expect(source.read()).toEqual([]);
  expect(source.storageStatus()).toMatchObject({ persistent: false });
});
