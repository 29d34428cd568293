/*
 * Runs the calendar data on stubbed sources and checks which events show, what the source message
 * says and what was requested. `open` builds a new instance over a memory area; handing the same
 * area to a second one imitates a later session. `feed` and `pages` decide what the stubbed
 * `fetch` answers, and `asked` records the requests. Only `Date` is mocked, so `expect.poll` runs
 * on real time while the clock stays put until a test moves it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { type CalendarDataCallbacks, createCalendarData } from './calendar-data';
import type { CalendarRow, PreferredReport, PreferredSource } from './types';

/**
 * One minute after the payrolls release, so inside the 30 minutes in which a missing result is
 * looked for.
 */
const now = Date.parse('2026-03-06T13:31:00Z');
const row = (date: string, title: string, actual = ''): CalendarRow => ({
  date,
  title,
  country: 'USD',
  impact: 'High',
  actual,
});
const payrolls = '2026-03-06T13:30:00Z';

let feed: () => Response;
let pages: () => Response;
const asked: string[] = [];

beforeEach(() => {
  vi.setSystemTime(now);
  feed = () => Response.json([row(payrolls, 'Payrolls')]);
  // Month pages are refused throughout, so history has to come from stored copies or official
  // dates.
  pages = () => new Response('', { status: 429 });
  asked.length = 0;
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(url.replace(/.*\//, ''));
    return url.includes('thisweek') ? feed() : pages();
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function open(area = createMemoryArea(), more: Partial<CalendarDataCallbacks> = {}) {
  const changed = vi.fn();
  const shown = { isOnChart: () => true, isDialogOpen: () => false, isPeriodShown: () => false };
  return { changed, area, data: createCalendarData({ area, ...shown, changed, drawn() {}, ...more }) };
}
const titles = ({ data }: ReturnType<typeof open>) =>
  data.getEvents().map(({ title, actual }) => title + (actual || ''));

test('a result is looked for every half minute, and a failing feed takes nothing away', async () => {
  const calendar = open();
  const { data } = calendar;
  await data.refresh(false, false);
  expect(titles(calendar)).toEqual(['Payrolls']);
  const read = asked.length;
  await data.refreshResults(now);
  expect(asked.length).toBeGreaterThan(read);
  const again = asked.length;
  // The pending result has set the next look to 30 s after the first: a call at 20 s returns
  // before any read, one at 31 s goes through.
  await data.refreshResults(now + 20_000);
  expect(asked).toHaveLength(again);
  feed = () => Response.json([row(payrolls, 'Payrolls', '122K')]);
  await data.refreshResults(now + 31_000);
  expect(titles(calendar)).toEqual(['Payrolls122K']);

  // Each answer fails in its own way: an HTTP error, JSON that is cut off, an object instead of a
  // list, a row of another week, far too many rows. None may replace the rows read before.
  for (const answer of [
    () => new Response('', { status: 500 }),
    () => new Response('{"title":'),
    () => Response.json({ error: 'quota' }),
    () => Response.json([row('2026-03-11T12:30:00Z', 'Next week')]),
    () => Response.json(Array.from({ length: 20_000 }, (_, index) => row(payrolls, `Payrolls ${index}`))),
  ]) {
    feed = answer;
    await data.refresh(true, false);
    expect(data.sourceMessage()).toBe(
      'Connexion Forex Factory indisponible ; annonces mémorisées conservées.',
    );
    expect(titles(calendar)).toEqual(['Payrolls122K']);
  }

  // Another session begins with what was stored, without asking.
  asked.length = 0;
  const next = open(calendar.area);
  await next.data.refresh(false, false);
  expect([titles(next), asked]).toEqual([['Payrolls122K'], []]);
});

test('while the paid source has no result, that of the free list shows with its source', async () => {
  const { data } = open();
  const paid = { title: 'PAYROLLS', currency: 'USD', time: Date.parse(payrolls), impact: 'High' };
  let events: object[] = [paid];
  const refresh = vi.fn(async () => ({ failed: true }));
  // Setting a new source starts a forced refresh that is not awaited, hence the polling until the
  // free copy has joined the paid event.
  data.setPreferredSource({ readEvents: () => events, refresh });
  const shown = () => data.getAllEvents().map(({ title, source, actual }) => [title, source, actual]);
  await expect.poll(() => data.getEvents()[0]?.alternateSources).toHaveLength(1);
  expect(shown()).toEqual([['PAYROLLS', 'FXMacroData', undefined]]);

  feed = () => Response.json([row(payrolls, 'Payrolls', '122K')]);
  await data.refreshResults(now);
  expect(shown()).toEqual([['PAYROLLS', 'Forex Factory', '122K']]);

  // From here on only the paid source is asked.
  const [read, times] = [asked.length, refresh.mock.calls.length];
  events = [{ ...paid, actual: 122, unit: 'K' }];
  // The event already shows 122K, so the free list is not forced, while the paid source is called
  // once more.
  await data.refreshResults(now + 31_000);
  expect([asked.length, refresh.mock.calls.length]).toEqual([read, times + 1]);
  expect(shown()).toEqual([['PAYROLLS', 'FXMacroData', 122]]);

  events = [{ ...paid, cancelled: true }];
  data.merge();
  // `merge` reads the paid events anew without a request. The cancelled one takes no result from
  // the free list, although that still gave 122K.
  expect(shown()).toEqual([['PAYROLLS', 'FXMacroData', undefined]]);
});

test('nothing is read while nobody looks', async () => {
  const { data } = open(undefined, { isOnChart: () => false });
  await data.refresh(false, false);
  await data.refreshResults(now);
  expect(asked).toEqual([]);
});

test('official dates stand in for a refused month, and never for one that is known', async () => {
  const { data, area } = open();
  const report = await data.loadHistory('2025-01-10', '2025-02-01');
  expect([report.blsMonths, report.failures]).toEqual([['2025-01', '2025-02'], []]);
  // The first refusal spares the second month its request; both then fall back on official dates.
  expect(asked).toHaveLength(1);
  const { failures } = await data.loadHistory('2024-05-01', '2024-05-02');
  expect(failures).toMatchObject([{ month: '2024-05', message: /bloque temporairement/ }]);

  const known = { checkedAt: now - 2 * 60 * minute, rows: [row('2026-03-02T15:00:00Z', 'ISM', '51')] };
  await area.set({ 'economicCalendarForexFactoryMonth:2026-03': { ...known, checkedAt: now - minute } });
  expect((await data.loadHistory('2026-03-01', '2026-03-02')).failures).toEqual([]);
  // The copy is now 121 minutes old and no longer counts as fresh. Loading the month fails, yet
  // the stored rows stay and no official dates replace them.
  vi.setSystemTime(now + 2 * 60 * minute);
  const late = await data.loadHistory('2026-03-01', '2026-03-02');
  expect([late.failures.length, late.blsMonths]).toEqual([1, []]);
  expect(data.getEvents().some(({ title }) => title === 'ISM')).toBe(true);
});

test('a month that was read before its end is read again', async () => {
  const key = 'economicCalendarForexFactoryMonth:2026-02';
  const entry = (checkedAt: string) => ({
    checkedAt: Date.parse(checkedAt),
    rows: [row('2026-02-25T15:00:00Z', 'New Home Sales')],
  });
  // A copy of 20 February can't hold a result of the 25th, so the month is requested again; the
  // refusal leaves the old rows in place.
  const early = open(createMemoryArea({ [key]: entry('2026-02-20T15:00:00Z') }));
  const { failures } = await early.data.loadHistory('2026-02-01', '2026-02-28');
  expect([asked.length, failures.length, titles(early)]).toEqual([1, 1, ['New Home Sales']]);
  const whole = open(createMemoryArea({ [key]: entry('2026-03-01T15:00:00Z') }));
  await whole.data.loadHistory('2026-02-01', '2026-02-28');
  // Both instances share `asked`, so a total that is still 1 shows that this one requested
  // nothing.
  expect([asked.length, titles(whole)]).toEqual([1, ['New Home Sales']]);
});

test('the months of the past do not wait for the preferred source', async () => {
  const { data } = open();
  data.setPreferredSource({ readEvents: () => [], refresh: () => new Promise(() => {}) });
  // `loadHistory` waits for both sources and so never settles here, but the months are merged as
  // soon as their own loading ends.
  void data.loadHistory('2025-01-10', '2025-01-11');
  await expect.poll(() => data.getEvents().length).toBeGreaterThan(0);
});

test('a reader that gives up cancels nobody else, and a replaced source has no say any more', async () => {
  const { data } = open();
  let answer = (_: PreferredReport) => {};
  const slow: PreferredSource = {
    readEvents: () => [{ title: 'CPI', currency: 'USD', time: now }],
    // Each refresh replaces `answer`, so calling it settles the latest one only.
    refresh: () => new Promise(resolve => (answer = resolve)),
  };
  data.setPreferredSource(slow);
  const leaving = new AbortController();
  const options = { signal: leaving.signal };
  const first = data.loadHistory('2026-04-02', '2026-04-01', options);
  const second = data.loadHistory('2026-04-02', '2026-04-01');
  // Only the first reader carries this signal; the second asked for the same dates and must still
  // get the answer.
  leaving.abort();
  await expect(first).rejects.toThrow();
  answer({ message: 'FXMacroData connecté' });
  expect((await second).preferred).toMatchObject({ enabled: true, failed: false });
  expect(data.sourceMessage()).toContain('FXMacroData connecté');

  const third = data.loadHistory('2026-05-02', '2026-05-01');
  data.setPreferredSource({ readEvents: () => [] });
  // The answer arrives after its source was replaced: the waiting reader gets a stale result, and
  // the message is dropped.
  answer({ message: 'Trop tard' });
  expect((await third).preferred).toEqual({ stale: true });
  expect(data.sourceMessage()).toBe('FXMacroData prioritaire · Forex Factory/BLS en complément');
});
