/*
 * Checks that a release is judged against the right consensus and that the views agree on the
 * verdict. The table calls `judgeRelease` directly with rival forecasts; the later tests send one
 * release through the chart, the journal and a replay, and then through `createReleaseReader`. The
 * builders below share one moment and differ in title, source, result and forecast, so a case
 * fails to match only by what it changes.
 */
import { expect, test } from 'vitest';
import { replayMacroReleases } from '../../calendar-macro/model/replay-releases';
import { liveChartNews } from '../chart/live-news';
import type { MacroRelease } from '../evidence/release-figure';
import { replayNewsAt } from '../replay/known-news';
import { type EconomicEvent, journalEconomicNews } from './economic-news';
import { journalNews } from './journal-news';
import { judgeRelease } from './judged-release';
import { createReleaseReader } from './known-releases';
import { ago, hotPrices, now } from './news.fixture';

/**
 * Has a result but no forecast, so any consensus in the verdict must come from another source. Its
 * 122 in thousands compares with texts such as '113K'.
 */
const jobs: EconomicEvent = hotPrices(5, {
  title: 'Non-Farm Payrolls Change',
  provider: 'FXMacroData',
  source: 'FXMacroData · BLS',
  unit: 'Thousand persons',
  actual: 122,
  forecast: undefined,
});
/**
 * The opposite of `jobs`: a forecast without a result, unless a case adds one.
 */
const free = (more: Partial<EconomicEvent> = {}) =>
  hotPrices(5, {
    title: 'Non-Farm Employment Change',
    source: 'Forex Factory',
    actual: undefined,
    forecast: '113K',
    ...more,
  });
/**
 * A consensus shown to have been made before the release, which outranks the free list. It also
 * turns the verdict: 122 beats 113K but misses 130K.
 */
const surveyed = (more: Partial<MacroRelease> = {}): MacroRelease => ({
  ...jobs,
  source: 'FXMacroData · Panel',
  forecast: '130K',
  forecastMetadata: { preRelease: true, predictionClass: 'compiled_consensus', generatedAt: ago(600) },
  ...more,
});
const prices = (title: string, forecast?: string) => hotPrices(5, { title, source: title, forecast });
const awaited = (title: string, forecast: string) => free({ title, forecast });
const paid = (title: string, actual: number, unit: string): MacroRelease => ({
  ...jobs,
  title,
  actual,
  unit,
});
const allSales = awaited('Retail Sales m/m', '0.3%');
const coreSales = awaited('Core Retail Sales m/m', '0.4%');
/**
 * Names neither continuing claims nor an average, so it counts as the same figure as 'Initial
 * Jobless Claims'.
 */
const initialClaims = awaited('Unemployment Claims', '225K');
const otherClaims = [
  awaited('Continuing Jobless Claims', '1880K'),
  awaited('Jobless Claims 4-Week Average', '230K'),
];

// Each row holds the release, the rival sources, and the tone and consensus expected. A borrowed
// consensus carries its source in brackets, and '—' means that none was fit. Misleading rivals
// often come first, so the order of the list can't give the right answer: for core sales of 0.3,
// the control group's 0.2% would give 'bull', where the core 0.4% gives 'bear'. For claims, wages
// and prices a lower figure is the good one, so 220 against 225K is 'bull'.
test.each<[string, MacroRelease, MacroRelease[], string, string]>([
  ['its own consensus', free({ actual: '122K' }), [], 'bull', '113K'],
  ['that of the free list', jobs, [free()], 'bull', '113K (Forex Factory)'],
  ['the one that is proven', jobs, [free(), surveyed()], 'bear', '130K (FXMacroData · Panel)'],
  [
    'none that was made afterwards',
    jobs,
    [surveyed({ forecastMetadata: { generatedAt: now } })],
    'neutral',
    '—',
  ],
  ['none of another moment', jobs, [free({ time: ago(6) })], 'neutral', '—'],
  ['none for the year', prices('CPI m/m'), [prices('CPI y/y', '0.3%')], 'neutral', '—'],
  ['none without food and energy', prices('CPI m/m'), [prices('Core CPI m/m', '0.3%')], 'neutral', '—'],
  ['none of another country', jobs, [free({ currency: 'CAD' })], 'neutral', '—'],
  [
    'that of all retail sales',
    paid('Retail Sales', 0.4, '%MoM'),
    [coreSales, allSales],
    'bull',
    '0.3% (Forex Factory)',
  ],
  [
    'that of the core sales',
    paid('Retail Sales Ex Autos', 0.3, '%MoM'),
    [allSales, awaited('Retail Sales Control Group m/m', '0.2%'), coreSales],
    'bear',
    '0.4% (Forex Factory)',
  ],
  [
    'that of the initial claims',
    paid('Initial Jobless Claims', 220, 'Thousand persons'),
    [...otherClaims, initialClaims],
    'bull',
    '225K (Forex Factory)',
  ],
  [
    'none of other claims',
    paid('Initial Jobless Claims', 220, 'Thousand persons'),
    otherClaims,
    'neutral',
    '—',
  ],
  [
    'that of the wages, however they are called',
    paid('Hourly Wages', 0.2, '%MoM'),
    [awaited('Average Hourly Earnings m/m', '0.3%')],
    'bull',
    '0.3% (Forex Factory)',
  ],
])('a release is judged by %s', (_, release, others, tone, forecast) => {
  expect(judgeRelease(release, others)).toMatchObject({ tone, values: { forecast } });
});

test('banner, terminal, tabs and a replay give a release one tone, beside one consensus', () => {
  // `knownAt` goes before `fetchedAt`, so a copy fetched after `now` doesn't hide a release that
  // was known in time.
  const event = { ...jobs, alternateSources: [free()], knownAt: jobs.time, fetchedAt: now + 1 };
  const told = { releaseValues: { forecast: '113K (Forex Factory)' }, tone: 'bull' };
  const replayed = journalEconomicNews(replayMacroReleases([event], now), { now });
  expect([
    ...liveChartNews({ now, economy: [event] }),
    ...journalNews({ now, economy: [event] }).rows,
    ...liveChartNews({ now, headlines: replayNewsAt(replayed, now) }),
    ...journalNews({ now, replay: true, replayHeadlines: replayed }).rows,
  ]).toMatchObject([told, told, told, told]);

  // The higher-ranked source has no result here, so the release stays with Forex Factory and is
  // judged by its own 113K.
  const first = free({ actual: '122K', alternateSources: [{ ...jobs, actual: undefined }] });
  expect(journalEconomicNews(replayMacroReleases([first], now), { now })).toMatchObject([
    { source: 'Forex Factory', releaseTone: 'bull' },
  ]);
});

test('the published series tell their consensus for the calendar’s release, in a list that stays while they do', () => {
  const events = [{ ...jobs, time: ago(5) }];
  let observed: object[] = [];
  const read = createReleaseReader({
    events: () => events,
    // Every call hands out fresh copies, so the list can stay the same object only if the reader
    // compares contents.
    observed: () => structuredClone(observed) as never,
  });
  // With nothing observed, the reader passes on the calendar's own list. The reads below are a
  // second apart because it asks `observed` again only when the second changes.
  expect(read(now)).toBe(events);
  observed = [surveyed()];
  const list = read(now + 1000);
  expect(liveChartNews({ now, economy: list })).toMatchObject([{ tone: 'bear' }]);
  // The series are asked once more and tell the same, so the merged list must not be rebuilt.
  expect(read(now + 2000)).toBe(list);
});
