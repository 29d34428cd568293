/*
 * Drives the whole calendar source against a stubbed service and a fake clock: loads, restores,
 * polling and the event stream. Answers are set by path and can be changed between steps, so a
 * test tells a story in order and each step depends on the state left by the one before. Calendars
 * made on the same storage stand for other windows or a later start. The recorded requests show
 * what was asked as well as what came back.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { endStub, stubService } from '../stub-service.fixture';
import { createFxMacroCalendar } from './calendar-source';

/**
 * One minute after the release below, so its value is already due.
 */
const now = Date.parse('2026-03-06T13:31:00Z');
const release = Date.parse('2026-03-06T13:30:00Z') / 1000;

afterEach(endStub);

const scheduled = (change: object = {}) => ({
  release: 'unemployment',
  name: 'Unemployment Rate',
  announcement_datetime: release,
  event_importance: 'high',
  ...change,
});
/**
 * Called without times it gives a valid answer with no rows, which is different from a failed
 * request.
 */
const values = (...times: number[]) => ({
  unit: '%',
  data: times.map(time => ({
    val: 4.2,
    announcement_datetime: time,
    publication_time_status: 'confirmed',
    publication_time_precision: 'minute',
  })),
});

function usService() {
  const service = stubService(now);
  service.answers['/v1/calendar/usd'] = { data: [scheduled()] };
  service.answers['/v1/announcements/usd/unemployment'] = values(release);
  service.answers['/v1/press-releases/usd'] = { data: [] };
  return service;
}
/**
 * A key is given, so a loaded window stays fresh for one minute instead of the fifteen of public
 * access.
 */
const options = { currencies: ['USD'], credential: () => 'cle' };
const valuePath = '/v1/announcements/usd/unemployment';

test('a published value comes with the listing, and goes when the publication was moved', async () => {
  const service = usService();
  const calendar = createFxMacroCalendar(service.storage);
  await service.finish(calendar.load(options));
  expect(calendar.readEvents()).toMatchObject([{ actual: 4.2, status: 'released' }]);
  expect(calendar.readNews()).toMatchObject([
    { headline: 'USD · Unemployment Rate : 4.2 %', importance: 90 },
  ]);

  // Takes the paths recorded so far, so that the check below sees only those of the second load.
  service.paths();
  expect(await service.finish(calendar.load(options))).toMatchObject({ loaded: 0, cached: 1 });
  expect(service.paths()).toEqual([]);

  // The values no longer hold the release, yet a forced load keeps the one already attached while
  // the listing still names the same moment.
  service.answers[valuePath] = values();
  await service.finish(calendar.load({ ...options, force: true }));
  expect(calendar.readNews()).toMatchObject([{ headline: 'USD · Unemployment Rate : 4.2 %' }]);
  // Moved by 60 seconds, the publication is a different moment. The old value must not follow it,
  // and the service has none for the new one.
  service.answers['/v1/calendar/usd'] = { data: [scheduled({ announcement_datetime: release + 60 })] };
  await service.finish(calendar.load({ ...options, force: true }));
  expect(calendar.readEvents()).toMatchObject([{ status: 'scheduled' }]);
  expect(calendar.readEvents()[0].actual).toBeUndefined();
});

test('without a key the other currencies are refused in words', async () => {
  const service = usService();
  const calendar = createFxMacroCalendar(service.storage);
  // The empty key means public access, where only USD is asked for. CAD is noted as a failure
  // before any request, which makes the result partial although USD loads.
  const asked = { currencies: ['USD', 'CAD'], credential: () => '' };
  const result = await service.finish(calendar.load(asked));
  expect(result).toMatchObject({ loaded: 1, publicMode: true, partial: true });
  expect(result.message).toContain('CAD : clé FXMacroData requise.');
});

test('a currency that another window has loaded stays on the device', async () => {
  const service = usService();
  service.answers['/v1/calendar/cad'] = { data: [scheduled({ release: 'cpi', name: 'CPI' })] };
  const [first, second] = [createFxMacroCalendar(service.storage), createFxMacroCalendar(service.storage)];
  // Both restore before either loads, so the second calendar doesn't know about USD when it saves
  // CAD. A save that wrote only its own memory would lose the first one's work.
  await Promise.all([first.restore(), second.restore()]);
  await service.finish(first.load(options));
  await service.finish(second.load({ ...options, currencies: ['CAD'] }));
  // A third calendar reads from storage alone, so it shows what was really kept.
  const later = createFxMacroCalendar(service.storage);
  await later.restore();
  expect(later.readEvents().map(({ currency }) => currency)).toEqual(['CAD', 'USD']);
});

test('what stands on the device comes back, without what its own clock disproves', async () => {
  const service = usService();
  await service.finish(createFxMacroCalendar(service.storage).load(options));
  const again = createFxMacroCalendar(service.storage);
  await again.restore();
  expect(again.readEvents()).toMatchObject([{ actual: 4.2 }]);

  // The clock now stands at 13:29:30, before both the download and the release. Records from a
  // future moment can't be right, so nothing is brought back.
  vi.setSystemTime(now - 90_000);
  const early = createFxMacroCalendar(service.storage);
  await early.restore();
  expect(early.readEvents()).toEqual([]);
});

const announced = (id: string, change: object = {}) => ({
  event_id: id,
  currency: 'USD',
  indicator: 'unemployment',
  timestamp: release,
  ...change,
});

test('without a stream each check takes over what was announced since, once', async () => {
  const service = usService();
  const calendar = createFxMacroCalendar(service.storage);
  const onUpdate = vi.fn();
  // Four announcements lead to one request for values: the second repeats an id, the third is in a
  // currency not asked for, and the fourth has an indicator that can't stand in an address.
  service.answers['/v1/announcements/changes'] = {
    data: [
      announced('1'),
      announced('1'),
      announced('2', { currency: 'GBP' }),
      announced('3', { indicator: 'a b' }),
    ],
    next_cursor: 'c1',
    has_more: false,
  };
  await service.finish(calendar.pollUpdates({ ...options, onUpdate }));
  await service.finish(calendar.pollUpdates({ ...options, onUpdate }));
  // With no cursor yet, the first check looks back one day from 13:31. The second continues from
  // `c1` and gets the same announcements again, but asks for no values.
  expect(service.requests.map(({ path, query }) => [path, query.since])).toEqual([
    ['/v1/announcements/changes', '2026-03-05T13:31:00.000Z'],
    [valuePath, undefined],
    ['/v1/announcements/changes', 'c1'],
  ]);
  expect(onUpdate).toHaveBeenCalledTimes(1);
  // No calendar was loaded, so the event is built from the series' own values, which carry no
  // importance.
  expect(calendar.readEvents()).toMatchObject([{ actual: 4.2, impact: 'Unknown' }]);
});

// Each row gives the status, how long checks then pause in milliseconds, and a part of the
// message: an hour for a refused key, a minute for a quota with no stated wait, five seconds for a
// server error.
test.each([
  [401, 3_600_000, 'accès aux publications à vérifier'],
  [429, 60_000, 'quota atteint'],
  [500, 5_000, 'contrôle des nouvelles indisponible'],
])('after HTTP %i the checks hold off', async (status, wait, message) => {
  const service = usService();
  const calendar = createFxMacroCalendar(service.storage);
  service.answers['/v1/announcements/changes'] = () => new Response('', { status });
  const first = await service.finish(calendar.pollUpdates(options));
  expect(first.message).toContain(message);
  const failedAt = Date.now();
  // Just before the wait ends a check must send nothing, so the count stays at one.
  vi.setSystemTime(failedAt + wait - 100);
  await service.finish(calendar.pollUpdates(options));
  expect(service.requests).toHaveLength(1);
  // Another key, or the end of the wait.
  if (status !== 401) vi.setSystemTime(failedAt + wait + 100);
  // After a refused key the clock stays inside the hour, and it is the new key alone that lifts
  // the pause. For the other two the key stays the same and the time has passed.
  await service.finish(
    calendar.pollUpdates({ ...options, credential: () => (status === 401 ? 'autre' : 'cle') }),
  );
  expect(service.requests).toHaveLength(2);
});

/** An event stream whose text the test writes. */
function openStream() {
  // The stream calls `start` while it is being constructed, so this is set before `write` can run.
  let control!: ReadableStreamDefaultController<Uint8Array>;
  const body = new ReadableStream<Uint8Array>({ start: given => void (control = given) });
  const write = (text: string) => control.enqueue(new TextEncoder().encode(text));
  return {
    response: new Response(body, { headers: { 'Content-Type': 'text/event-stream' } }),
    // The frame's id equals the announcement's own id, and the blank line at the end completes the
    // frame.
    announce: (id: string) =>
      write(`event: announcement\nid: ${id}\ndata: ${JSON.stringify(announced(id))}\n\n`),
  };
}

test('the stream takes over what it tells, and opens again before what wasn’t confirmed', async () => {
  const service = usService();
  const calendar = createFxMacroCalendar(service.storage);
  // One for each expected opening, as a response body can be read only once.
  const streams = [openStream(), openStream(), openStream()];
  let opened = 0;
  service.answers['/v1/stream/events'] = () => streams[opened++].response;
  // The resume id sent with each opening, null when there was none, which shows from where the
  // stream was asked to continue.
  const resumed = () =>
    service.requests
      .filter(({ path }) => path.includes('stream'))
      .map(({ headers }) => headers.get('Last-Event-ID'));

  await service.finish(calendar.startStream(options));
  await vi.advanceTimersByTimeAsync(500);
  expect(calendar.status()).toMatchObject({ mode: 'sse', connected: true });
  streams[0].announce('1');
  await vi.advanceTimersByTimeAsync(500);
  expect(calendar.readEvents()).toMatchObject([{ actual: 4.2 }]);

  // The value of announcement 2 can't be read, so its id isn't taken as done. The stream closes
  // and must resume after 1, or that publication would be lost.
  service.answers[valuePath] = () => new Response('', { status: 500 });
  streams[0].announce('2');
  await vi.advanceTimersByTimeAsync(500);
  expect(calendar.status()).toMatchObject({ mode: 'reconnecting', connected: false });
  service.answers[valuePath] = values(release);
  await vi.advanceTimersByTimeAsync(2500);
  expect(resumed()).toEqual([null, '1']);

  // Nothing comes any more.
  await vi.advanceTimersByTimeAsync(48_000);
  // After 48 seconds of silence the stream is opened a third time. The id is still 1, since the
  // second stream never sent anything to confirm.
  expect(resumed()).toEqual([null, '1', '1']);
  calendar.stopStream();
  expect(calendar.status()).toMatchObject({ mode: 'rest', connected: false });
});

test('a refused key ends the stream for good', async () => {
  const service = usService();
  const calendar = createFxMacroCalendar(service.storage);
  service.answers['/v1/stream/events'] = () => new Response('', { status: 401 });
  await service.finish(calendar.startStream(options));
  // A minute would be ample for a reconnection, so a single request shows that a refused key isn't
  // tried again.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(service.requests).toHaveLength(1);
  expect(calendar.status()).toMatchObject({ mode: 'rest', message: 'FXMacroData indisponible (HTTP 401).' });
});
