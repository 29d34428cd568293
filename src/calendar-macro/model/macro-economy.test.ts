/*
 * Checks the scores of macroEconomy and the list of macroPublicationWindow on hand-made
 * publications around one fixed moment. The helpers release and model fill in a high-impact US
 * publication and a short-term question, so a case states only what it changes. The first cases
 * pin the signal of single publications; the later ones pin how points, coverage and direction add
 * up, which of several sources counts, and that a replay sees nothing of its future. No clock is
 * faked, because the moment is passed in as data.
 */
import { expect, test } from 'vitest';
import { calendarDay as day } from '../../market-time/time/clock';
import type { MacroSeriesRecord } from '../series/definitions';
import { type MacroInput, macroEconomy } from './macro-economy';
import { macroPublicationWindow } from './publications';
import type { MacroRelease } from './types';

/**
 * In New York this is 23:30 on 14 March, so one hour later is already the next day there. The last
 * test depends on it.
 */
const now = Date.parse('2026-03-15T03:30:00Z');
/**
 * The spread comes last, so a case can replace any of the defaults, the time and the source
 * included.
 */
const release = (title: string, more: MacroRelease): MacroRelease => ({
  title,
  time: now,
  currency: 'USD',
  impact: 'High',
  source: 'Calendrier',
  ...more,
});
const model = (input: Partial<MacroInput>) =>
  macroEconomy({
    economy: [],
    series: [],
    countries: ['US'],
    horizon: 'short',
    now,
    replay: false,
    ...input,
  });

test.each([
  ['short', 'CPI y/y', { actual: '3.5%', forecast: '3.2%' }, -0.625],
  ['short', 'CPI y/y', { actual: '-0.3%', forecast: '0.5%' }, -0.5],
  ['short', 'Unemployment Claims', { actual: '215K', forecast: '200K' }, -0.5],
  ['medium', 'ISM Services PMI', { actual: '52', previous: '50' }, 0.3467],
  ['short', 'CPI y/y', { actual: '3.5%' }, undefined],
  ['short', 'CPI y/y', { actual: '3.5%', forecast: '3K' }, undefined],
  ['short', 'CPI y/y', { actual: '3.5%', forecast: '3.2%', time: now + 1 }, undefined],
  ['medium', 'ISM Manufacturing Prices', { actual: '60', previous: '50' }, undefined],
] as const)('%s: %s %o gives %s', (horizon, title, values, signal) => {
  const [item] = model({ horizon, economy: [release(title, values)] }).rows[0].evidence;
  // Undefined in the table stays undefined and so expects no scored item; a number must be met to
  // within 0.0005.
  expect(item?.signal).toEqual(signal && expect.closeTo(signal, 3));
});

test('a missing pillar and an empty country keep their share', () => {
  const growth = release('Retail Sales m/m', { actual: '1%', forecast: '0%' });
  const jobs = release('Non-Farm Payrolls', { actual: '100K', forecast: '200K', time: now - 3 * day });
  // Growth gives its full 40 points at age zero but covers only 0.4 of the weights, below the half
  // that a direction needs.
  expect(model({ economy: [growth] })).toMatchObject({ score: 40, coverage: 0.4, direction: 0 });
  const economy = [growth, jobs, growth];
  // The jobs figure is three days old, one short half-life, so it costs 10 of its 20 points: 40 -
  // 10 = 30. Growth is in the list twice and still counts once.
  expect(model({ economy })).toMatchObject({ score: 30, coverage: 0.6, direction: 1 });
  // Canada has no evidence and enters the means as zero: 30 / 2 = 15 and 0.6 / 2 = 0.3, too little
  // for a direction.
  expect(model({ economy, countries: ['US', 'CA'] })).toMatchObject({
    score: 15,
    coverage: 0.3,
    direction: 0,
  });
});

test('three sources of one series count once: the newest period, then the better source', () => {
  const series = (months: string[], provider?: 'fred'): MacroSeriesRecord => ({
    country: 'US',
    key: 'jobs',
    function: 'UNEMPLOYMENT',
    interval: 'monthly',
    fetchedAt: now,
    provider,
    source: provider ?? 'Alpha Vantage',
    observations: months.map(month => ({ date: `${month}-01`, value: 4 })),
  });
  const january = ['2025-12', '2026-01'];
  const fx = release('Unemployment Rate', {
    source: 'FXMacroData',
    actual: '4%',
    previous: '4.1%',
    period: '2026-01-31',
    knownAt: now,
  });
  const providers = (input: Partial<MacroInput>) =>
    model({ horizon: 'medium', ...input }).rows[0].evidence.map(({ provider }) => provider);
  const both = [series(january), series(january, 'fred')];
  expect(providers({ series: both })).toEqual(['fred']);
  expect(providers({ series: both, economy: [fx] })).toEqual(['fxmacrodata']);
  // February is newer than the January period of the other two, so the source that lost both
  // earlier rounds wins.
  expect(providers({ series: [...both, series([...january, '2026-02'])], economy: [fx] })).toEqual(['alpha']);
  // One millisecond before the records were fetched, nothing of them is known yet.
  expect(providers({ series: both, now: now - 1, replay: true })).toEqual([]);
});

test('a figure in FXMacroData’s history and in its calendar is scored and listed once', () => {
  const fx = {
    source: 'FXMacroData',
    indicator: 'initial_jobless_claims',
    period: '2026-03-02',
    knownAt: now,
  };
  // The entry with a provider is taken for the calendar's copy, the other for the history. The
  // expected 230K shows that the history was kept.
  const economy = [
    release('Unemployment Claims', { ...fx, provider: 'FXMacroData', actual: '230', previous: '200' }),
    release('Initial Jobless Claims', { ...fx, selectedSeriesId: 'a', actual: '230K', previous: '200K' }),
  ];
  expect(model({ economy, horizon: 'medium' }).rows[0].evidence).toMatchObject([{ actual: '230K' }]);
  const { rows } = macroPublicationWindow(economy, { now, days: 1, direction: 'past', countries: [] });
  expect(rows).toMatchObject([{ actual: '230K' }]);
});

test('a figure of FXMacroData leaves out the free calendar’s copy, whatever its unit and its name', () => {
  // In the short term a figure of FXMacroData needs all of these marks to score; without them the
  // free copy would remain.
  const origin = { predictionClass: 'compiled_consensus', preRelease: true, eventCompatible: true };
  const fx = {
    source: 'FXMacroData',
    period: '2026-02-28',
    knownAt: now,
    timeBasis: 'release',
    timingVerified: true,
    shortTermEligible: true,
    forecastMetadata: { ...origin, announcementMappingVerified: true },
  };
  const economy = [
    release('Non-Farm Payrolls Change', {
      ...fx,
      unit: 'Thousand persons',
      actual: '250K',
      forecast: '113K',
    }),
    release('Non-Farm Employment Change', { actual: '250K', forecast: '113K' }),
    release('Initial Jobless Claims', { ...fx, unit: 'persons', actual: '215K', forecast: '200K' }),
    release('Unemployment Claims', { actual: '215K', forecast: '200K' }),
    release('Retail Sales m/m', { actual: '1%', forecast: '0%' }),
  ];
  const titles = model({ economy }).rows[0].evidence.map(({ title }) => title);
  expect(titles).toEqual(['Non-Farm Payrolls Change', 'Initial Jobless Claims', 'Retail Sales m/m']);
});

test('a replay is the same without all that was published or learnt later', () => {
  const titles = ['CPI y/y', 'GDP q/q', 'Unemployment Rate', 'Federal Funds Rate'];
  // Two hundred publications, two days apart, reach back 398 days, and each is learnt 0, 2 or 4
  // days after its time.
  const economy = Array.from({ length: 200 }, (_, index) => {
    const time = now - index * 2 * day;
    const [actual, forecast, previous] = [7, 11, 13].map(step => `${((index * step) % 17) / 4}%`);
    return release(titles[index % 4], {
      time,
      knownAt: time + (index % 3) * 2 * day,
      actual,
      forecast,
      previous,
    });
  });
  for (const horizon of ['short', 'medium', 'long'] as const)
    for (let time = now - 99 * day; time < now; time += 7.3 * day) {
      // No publication here is known before its own time, so this filter also removes those not
      // yet published.
      const known = economy.filter(({ knownAt }) => (knownAt as number) <= time);
      const { rows } = model({ economy, horizon, now: time, replay: true });
      // Two empty lists would be equal as well and prove nothing.
      expect(rows[0].evidence.length).toBeGreaterThan(0);
      expect(rows).toEqual(model({ economy: known, horizon, now: time }).rows);
    }
});

test('publications are listed by New York days, once for each source, without a result before their time', () => {
  const cpi = release('CPI', { time: now - 1000, actual: '3%' });
  const { rows, ...counts } = macroPublicationWindow(
    [
      cpi,
      cpi,
      { ...cpi, source: 'FXMacroData', forecast: '2%' },
      release('Later', { time: now + 1000, actual: '1%' }),
      release('Tomorrow', { time: now + 3_600_000 }),
      release('German CPI', { currency: 'EUR' }),
    ],
    { now, days: 1, direction: 'past', countries: ['US', 'EZ'] },
  );
  // FXMacroData leads whatever the time; the rest run back from the latest. The German title turns
  // its euro release into DE, which was not asked for, and Tomorrow falls on 15 March.
  expect(rows.map(({ title, source }) => `${title} ${source}`)).toEqual([
    'CPI FXMacroData',
    'Later Calendrier',
    'CPI Calendrier',
  ]);
  // Later carries 1%, but its time has not come, so only the two CPI rows are results, and one of
  // them has a forecast.
  expect(counts).toEqual({
    from: '2026-03-14',
    to: '2026-03-14',
    actual: 2,
    consensus: 1,
    missingConsensus: 1,
  });
});
