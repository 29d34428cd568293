/*
 * Checks how news items become marks on candles and rows of the banner, and how stored settings
 * are read. Items are placed by their age in minutes before a fixed `now`, so results don't depend
 * on when the tests run. Marks and rows merge repeated stories separately, which is why both are
 * tested for it.
 */
import { expect, test } from 'vitest';
import { ago, hotPrices, now, story } from '../model/news.fixture';
import { newsChartAnchors } from './anchors';
import { liveChartNews } from './live-news';
import { chartNewsSettings } from './settings';

const bar = (time: number, endTime?: number) => ({ time, endTime, o: 1, h: 1, l: 1, c: 1, v: 1 });
/**
 * The candles begin ten, nine and two minutes ago, with a gap before the last. Their centres are
 * 10 + (index + 0.5) × 10, so 15, 25 and 35.
 */
const layout = {
  bars: [bar(ago(10)), bar(ago(9)), bar(ago(2))],
  frame: { key: '1m', label: '1 min', minutes: 1 },
  left: 10,
  spacing: 10,
};

test('settings of the older form keep their meaning', () => {
  // The older `enabled: false` turns off the markers alone, and a minimum of 50 becomes the two
  // upper levels.
  expect(chartNewsSettings({ enabled: false, minimum: 50, banner: true })).toEqual({
    enabled: true,
    markers: false,
    banner: true,
    levels: ['medium', 'high'],
  });
  expect(chartNewsSettings().levels).toHaveLength(3);
});

test('each story stands once on its candle, by rank; one in a gap or not known yet has none', () => {
  // The two spellings of "Major" share a title key and a candle; the first stays because it has a
  // score. "In the gap" falls exactly on the exclusive end of the second candle. "Dated" is placed
  // by its day, not its time, so it lands on the first candle.
  const candidates = [
    story('Older', 10, { importance: 50 }),
    story('Newer', 8.5, { importance: 50 }),
    story('Major', 2, { importance: 130, score: 140, link: 'javascript:alert(1)' }),
    story('MAJOR!', 2, { provider: 'Other' }),
    story('In the gap', 8),
    story('Unknown', 2, { knownAt: now + 1 }),
    { title: 'Dated', time: ago(60), dateOnly: true, date: '2026-03-06', importance: 10 },
  ];
  const anchors = newsChartAnchors(layout, candidates, now);
  // "Newer" and "Older" tie at 50, so the later one ranks higher; importance is capped at 100.
  expect(anchors.map(({ rank, title, x, importance }) => [rank, title, x, importance])).toEqual([
    [1, 'Major', 35, 100],
    [2, 'Newer', 25, 50],
    [3, 'Older', 15, 50],
    [4, 'Dated', 15, 10],
  ]);
  expect(anchors[0].link).toBeUndefined();
  // Posts of this source share a title, so they are told apart by key, and all three stay on one
  // candle.
  const posts = [2.5, 2.3, 2.1].map((minutes, id) =>
    story('Publication sur Truth Social', minutes, { id: String(id), provider: 'X · Truth Social' }),
  );
  expect(newsChartAnchors({ ...layout, bars: [bar(ago(3))] }, posts, now)).toHaveLength(3);
  expect(newsChartAnchors(layout, candidates, now, 0, ['high'])).toHaveLength(1);
});

test('the last trade of a tick candle still belongs to it', () => {
  const ticks = {
    ...layout,
    frame: { key: 'tick', label: 'tick' },
    bars: [bar(ago(3), ago(2)), bar(ago(2), ago(1))],
  };
  // The moment lies in both candles, since a tick candle includes its end time; the search takes
  // the first that fits.
  expect(newsChartAnchors(ticks, [story('Edge', 2)], now)[0].index).toBe(0);
});

test('the banner takes each fresh story once, the economy first', () => {
  const headlines = [
    story('Nasdaq falls', 2),
    story('NASDAQ falls!', 1),
    story('Stale', 15),
    story('Sport', 1, { marketCategory: 'other' }),
  ];
  const input = { now, headlines, economy: [hotPrices(10), hotPrices(5, { title: 'PPI', actual: '—' })] };
  const rows = liveChartNews(input);
  // The figure leads although it is older than the headline. Of the two Nasdaq spellings the newer
  // remains, and PPI has no row without a result.
  expect(rows).toMatchObject([{ title: 'CPI m/m', tone: 'bear' }, { title: 'NASDAQ falls!' }]);
  expect(liveChartNews({ ...input, levels: ['high'] })).toHaveLength(1);
  // One publication also comes as a headline of its source, which can't weigh it.
  const echo = story('USD · CPI m/m : 0.5 %', 10, { economicRelease: true });
  const [event] = input.economy;
  expect(liveChartNews({ now, headlines: [{ ...echo, time: event.time }], economy: [event] })).toHaveLength(
    1,
  );
  // With no event to stand for it, the same headline keeps its row.
  expect(liveChartNews({ now, headlines: [echo], economy: [] })).toHaveLength(1);
  expect(liveChartNews({ ...input, dismissed: new Set([rows[0].key]) })).toHaveLength(1);
});

test('two countries that publish a figure of one name at one moment both have their row', () => {
  const rate = (currency: string, actual: string) =>
    hotPrices(1, { title: 'Unemployment Rate', currency, actual, forecast: '4.1%' });
  // Both rates exceed the forecast of 4.1%, but only the USD one gets a tone.
  const economy = [rate('CAD', '6.9%'), rate('USD', '4.2%')];
  expect(liveChartNews({ now, economy })).toMatchObject([
    { currency: 'CAD', actual: '6.9%', tone: 'neutral' },
    { currency: 'USD', actual: '4.2%', tone: 'bear' },
  ]);
});
