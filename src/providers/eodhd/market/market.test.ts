/*
 * Checks the parsing of economic events, the splitting of full windows, and the live service under
 * refusals, quotas and a change of key. The parser and the window reader are called directly,
 * while `start` builds a service on memory settings and a fake `json` route. Time is faked from
 * `now`, so the service's schedule moves only when a test advances it, and the order of those
 * advances matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { macroCountry } from '../../../calendar-macro/model/countries';
import { calendarDay } from '../../../market-time/time/clock';
import { ServiceError } from '../../../shell/net/service-error';
import { createSettings } from '../../../shell/settings';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { parseEodhdEconomicEvents, readEconomicWindow } from './economic-events';
import { createEodhdMarketData } from './service';

const now = Date.parse('2025-01-10T14:00Z');
/**
 * Published half an hour before `now`, hence already due.
 */
const cpi = {
  type: 'CPI',
  comparison: 'YoY',
  period: 'Dec',
  country: 'EA',
  date: '2025-01-10 13:30:00',
  actual: 2.4,
};

beforeEach(() => void vi.useFakeTimers({ now }));
afterEach(() => void vi.useRealTimers());

test('a result is known from its first reading until it is revised, and never before it is due', () => {
  // Australia has no mapped currency and the second time has no offset, so both rows vanish; the
  // third is an all-day event of tomorrow.
  const others = [
    { country: 'AU' },
    { date: '2025-01-10T13:30:00' },
    { date: '2025-01-11', estimate: 'n/a' },
  ];
  const first = parseEodhdEconomicEvents([cpi, ...others.map(other => ({ ...cpi, ...other }))], now);
  expect(first).toMatchObject([
    { title: 'CPI y/y (Dec)', currency: 'EUR', impact: 'High', time: now - 1_800_000, actualKnownAt: now },
    { allDay: true },
  ]);
  // The row does carry 2.4, but its day hasn't come; "n/a" counts as no forecast.
  expect([first[1].actual, first[1].forecast]).toEqual([undefined, undefined]);
  // Reads the same publication 1 ms later against the first result: 2.4 keeps its times, 2.5 gets
  // a new one.
  const again = (actual: number) => parseEodhdEconomicEvents([{ ...cpi, actual }], now + 1, first)[0];
  expect(again(2.4)).toMatchObject({ knownAt: now, actualKnownAt: now });
  expect(again(2.5).actualKnownAt).toBe(now + 1);
});

test('a figure of one member of the euro zone is not one of the zone', () => {
  const events = parseEodhdEconomicEvents(['EU', 'DE', 'NL'].map(country => ({ ...cpi, country })));
  expect(events.map(macroCountry)).toEqual(['EZ', 'DE', undefined]);
});

test.each([
  [900, 4500, false],
  [2500, 10_000, true],
])('five days of %d publications give %d rows', async (perDay, count, truncated) => {
  // At 900 a day, five days overfill two pages, and so do days 0 to 2, until windows of at most
  // 1,800 rows remain: 4,500 in all. At 2,500 a day even single days are full, giving five times
  // 2,000 and the flag.
  const read = await readEconomicWindow(
    async ({ from, to, offset }) => {
      // Both ends count, hence the added day.
      const days = (Date.parse(`${to}`) - Date.parse(`${from}`)) / calendarDay + 1;
      return new Array(days * perDay).fill(0).slice(+offset, +offset + 1000);
    },
    0,
    4 * calendarDay,
  );
  expect([read.rows.length, read.truncated]).toEqual([count, truncated]);
});

function start() {
  // Looked up by route at each call, so a test can set or delete a failure while the service runs.
  const failures: Record<string, ServiceError> = {};
  const answers: Record<string, unknown> = {
    news: [{ title: 'Apple beats', date: '2025-01-10T13:00:00+00:00' }],
    sentiments: { 'AAPL.US': [{ date: '2025-01-10', normalized: 0.5, count: 2 }] },
    'economic-events': [cpi],
  };
  const json = vi.fn(async (route: string) =>
    failures[route] ? Promise.reject(failures[route]) : answers[route],
  );
  const settings = createSettings(createMemoryArea());
  const yes = async () => true;
  const service = createEodhdMarketData(
    { settings, onChange() {}, needed: () => true, weights: () => undefined, companyScope: () => undefined },
    { json, credential: async () => 'key', isAllowed: yes, ask: yes },
  );
  return { service, failures, json };
}

test('a refused channel stops alone; a quota stops all, keeps the data and ends', async () => {
  const { service, failures, json } = start();
  failures.sentiments = new ServiceError('rights', '');
  const { message } = await service.connect({ companyNews: false });
  expect(message).toMatch(/^News : 1 titre.*abonnement requis.*1 publication/);
  const held = service.read();
  // Forgets the calls made by `connect`, leaving only those of the schedule to be counted.
  json.mockClear();
  await vi.advanceTimersByTimeAsync(3000);
  // News is read once a second here; sentiments wait for the trader after the refusal, and economy
  // isn't due for five minutes.
  expect(json.mock.calls.map(([route]) => route)).toEqual(['news', 'news', 'news']);

  failures.news = new ServiceError('quota', '', { retryAt: Date.now() + 600_000 });
  // Lets the next news reading meet the quota, which ends 600 seconds after it was set.
  await vi.advanceTimersByTimeAsync(1000);
  delete failures.news;
  json.mockClear();
  // Brings the clock to 591 seconds, still inside the quota, so neither the schedule nor the
  // replay may send a request.
  await vi.advanceTimersByTimeAsync(590_000);
  expect((await service.replayDay('2025-01-09', new AbortController().signal))!.message).toMatch(/^Quota/);
  expect(json).not.toHaveBeenCalled();
  // At 601 seconds the wait is over and news is read again.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(service.state().channels.news.state).toBe('verified');
  // Identity, not equality: rereading the same article must not produce a new list.
  expect(service.read()).toBe(held);
  service.dispose();
});

test('an answer to the old key is dropped, and the new key is tried at once', async () => {
  const { service, json } = start();
  await service.connect({ companyNews: false });
  let answer = (_: unknown) => {};
  // Keeps the next request pending until the test calls `answer`, so the key can change while it
  // is under way.
  json.mockImplementationOnce(() => new Promise(resolve => (answer = resolve)));
  await vi.advanceTimersByTimeAsync(1000);
  service.keyChanged();
  // The articles read with the old key go at once, before a new answer arrives.
  expect(service.read()).toEqual([]);
  answer([{ title: 'Late', date: '2025-01-10T13:00:00+00:00' }]);
  // One millisecond is enough for the new key's reading, far less than the regular interval;
  // "Late" must not appear in it.
  await vi.advanceTimersByTimeAsync(1);
  expect(service.read().map(({ headline }) => headline)).toEqual(['Apple beats']);
  expect(service.state().state).toBe('verified');
  service.dispose();
});
