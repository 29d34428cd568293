/*
 * Feeds trades, forming bars and headlines to the alert producers and compares the texts they
 * record. The mock of `recordAlert` turns each alert into one line of scope, name and value in the
 * shared `recorded` list, which is emptied before each test. The order of calls within a test
 * matters, since the producers compare each trade, bar or headline with what they saw before. That
 * memory lies partly in the market state and series, partly in the producers themselves, and the
 * tests drop one or the other to imitate a reload.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AlertEntry } from '../../feeds/alert-records';
import type { LiveSeries, MarketState } from '../../feeds/types';
import { candleMetrics } from '../../market-time/indicators/candle-metrics';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { AlertLog } from './alert-log';
import { createAlertProducers } from './alert-producers';

const start = Date.parse('2026-03-06T15:00:00Z');
const recorded: string[] = [];
const recordAlert = vi.fn((_state: MarketState, scope: string, name: string, value: string) => {
  // Formatted figures may hold special spaces; any kind of white space becomes a plain one, so
  // that the expected texts can be typed normally.
  recorded.push(`${scope} ${name} ${value}`.replace(/\s/g, ' '));
  // The result must be truthy: `recordPublishedNews` stops at an alert that wasn't recorded.
  return {} as AlertEntry;
}) as unknown as AlertLog['recordAlert'];
const flushAlertLog = vi.fn();

beforeEach(() => {
  vi.useFakeTimers({ now: start + 2 * minute });
  recorded.length = 0;
  flushAlertLog.mockClear();
});
afterEach(() => void vi.useRealTimers());

const market = (series: Record<string, object>) =>
  ({ contract: { name: 'MNQH6' }, series: new Map(Object.entries(series)) }) as unknown as MarketState;

test('a Fibonacci level counts between two trades of one bar, whatever a late trade says', () => {
  const { trackFibonacciCrossings } = createAlertProducers({ recordAlert, flushAlertLog });
  // Rising from 100 to 110: its half is 105.
  const state = market({ '5m': { current: { time: start, o: 100, h: 110, l: 100, c: 108 } } });
  const trade = (price: number, time: number) => trackFibonacciCrossings(state, price, start + time);
  // This trade is one millisecond older than the bar. The next one passes 105, but a crossing
  // needs both trades within the bar, so nothing is recorded.
  trade(104, -1);
  trade(105.5, 10);
  expect(recorded).toEqual([]);
  // From 105,50 down to 104,50 the half at 105 is crossed inside the bar. The trade after it has
  // an earlier time and is ignored, without becoming the new reference.
  trade(104.5, 20);
  trade(106, 15);
  expect(recorded).toEqual(['5 min Fibonacci 50 % ↓ 104,50 · Niveau 105,00']);
  // The five-minute bar ends exactly here, so this trade no longer belongs to it, although it
  // passes 105 again.
  trade(105.25, 5 * minute);
  expect(recorded).toHaveLength(1);
});

test('an unusual forming bar alerts once, and again after it was usual', () => {
  const { logIndicatorAlerts } = createAlertProducers({ recordAlert, flushAlertLog });
  const bar = (i: number, c: number): Bar => ({
    time: start + i * minute,
    o: c,
    h: c + 1,
    l: c - 1,
    c,
    v: 10,
  });
  const closed = Array.from({ length: 60 }, (_, i) => bar(i, 100 + (i % 2)));
  const series = { closed, current: bar(60, 101), revision: 0 } as unknown as LiveSeries;
  const state = market({ '1m': series });
  // The bar is changed in place, so a volume set by one look stays for the next unless that one
  // changes it too.
  const look = (change: Partial<Bar>) => {
    Object.assign(series.current!, change);
    logIndicatorAlerts(state, series, '1 min', 3, start);
  };
  look({ c: 101 });
  expect(recorded).toEqual([]);
  // A volume of 30 against the usual 10 gives 3,00×, which just reaches the threshold of 3.
  look({ c: 110, v: 30 });
  look({ c: 111, v: 45 });
  // The RSI becomes usual again while the volume stays at 45. So the next look repeats the RSI
  // alert but not the volume one.
  look({ c: 101 });
  look({ c: 110 });
  const rsi = candleMetrics(closed, series.current!, true).rsi!.toFixed(2).replace('.', ',');
  expect(recorded).toEqual([
    `1 min RSI · Surachat ${rsi}`,
    '1 min Volume anormal 3,00×',
    `1 min RSI · Surachat ${rsi}`,
  ]);
  // The market was loaded again.
  series.logSignals = undefined;
  // The series has forgotten its signals, but the producers remember them by contract and scope,
  // so nothing is told twice.
  look({ v: 40 });
  expect(recorded).toHaveLength(3);
  series.closed.push(series.current!);
  series.revision++;
  // A bar with another time starts afresh: both its RSI and its volume alert, which makes 3 + 2 =
  // 5.
  series.current = bar(61, 110);
  look({ v: 40 });
  expect(recorded).toHaveLength(5);
  // A session that began after the page was opened.
  const session = { closed, current: bar(70, 110), revision: 0 } as unknown as LiveSeries;
  // The scope is unknown, yet its bar began 70 minutes after the first look at this contract, so
  // its state is news.
  logIndicatorAlerts(state, session, 'Open NY', 3, start + 70 * minute);
  expect(recorded.at(-1)).toMatch(/^Open NY RSI · Surachat/);
  recorded.pop();
  // The page was loaded again.
  series.logSignals = undefined;
  // New producers have no memory, and their first look falls on the very start of the bar. It
  // counts as already under way and stays silent.
  createAlertProducers({ recordAlert, flushAlertLog }).logIndicatorAlerts(
    ...([state, series, '1 min', 3, start + 61 * minute] as const),
  );
  expect(recorded).toHaveLength(5);
});

test('a headline is logged once, with a safe link only, and only while it is fresh and important', () => {
  const { recordPublishedNews } = createAlertProducers({ recordAlert, flushAlertLog });
  const now = start + 20 * minute;
  const item = { time: now - minute, score: 60, provider: 'BZ', link: 'http://example.org' };
  // The first two differ only in case and punctuation and count as one headline. A score of 50 is
  // enough with the macro category but not without it. The last three lack an exact time, lie in
  // the future or are too old.
  const headlines = [
    { ...item, headline: 'La Fed baisse ses taux' },
    { ...item, headline: 'LA FED · baisse ses taux!' },
    { ...item, headline: 'Macro', score: 50, categories: ['macro'], time: now - 2 * minute },
    { ...item, headline: 'Faible', score: 50 },
    { ...item, headline: 'Sans heure', timePrecision: 'day' },
    { ...item, headline: 'Demain', time: now + 2 * minute },
    { ...item, headline: 'Hier', time: now - 16 * minute },
  ];
  const state = market({});
  const news = { headlines, providers: { BZ: 'Benzinga' } };
  recordPublishedNews(state, news, now);
  recordPublishedNews(state, news, now + minute);
  // Macro is a minute older, so it is recorded first although it stands later in the list.
  expect(recorded).toEqual(['Nouvelles Macro Benzinga', 'Nouvelles La Fed baisse ses taux Benzinga']);
  expect(flushAlertLog).toHaveBeenCalledTimes(1);
  expect(vi.mocked(recordAlert).mock.lastCall?.[6]).toEqual({ direction: 'neutral', link: undefined });
});
