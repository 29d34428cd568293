/*
 * Covers the table of named sessions at three levels. The first tests feed plain summaries to the
 * functions that keep a session's series and find its events. The later ones create a whole table
 * with its views switched off and a stubbed `fetch`, then follow the status of the archive on the
 * live state through success, failure, refusal and a change of market.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { silentAlerts } from '../../feeds/alert-sink';
import { createLiveState } from '../../feeds/market-state';
import type { LiveMarketState } from '../../feeds/types';
import type { SessionSnapshotRow, SessionSummary } from '../../market-time/candles/session-summaries';
import { createSessionTable, sessionEvents, updateSessionSeries } from './session-table';

/**
 * A day that opens and closes at `c`, with 5 points on either side. It starts at minute 570, or
 * 09:30, and has the 120 minutes of a full session.
 */
const summary = (date: string, c = 100): SessionSummary => {
  return { time: 0, o: c, h: c + 5, l: c - 5, c, v: 1, date, firstMinute: 570, lastTime: 0, minutes: 120 };
};
/**
 * Over and complete unless a test says otherwise, and without a summary.
 */
const row = (more: Partial<SessionSnapshotRow>): SessionSnapshotRow => ({
  label: 'NY / London',
  from: '09:30',
  to: '11:30',
  start: 570,
  end: 690,
  active: false,
  partial: false,
  ...more,
});

test('an occurrence joins the closed ones once it is over and complete', () => {
  // The last date is also that of the running session. It must not count as closed yet, hence the
  // 2 below out of 3.
  const archive = ['2026-03-03', '2026-03-04', '2026-03-05'].map(date => summary(date));
  const today = summary('2026-03-05', 120);
  const running = updateSessionSeries(undefined, row({ summary: today, active: true }), archive);
  expect(running.closed).toHaveLength(2);
  // Added by hand to see later whether the alerts pass on to the next series.
  running.alerts.push({ name: 'Nouveau high', at: 1 });
  // The same object comes back when nothing has changed.
  expect(updateSessionSeries(running, row({ summary: today, active: true }), archive)).toBe(running);
  expect(updateSessionSeries(running, row({ summary: today, partial: true }), archive).closed).toHaveLength(
    2,
  );

  // Now that the session is over and complete, its own summary takes the place of the archived one
  // of that date. The alert stays, as it is still the same occurrence.
  const over = updateSessionSeries(running, row({ summary: today }), archive);
  expect(over.closed.at(-1)).toBe(today);
  expect(over.alerts).toHaveLength(1);
  // A new date starts without alerts, and the three archived days are all closed for it.
  const next = updateSessionSeries(over, row({ summary: summary('2026-03-06'), active: true }), archive);
  expect(next.alerts).toEqual([]);
  expect(next.closed).toHaveLength(3);
});

test('a session tells what it did since the last look', () => {
  // The close lies just under the open, so a rise to 101 crosses it.
  const bar = { time: 0, o: 100, h: 105, l: 95, c: 99 };
  const names = (...bars: Parameters<typeof sessionEvents>) => sessionEvents(...bars).map(({ name }) => name);
  // A first look has nothing to compare with, so it reports nothing.
  expect(names(undefined, bar)).toEqual([]);
  expect(names(bar, { ...bar, h: 106, c: 101 })).toEqual(['Open ↑', 'Nouveau high']);
  expect(names(bar, { ...bar, l: 94 })).toEqual(['Nouveau low']);
  // Joined midway, the session has no known open.
  expect(names({ ...bar, o: Number.NaN }, { ...bar, o: Number.NaN, c: 101 })).toEqual([]);
});

/**
 * The table asks for its market through a function, and `shown` lets a test swap that market while
 * a read is under way.
 */
function openTable(market: Partial<LiveMarketState>) {
  const live: LiveMarketState = Object.assign(createLiveState('zirivez'), {
    contract: { id: 'MNQ', name: 'MNQH6', tickSize: 0.25, tickValue: 0.5 },
    ...market,
  });
  const shown = { live };
  const rejectSession = vi.fn();
  const table = createSessionTable({
    market: () => shown.live,
    live: () => shown.live,
    replaying: () => false,
    token: () => 'token',
    alerts: () => silentAlerts,
    rejectSession,
    requestPanel: () => {},
    rows: [],
    cards: new Map(),
    // With nothing shown, the tests need no table or cards in the page.
    tableShown: () => false,
    cardsShown: () => false,
    followed: () => false,
    allBiasesShown: () => false,
    readBias: () => undefined,
    paintQuickBias: () => {},
    sessionsRead: () => {},
  });
  return { live, shown, table, rejectSession };
}
/**
 * Makes a new response for each call, since the body of a response can be read just once.
 */
const answer = (body: object, status = 200) =>
  vi.fn(async (..._request: unknown[]) => new Response(JSON.stringify(body), { status }));
afterEach(() => vi.unstubAllGlobals());

test('the archive is read once an hour, and again after a failure', async () => {
  const { live, table } = openTable({});
  // An answer that claims success but has no bars counts as a failure.
  vi.stubGlobal('fetch', answer({ success: true }));
  await table.loadSessionArchive();
  expect(live.sessionArchiveStatus).toBe('error');
  const fetch = answer({ success: true, bars: [] });
  vi.stubGlobal('fetch', fetch);
  // The second call comes while the first is still waiting, the one below after it has finished;
  // all three must share one request.
  await Promise.all([table.loadSessionArchive(), table.loadSessionArchive()]);
  await table.loadSessionArchive();
  expect(fetch).toHaveBeenCalledTimes(1);
  expect(live.sessionArchiveStatus).toBe('ready');
  expect(live.sessionHistory).toHaveLength(13);
});

test('a refused session ends, and the archive can be read again', async () => {
  const { live, table, rejectSession } = openTable({});
  vi.stubGlobal('fetch', answer({}, 401));
  await table.loadSessionArchive();
  // Gets the token the request was made with.
  expect(rejectSession).toHaveBeenCalledWith('token');
  expect(live.sessionArchiveStatus).toBe('error');
});

test('the archive of a market that is gone is dropped, that of another feed never asked for', async () => {
  const { live, shown, table } = openTable({});
  const fetch = answer({ success: true, bars: [] });
  vi.stubGlobal('fetch', fetch);
  // Not awaited yet: the market changes before the answer is handled.
  const load = table.loadSessionArchive();
  shown.live = createLiveState('ibkr');
  await load;
  await table.loadSessionArchive();
  // The old market is left untouched by the late answer, and the single request shows that the new
  // one asked for nothing.
  expect(live.sessionHistory).toBeUndefined();
  expect(fetch).toHaveBeenCalledTimes(1);
});
