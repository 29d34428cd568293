/*
 * Checks that a panel pass runs its steps in order, prepares caches only after a minute has
 * closed, and survives a callback that throws. The other cases read hand-made markets through
 * readPanel, readUnits and journalSources and compare the results with windows worked out from one
 * fixed moment. Series are laid over empty ones by openMarket, so each case states only the fields
 * it depends on.
 */
import { expect, test, vi } from 'vitest';
import { createBarSeries, createLiveState } from '../feeds/market-state';
import type { LiveMarketState, LiveSeries } from '../feeds/types';
import { minute } from '../market-time/time/clock';
import type { Bar } from '../market-time/types';
import { createPanelPass, type PanelReading, readPanel } from './panel-pass';
import { journalSources, readUnits } from './unit-sources';

/**
 * Half a minute into 10:00 in New York, so that start, 30 seconds earlier, is the exact opening of
 * the running minute.
 */
const now = Date.parse('2026-03-05T10:00:30-05:00');
const start = now - 30_000;
/**
 * High and low stand one above and one below the close, so a single number gives a valid bar.
 */
const bar = (time: number, c: number): Bar => ({ time, o: c, h: c + 1, l: c - 1, c, v: 1 });

/**
 * Fields left out of a series keep the values of an empty one, and `more` comes last, so a case
 * can override even feedReady.
 */
function openMarket(series: Record<string, Partial<LiveSeries>>, more: Partial<LiveMarketState> = {}) {
  const state = Object.assign(createLiveState('zirivez'), { feedReady: true, ...more });
  for (const [key, lists] of Object.entries(series))
    state.series.set(key, { ...createBarSeries(), ...lists });
  return state;
}
/**
 * Counts days back from 18:00 New York time on 4 March: day(0) is the evening before `now`, day(1)
 * is 3 March at 18:00.
 */
const day = (count: number) => Date.parse('2026-03-04T18:00-05:00') - count * 24 * 60 * minute;

// Steps are added as 30, 20, 10 and must run as 10, 20, 30; the one in the middle throws, yet the
// last still gets the same reading.
test('the steps run in their order, and one that fails stops none of the others', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const pass = createPanelPass({ market: () => undefined, threshold: () => 2 });
  const ran: string[] = [];
  const step = (name: string) => (reading: PanelReading) => void ran.push(`${name} ${reading.threshold}`);
  pass.add(30, 'last', step('last'));
  pass.add(20, 'broken', () => {
    throw new Error('broken');
  });
  pass.add(10, 'first', step('first'));
  pass.run();
  expect(ran).toEqual(['first 2', 'last 2']);
});

// The failing preparation is queued before the counted one, so a count that rises also proves that
// the failure was passed over.
test('only the first pass after a close is prepared, and a preparation that fails holds up nothing', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now);
  const market = openMarket({ '1m': { current: bar(start, 1) } });
  const pass = createPanelPass({ market: () => market, threshold: () => 2 });
  const fill = vi.fn();
  pass.prepare('broken', () => {
    throw new Error('broken');
  });
  pass.prepare('cache', fill);
  // Drains the preparations before the pass, as a caller has to, and returns the total number of
  // fills so far, not those of this round.
  const fillsAfterPass = () => {
    while (pass.prepareNext());
    pass.run();
    return fill.mock.calls.length;
  };
  // Before the first pass there is no mark to compare with, and before the second the mark is
  // unchanged, so neither prepares anything.
  expect([fillsAfterPass(), fillsAfterPass()]).toEqual([0, 0]);
  // The clock reaches 10:01:00 while the current bar is still that of 10:00: the minute in the
  // mark changes and one fill follows, not two.
  clock.mockReturnValue(start + minute);
  expect([fillsAfterPass(), fillsAfterPass()]).toEqual([1, 1]);
  // The clock stands still here; the new bar's time alone changes the mark and makes the
  // preparations due again.
  market.series.get('1m')!.current = bar(start + minute, 1);
  expect([fillsAfterPass(), fillsAfterPass()]).toEqual([2, 2]);
  clock.mockRestore();
});

// A price one second old counts as fresh and one 95 seconds old does not; without a ready feed
// even the fresh one is not live.
test('the market is live while its last price is fresh', () => {
  const live = (age: number, feedReady = true) => {
    const market = openMarket({}, { last: { price: 1, time: Date.now() - age }, feedReady });
    return readPanel({ market: () => market, threshold: () => 1.5 }).live;
  };
  expect([live(1000), live(95_000), live(1000, false)]).toEqual([true, false, false]);
});

test('every unit says how much of its window is known', () => {
  const status = (market: LiveMarketState | undefined, key: string) =>
    readUnits(market, now).units.get(key)?.row?.status;
  expect(status(undefined, 'last-1h')).toBe('En attente de données');
  expect(status(openMarket({}), 'last-2d')).toBe('En attente de données');
  const daily = (closed: Bar[], more = {}) => openMarket({ '1d': { closed, loadedAt: 1, ...more } });
  // Two sessions are asked for and one is loaded, so the unit reports too little data; the month
  // is content with the same single bar.
  expect(status(daily([bar(day(0), 1)]), 'last-2d')).toBe('Données insuffisantes');
  expect(status(daily([bar(day(1), 1), bar(day(0), 1)]), 'last-2d')).toBe('2 séances');
  expect(status(daily([bar(day(0), 1)]), 'month')).toBe('1 séance');
  expect(status(daily([], { error: true }), 'month')).toBe('Historique indisponible');
  const minutes = (more: Partial<LiveSeries>) => openMarket({ '1m': { loadedAt: 1, ...more } });
  expect(status(minutes({ current: bar(start, 1) }), 'last-1h')).toBe('09:00–10:00 NY');
  // A loaded series without trades keeps its window and says that nothing traded; a failed one
  // keeps the window too but blames the history.
  expect(status(minutes({}), 'last-1h')).toBe('09:00–10:00 NY · aucune transaction');
  expect(status(minutes({ error: true }), 'last-1h')).toBe('09:00–10:00 NY · historique indisponible');
});

test('the windows of a silent feed end with its data', () => {
  // The last bar opens at 09:50 and so ends at 09:51; thirty minutes back from there gives 09:21,
  // although the clock says 10:00.
  const stale = openMarket({ '1m': { loadedAt: 1, sessionMinutes: [bar(start - 10 * minute, 1)] } });
  expect(readUnits(stale, now).units.get('last-30m')?.row?.status).toBe('09:21–09:51 NY');
});

test('the journal gets no past window that overlaps the current one', () => {
  // Bars run without a gap from 05:00 to 09:59 with closes 0 to 299, and the current bar carries
  // on with 300.
  const sessionMinutes = Array.from({ length: 300 }, (_, i) => bar(start - (300 - i) * minute, i));
  const market = openMarket({ '1m': { sessionMinutes, current: bar(start, 300), loadedAt: 1 } });
  const sources = journalSources(market, readUnits(market, now), now, {
    wanted: key => key !== '30m',
    longSource: () => undefined,
    fourHours: () => ({ rollingWindow: { start: start - 240 * minute } as never }),
  });
  const hour = sources.get('last-1h')!;
  // The current hour begins at 09:00, so the newest past window may end there but no later.
  expect(hour.closed.at(-1)!.endTime).toBe(start - 60 * minute);
  expect(hour.closed.length).toBe(hour.stretchCacheKey!.length - 1);
  expect(hour.incomplete).toBe(false);
  // Five hours of minutes hold one window of four hours and only 60 minutes of the one before it.
  expect(sources.get('last-4h')).toMatchObject({ incomplete: true });
  expect(sources.has('30m')).toBe(false);
  expect(sources.has('last-24h')).toBe(true);
});
