/*
 * Feeds hand-made service rows to the normalizers and checks which become records, in what order
 * and with what values, then cuts a raw event stream at different places. Each row helper builds a
 * row that passes, and a case overrides only the fields it is about, so a failing case points to
 * one rule. The clock is a fixed argument, so the results don't depend on the day of the run.
 */
import { expect, test } from 'vitest';
import type { SseFrame } from '../../../shell/net/event-stream';
import { attachFxReleaseValues, normalizeFxCalendar, normalizeFxPressReleases } from './calendar-records';
import { createFxSseParser } from './sse-parser';

/**
 * Half an hour after the release below, so at this moment the release counts as past.
 */
const fetchedAt = Date.parse('2026-03-06T14:00:00Z');
/**
 * Rows carry their moment in Unix seconds, while events and `fetchedAt` use milliseconds.
 */
const seconds = Date.parse('2026-03-06T13:30:00Z') / 1000;
const options = { currency: 'usd', fetchedAt };
const scheduled = (change: object = {}) => ({
  release: 'unemployment',
  announcement_datetime: seconds,
  event_importance: 'HIGH',
  unit: '% YoY',
  ...change,
});
const calendar = (...data: object[]) => normalizeFxCalendar({ data }, options);

test('publications stand by time, those without a time last; unusable rows are left out', () => {
  // The `ppi` row has neither a stated date nor a usable day, and `a.b` isn't a slug, so both drop
  // out. The two rows with id `x` share one event id, and the later one replaces the earlier.
  const events = calendar(
    scheduled({
      release: 'gdp',
      time_announced: false,
      announcement_date: '2026-03-04',
      market_tier: 2,
      event_importance: '',
    }),
    scheduled({ release: 'ppi', time_announced: false }),
    scheduled({ release: 'a.b' }),
    scheduled({ release: 'cpi', release_time_assumed: true, date: '2026-01-01' }),
    scheduled({ release: 'fed-speech', event_type: 'speech', announcement_datetime: seconds + 60 }),
    scheduled({ calendar_event_id: 'x', name: 'old' }),
    scheduled({ calendar_event_id: 'x', name: 'new' }),
  );
  expect(events.map(({ title, kind, impact, status }) => [title, kind, impact, status])).toEqual([
    ['new', 'High', 'High', 'scheduled'],
    ['Fed-speech', 'Speech', 'High', 'scheduled'],
    ['Gdp', 'Medium', 'Medium', 'time-unannounced'],
    ['Cpi', 'High', 'High', 'time-unannounced'],
  ]);
  // The day comes from the assumed timestamp; the row's own `date` of 1 January isn't read for it.
  expect(events[3].date).toBe('2026-03-06');
  expect(events[2]).toMatchObject({ allDay: true, date: '2026-03-04', timingVerified: false });
  expect(events[2].time).toBeUndefined();
});

const value = (change: object = {}) => ({
  val: 4.2,
  previous: 4.1,
  announcement_datetime: seconds,
  publication_time_status: 'confirmed',
  publication_time_precision: 'minute',
  ...change,
});

// The first row passes and the others each break one condition. The event's unit `% YoY` and the
// series' `%yoy` count as equal, because case and spaces are ignored.
test.each([
  ['at its minute', value(), '%yoy', 4.2],
  ['a second later', value({ announcement_datetime: seconds + 1 }), '%yoy', undefined],
  ['known by its day', value({ publication_time_precision: 'day' }), '%yoy', undefined],
  ['not confirmed', value({ publication_time_status: 'estimated' }), '%yoy', undefined],
  ['collected after the download', value({ collected_at_iso: '2026-03-06T14:00:01Z' }), '%yoy', undefined],
  ['in another unit', value(), 'Index', undefined],
])('a value %s', (_, row, unit, actual) => {
  const [event] = attachFxReleaseValues(
    calendar(scheduled()),
    { data: [row], value_metadata: { source_unit: unit } },
    { ...options, indicator: 'unemployment' },
  );
  expect(event.actual).toBe(actual);
  expect(event.status).toBe(actual ? 'released' : 'scheduled');
});

test('press releases need a safe link and a day that has come', () => {
  const press = (change: object) => ({
    title: 'Statement',
    url: 'https://bank.example/a',
    date: '2026-03-06',
    ...change,
  });
  // The first item has only a day, which is the day of the download, so it stays. The last three
  // fail on the link's scheme, a day still to come and a blank title.
  const items = normalizeFxPressReleases(
    {
      data: [
        press({}),
        press({ date: '2026-03-06T13:00:00Z', url: 'https://bank.example/b' }),
        press({ url: 'http://bank.example/c' }),
        press({ date: '2026-03-07' }),
        press({ title: ' ' }),
      ],
    },
    options,
  );
  expect(items.map(({ timePrecision, time, articleDate }) => [timePrecision, time, articleDate])).toEqual([
    ['day', undefined, '2026-03-06'],
    ['minute', Date.parse('2026-03-06T13:00:00Z'), '2026-03-06'],
  ]);
});

test('a stream cut anywhere gives the same frames', () => {
  const text = ': hello\r\n\r\nevent: announcement\r\nid: 7\r\ndata: {"a":1}\r\ndata:b\r\n\r\n';
  // Both ends are included, so one of the two pushes may be empty, and some cuts fall between `\r`
  // and `\n`.
  for (let cut = 0; cut <= text.length; cut++) {
    const frames: SseFrame[] = [];
    const { push } = createFxSseParser(frame => frames.push(frame));
    push(text.slice(0, cut));
    push(text.slice(cut));
    expect(frames).toEqual([{ event: 'announcement', id: '7', data: '{"a":1}\nb' }]);
  }
  // The frame pushed here has 13 characters, three more than the buffer may hold.
  const { push } = createFxSseParser(() => {}, { maximumBuffer: 10 });
  expect(() => push('data: 12345\n\n')).toThrow('trop volumineuse');
});
