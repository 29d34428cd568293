/*
 * Drives the mini chart feed through its sources in simulated time: the relay's groups, its
 * history pages and chart line, then Finviz and the days of EODHD. Each test opens a feed, sets
 * faults or its own answers, shows cards and moves the clock, since nothing polls until time is
 * advanced. The results are read from the cards, the feed's status and the list of requests made.
 */
import { expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import { ibkrRelaySessionKey } from '../../feeds/relays/relay-http';
import { minute, sessionClock } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { openMiniFeed } from './mini-feed.fixture';

const groups = '/ibkr-mini-charts';
const access = 'an-elite-token-0001';
/**
 * Leaves the volume out, so that series from two sources are compared by time and prices alone.
 */
const prices = (bars: Bar[] = []) => bars.map(({ time, o, h, l, c }) => [time, o, h, l, c]);

// The clock stands on a Saturday, when no trade can alter a bar.
test('the relay fills every card alone, and a market at rest changes nothing', async () => {
  const { feed, show, wait, asked, paths, changed } = openMiniFeed({ at: '2026-03-07T12:00', access });
  show(['MES', 'MNQ', 'AAPL']);
  await wait(1000);
  expect(feed.read('MNQ')).toMatchObject({ source: 'IBKR', contract: 'MNQH6', tickSize: 0.25 });
  const shown = feed.read('AAPL')!;
  expect(shown).toMatchObject({ source: 'IBKR', hours: 'extended', bars: { length: 100 } });
  changed.mockClear();
  await wait(6000);
  // Checks identity, not just equal content: an unchanged card keeps its very object through six
  // more seconds of polling.
  expect(feed.read('AAPL')).toBe(shown);
  expect(changed).not.toHaveBeenCalled();
  // Every request went to the group path, so Finviz wasn't asked although its key was there.
  expect(paths(groups)).toEqual(asked);
  expect(feed.status()).toMatchObject({ connected: true, needsFallback: false, ibProblem: '' });

  // The list is emptied after the cards are gone, so that a single later poll would show in it.
  show([]);
  asked.length = 0;
  await wait(10_000);
  expect(asked).toEqual([]);
});

test('without the relay the bars stay and Finviz goes on; with it again, labels and prices are IBKR’s', async () => {
  const { feed, show, wait, faults } = openMiniFeed({ permitted: false });
  show(['MES']);
  await wait(1000);
  faults.set({ relays: { down: true } });
  await wait(3000);
  expect(feed.read('MES')).toMatchObject({ source: 'IBKR · dernier historique', bars: { length: 100 } });
  expect(feed.status()).toMatchObject({ ibProblem: 'Relais IBKR inaccessible.', needsFallback: true });

  // Caught at about 10:32, when the five-minute bar of 10:30 is only partly filled and its volume
  // is still short.
  const broken = feed.read('MES')!.bars!.at(-1)!;
  // Moves the date to about 11:02 without running the timers in between, so the broken bar is long
  // closed when Finviz is asked.
  vi.setSystemTime(Date.now() + 30 * minute);
  await feed.authorizeFinviz();
  await wait(3000);
  const fallen = feed.read('MES')!;
  expect(fallen).toMatchObject({ source: 'IBKR + Finviz différé', quote: { source: 'Finviz différé' } });
  // The same bar, now completed with Finviz's volume. It has to survive the relay's return below,
  // too.
  const mended = fallen.bars!.find(({ time }) => time === broken.time)!;
  expect(mended.v).toBeGreaterThan(broken.v!);

  faults.set({ relays: { down: false } });
  await wait(3000);
  expect(feed.read('MES')!.source).toBe('IBKR');
  expect(feed.read('MES')!.quote).toBeUndefined();
  expect(feed.read('MES')!.bars).toContainEqual(mended);
});

test('a refused ticker leaves the others on one request a poll, and is served from history pages', async () => {
  const { feed, show, wait, faults, asked, paths } = openMiniFeed({ permitted: false });
  show(['MES', 'AAPL', 'TSLA', 'META']);
  await wait(1000);
  const native = feed.read('TSLA')!.bars!;
  faults.set({ miniCharts: { refused: 'TSLA' } });
  await wait(4000);
  asked.length = 0;
  await wait(1000);
  // Twenty requests in one second are one poll every 50 ms, each naming the three accepted tickers
  // together.
  expect(paths(groups).map(url => url.searchParams.get('series'))).toEqual(
    Array(20).fill('MES:5,AAPL:5,META:5'),
  );
  expect(feed.read('AAPL')!.source).toBe('IBKR');
  expect(feed.read('TSLA')!.source).toBe('IBKR · historique');
  // Of the last 40 bars the newest is left out, as it is still forming and may differ between two
  // readings. The other 39 must agree.
  expect(prices(feed.read('TSLA')!.bars).slice(-40, -1)).toEqual(prices(native).slice(-40, -1));
});

test('a refused code has the relay linked again, at most every 5 s', async () => {
  // Rejects, so that its message can be followed into the feed's status.
  const startIbkrRelay = vi.fn(() => Promise.reject(new Error('Connecteur absent.')));
  const { feed, show, wait, faults, session, code } = openMiniFeed({ startIbkrRelay, permitted: false });
  // The relay takes a new code after the session has stored the old one, which is refused from
  // then on.
  faults.set({ now: 'recode' });
  show(['MES']);
  await wait(7000);
  // Seven seconds have room for two attempts five seconds apart, but not for a third.
  expect(startIbkrRelay.mock.calls).toEqual([[{ force: true }], [{ force: true }]]);
  expect(feed.status().ibProblem).toBe('Connecteur absent.');
  // Storing the new code is enough to recover; the feed isn't opened again.
  await session.set({ [ibkrRelaySessionKey]: code() });
  await wait(1000);
  expect(feed.read('MES')!.source).toBe('IBKR');
});

// The second row takes the history pages away as well, which leaves only the chart line to read
// from.
test.each([
  ['its history pages', {}],
  ['its chart line, one stock after the other', { noHistory: true }],
])('a relay without groups is asked for an update and fills the cards from %s', async (_, more) => {
  const updateIbkrRelay = vi.fn(() => Promise.reject(new Error('Position ouverte.')));
  const { feed, show, wait, faults } = openMiniFeed({ updateIbkrRelay, permitted: false });
  faults.set({ miniCharts: { noGroups: true, ...more } });
  show(['MES', 'AAPL', 'META'], { minutes: 15, count: 40, extendedHours: false });
  await wait(12_000);
  // A failed update isn't asked for again during the twelve seconds.
  expect(updateIbkrRelay).toHaveBeenCalledOnce();
  expect(feed.status().ibProblem).toBe('Historique IBKR · 3/3 graphiques à l’unité choisie.');
  for (const symbol of ['MES', 'AAPL', 'META']) {
    expect(feed.read(symbol)!.source).toBe('IBKR · historique');
    expect(feed.read(symbol)!.bars!.length).toBeGreaterThanOrEqual(40);
  }
  // Minute 570 is 9:30 in New York, the opening of the regular session, so no earlier bar may be
  // shown.
  expect(feed.read('META')!.bars!.filter(({ time }) => sessionClock(time).minute < 570)).toEqual([]);
});

test('hours of the regular session are paged back, and equal those of the group', async () => {
  const { feed, show, wait, faults } = openMiniFeed({ permitted: false });
  // A regular session of six and a half hours has at most seven hourly bars, so 60 of them reach
  // over at least nine sessions.
  const choice = { minutes: 60, count: 60, extendedHours: false };
  show(['AAPL'], choice);
  await wait(1000);
  const native = feed.read('AAPL')!.bars;
  faults.set({ miniCharts: { noGroups: true } });
  show([]);
  show(['AAPL'], choice);
  await wait(20_000);
  expect(prices(feed.read('AAPL')!.bars).slice(-60, -1)).toEqual(prices(native).slice(-60, -1));
});

test('a page that names no earlier one ends the paging', async () => {
  const { feed, show, wait, faults, outside, paths } = openMiniFeed({ permitted: false });
  faults.set({ miniCharts: { noGroups: true } });
  // Refuses the replay source and answers the other with one bar and no hint of an earlier page.
  // Other paths go on to the relay.
  outside.answer = ({ pathname, searchParams: query }) => {
    if (pathname !== '/ibkr-history') return undefined;
    if (query.get('source') === 'replay') return new Response('{}', { status: 400 });
    const bars = [{ time: Date.UTC(2026, 2, 4), o: 1, h: 1, l: 1, c: 1 }];
    const about = { provider: 'IBKR', symbol: 'AAPL', frame: '1d', conId: 265598 };
    return Response.json({ ...about, before: Number(query.get('before')), bars });
  };
  show(['AAPL'], { minutes: 1440 });
  await wait(30_000);
  expect(feed.read('AAPL')!.bars).toHaveLength(1);
  // One attempt for each source in thirty seconds: the lone page isn't followed by another
  // request.
  expect(paths('/ibkr-history').map(url => url.searchParams.get('source'))).toEqual(['replay', 'mini']);
});

test.each([
  ['the relay', {}],
  ['the providers', { useIB: false, access }],
])(
  'in a replay fed by %s no bar ends after the clock, at the close or after a rewind',
  async (_, setting) => {
    const { feed, show, wait } = openMiniFeed(setting);
    // At 16:00 the bar of 15:55 has just ended and counts. At 10:07 the bar of 10:05 would end at
    // 10:10, so 10:00 is the last. The second clock is earlier on the same feed, so the later bars
    // must go.
    for (const [clock, last] of [
      ['16:00', '15:55'],
      ['10:07', '10:00'],
    ]) {
      show(['MES', 'AAPL'], { time: newYorkTime(`2026-03-05T${clock}`) });
      await wait(3000);
      for (const symbol of ['MES', 'AAPL']) {
        const { bars, quote } = feed.read(symbol)!;
        expect(bars!.at(-1)!.time).toBe(newYorkTime(`2026-03-05T${last}`));
        expect(bars!.length).toBeGreaterThanOrEqual(60);
        expect(quote).toBeUndefined();
      }
    }
  },
);

// The clock stands at 10:32. Live data includes the forming candle of 10:30, short data stops at
// the closed one of 10:25, and delayed data stops earlier still.
test.each([
  ['live', 'Finviz Elite · temps réel', '10:30'],
  ['short', 'Finviz Elite · historique', '10:25'],
  ['delayed', 'Finviz Elite · historique', '10:15'],
] as const)(
  'a stock without IBKR bars gets %s candles of Finviz Elite as "%s"',
  async (elite, source, last) => {
    const { feed, show, wait, faults } = openMiniFeed({ access });
    faults.set({ miniCharts: { barless: 'AAPL', elite } });
    show(['AAPL']);
    await wait(7000);
    expect(feed.read('AAPL')).toMatchObject({ source, hours: 'extended' });
    expect(feed.read('AAPL')!.bars!.at(-1)!.time).toBe(newYorkTime(`2026-03-06T${last}`));
  },
);

test('a live candle that Finviz no longer vouches for goes, and its quota is waited out', async () => {
  const { feed, show, wait, outside, paths, asked } = openMiniFeed({ access, useIB: false });
  show(['AAPL']);
  await wait(2000);
  expect(feed.read('AAPL')!.source).toBe('Finviz Elite · temps réel');
  asked.length = 0;
  // Every request is now refused for 120 seconds, longer than the 80 that the test waits, so only
  // one may be made.
  outside.answer = () => new Response('', { status: 429, headers: { 'Retry-After': '120' } });
  await wait(80_000);
  expect(feed.read('AAPL')!.source).toBe('Finviz Elite · historique');
  // It is about 10:33, still within the candle of 10:30: that candle is missing because it was
  // withdrawn, not because a new one began.
  expect(feed.read('AAPL')!.bars!.at(-1)!.time).toBe(newYorkTime('2026-03-06T10:25'));
  expect(paths('/api/quote')).toHaveLength(1);
});

test('without a relay or Finviz, the days of EODHD are a preview until Finviz is allowed', async () => {
  const bars = [{ time: Date.UTC(2026, 2, 5), o: 1, h: 1, l: 1, c: 1 }];
  const days = { symbol: 'AAPL', contract: 'AAPL', minutes: 1440, source: 'EODHD · journalier', bars };
  const { feed, show, wait, asked } = openMiniFeed({
    useIB: false,
    permitted: false,
    eodHistory: async () => days,
  });
  show(['MES', 'MNQ', 'AAPL']);
  await wait(2000);
  const historyStatus = 'Finviz attend l’autorisation dans Chrome.';
  expect(feed.read('AAPL')).toMatchObject({ source: days.source, historyStatus });
  // The days of EODHD come from the injected reader and not through fetch, so any address here
  // would be a request made without permission.
  expect(asked).toEqual([]);

  await feed.authorizeFinviz();
  await wait(2000);
  expect(feed.read('AAPL')).toMatchObject({
    source: 'Finviz différé',
    minutes: 1440,
    historyStatus: undefined,
  });
  expect(feed.read('MES')).toMatchObject({ source: 'Finviz différé', contract: 'ES', minutes: 5 });
  expect(feed.read('MNQ')).toBeUndefined();
  // Addresses with an explicit port would be the relay's, which must stay unasked when useIB is
  // false.
  expect(asked.filter(({ port }) => port)).toEqual([]);
});
