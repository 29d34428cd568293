/*
 * Checks how answers of the service become observations, how consensus and model forecasts are
 * attached, and how saved observations are kept or refused. The cases start from one row and one
 * prediction that pass the checks and change the few members under test, so a dropped result
 * points to that change. The times are fixed around one release, half an hour before the download.
 */
import { expect, test } from 'vitest';
import { attachFxConsensus, attachFxDisplayForecasts } from './forecasts';
import { fxIndicatorRule } from './indicator-rules';
import { keepSavedEvents, normalizeFxAnnouncements, restoredEvent } from './observations';

const fetchedAt = Date.parse('2026-03-06T14:00:00Z');
const release = Date.parse('2026-03-06T13:30:00Z');
/**
 * The service's unix times are in seconds, those of the observations in milliseconds.
 */
const seconds = release / 1000;

/**
 * Collected four seconds after the release, which lets the tests tell the release time from the
 * first-seen time.
 */
const row = (change: object = {}) => ({
  date: '2026-02-01',
  val: 2.1,
  announcement_datetime: seconds,
  announcement_id: 'a1',
  observation_id: 'o1',
  publication_time_status: 'confirmed',
  publication_time_precision: 'minute',
  vintage_status: 'source_vintage',
  is_first_release: true,
  collected_at_iso: '2026-03-06T13:30:04Z',
  ...change,
});
/**
 * The lower-case currency must still match, as it is compared in upper case.
 */
const answer = (indicator: string, unit: string, ...data: object[]) => ({
  currency: 'usd',
  indicator,
  value_metadata: { source_unit: unit, normalization_applied: true },
  selected_series_id: 's1',
  data,
});
const read = (...parts: Parameters<typeof answer>) =>
  normalizeFxAnnouncements(answer(...parts), { fetchedAt });

// GDP in billions is shown by its stated change of 0.5, not by its level of 2.1; an index without
// a stated change gives nothing. The unit decides the suffix: 231 in thousands reads 231K, in
// persons 231. An unknown unit or an unemployment of 104 percent drops the row.
test.each([
  ['gdp', '% QoQ SAAR', row(), 'GDP q/q SAAR', '2.1%', 'normalized'],
  ['gdp', 'Billions USD', row({ pct_change_qoq: 0.5 }), 'GDP q/q', '0.5%', 'explicit_derived_change'],
  ['inflation', 'Index', row(), undefined, undefined, undefined],
  ['initial_jobless_claims', 'Thousand', row({ val: 231 }), 'Initial Jobless Claims', '231K', 'normalized'],
  ['initial_jobless_claims', 'Persons', row({ val: 231 }), 'Initial Jobless Claims', '231', 'normalized'],
  ['initial_jobless_claims', 'Units', row({ val: 231 }), undefined, undefined, undefined],
  ['unemployment', 'Percent', row({ val: 104 }), undefined, undefined, undefined],
])('%s in "%s" is shown truly or not at all', (indicator, unit, data, title, actual, valueBasis) => {
  const [event] = read(indicator, unit, data);
  expect([event?.title, event?.actual, event?.valueBasis]).toEqual([title, actual, valueBasis]);
});

// January has the precision "second", so its time is when it was collected. March has begun, but
// its announcement lies 300 seconds after the download, so that row is dropped.
test('only a confirmed minute makes a release; what is still to come is left out', () => {
  const events = read(
    'unemployment',
    '%',
    row({ val: 4.1, date: '2026-01-01', announcement_id: 'a0', publication_time_precision: 'second' }),
    row({ val: 4.2 }),
    row({ date: '2026-03-01', announcement_id: 'a2', announcement_datetime: fetchedAt / 1000 + 300 }),
  );
  expect(events.map(({ timeBasis, time, previous }) => [timeBasis, time, previous])).toEqual([
    ['observation', release + 4000, undefined],
    ['release', release, '4.1%'],
  ]);
});

// The ids differ, so both rows stay; as they share a date, neither has an earlier period.
test('two rows of one day are no before and after', () => {
  const events = read('unemployment', '%', row({ announcement_id: 'a0' }), row());
  expect(events.map(({ previous }) => previous)).toEqual([undefined, undefined]);
});

test('an answer of another series is refused', () => {
  expect(() => normalizeFxAnnouncements(answer('gdp', '%'), { indicator: 'inflation' })).toThrow(
    'incompatible',
  );
});

const prediction = (change: object = {}) => ({
  prediction_class: 'compiled_consensus',
  is_pre_release: true,
  event_compatible: true,
  announcement_mapping_verified: true,
  predicted_value: 4.3,
  provenance: { reconstructed_with_later_data: false },
  generated_at: seconds - 1,
  publication_precision: 'minute',
  target_period: '2026-02-01',
  unit: '%',
  ...change,
});
/**
 * The ids, the date and the release time repeat those of the row, so that a forecast can be
 * matched to its observation.
 */
const predictions = (...list: object[]) => ({
  selected_series_id: 's1',
  data: [
    {
      announcement_id: 'a1',
      currency: 'USD',
      indicator: 'unemployment',
      date: '2026-02-01',
      announcement_datetime: seconds,
      observation_id: 'o1',
      predictions: list,
    },
  ],
});

// The limit is strict: one second before counts, the very second of the release doesn't. An empty
// provenance is refused too, as it doesn't say that later data was kept out.
test.each([
  ['a second before the release', prediction(), '4.3%'],
  ['at the release', prediction({ generated_at: seconds }), undefined],
  ['rebuilt later', prediction({ provenance: { reconstructed_with_later_data: true } }), undefined],
  ['of unknown origin', prediction({ provenance: {} }), undefined],
  ['of a model', prediction({ prediction_class: 'model_nowcast' }), undefined],
  ['of another month', prediction({ target_period: '2026-01-01' }), undefined],
])('a consensus %s', (_, one, forecast) => {
  const [event] = attachFxConsensus(read('unemployment', '%', row()), predictions(one), fetchedAt);
  expect(event.forecast).toBe(forecast);
});

test('the compiled consensus stands before a newer survey, and models have a place of their own', () => {
  // Half a second before the release, so newer than the consensus at one second before: the class
  // decides, not the age.
  const survey = prediction({
    prediction_class: 'forecaster_survey',
    predicted_value: 4.5,
    generated_at: seconds - 0.5,
  });
  const model = prediction({ prediction_class: 'model_nowcast', predicted_value: 4 });
  let events = attachFxConsensus(
    read('unemployment', '%', row()),
    predictions(survey, prediction()),
    fetchedAt,
  );
  // Attached later and alone, the survey doesn't push the consensus out either.
  events = attachFxConsensus(events, predictions(survey), fetchedAt);
  events = attachFxDisplayForecasts(events, predictions(model, survey), fetchedAt);
  expect(events[0]).toMatchObject({ forecast: '4.3%', modelForecast: '4%' });
});

test('an unchanged observation keeps when it was first seen; a corrected one is new', () => {
  const saved = attachFxConsensus(read('unemployment', '%', row()), predictions(prediction()), fetchedAt);
  const later = { fetchedAt: fetchedAt + 60_000 };
  // Without a collection time the second reading knows just its own download, 60 seconds later;
  // the older knownAt can then come from the saved observation alone.
  const again = (val: number) =>
    normalizeFxAnnouncements(answer('unemployment', '%', row({ val, collected_at_iso: undefined })), later);
  expect(keepSavedEvents(again(2.1), saved)[0]).toMatchObject({ knownAt: release + 4000, forecast: '4.3%' });
  expect(keepSavedEvents(again(2.2), saved)[0]).toMatchObject({ knownAt: later.fetchedAt, actual: '2.2%' });
});

test('stored observations are checked before they count again', () => {
  const [event] = attachFxConsensus(read('unemployment', '%', row()), predictions(prediction()), fetchedAt);
  // The trip through JSON drops undefined members, as a stored text would.
  const restored = (change: object) =>
    restoredEvent(JSON.parse(JSON.stringify({ ...event, ...change })), fetchedAt);
  expect(restored({})).toMatchObject({ forecast: '4.3%', actual: '2.1%' });
  for (const broken of [
    { time: fetchedAt + 1 },
    { country: 'FR' },
    { actual: '1e+21%' },
    { scheduledTime: 1 },
    { indicator: 'other' },
  ])
    expect(restored(broken)).toBeUndefined();
  // A forecast made at the release no longer precedes it: it is removed, and the observation
  // itself stays.
  const distrusted = restored({ forecastMetadata: { ...event.forecastMetadata, generatedAt: release } });
  expect(distrusted).toMatchObject({ actual: '2.1%' });
  expect(distrusted).not.toHaveProperty('forecast');
});

// The name decides the rule: wages_growth counts as inflation and not as growth, and a nowcast of
// GDP has none.
test.each([
  ['core_pce_yoy', undefined],
  ['gdp_nowcast', undefined],
  ['gdp_growth_real', 'growth 1'],
  ['inflation_mom', 'inflation -1'],
  ['wages_growth', 'inflation -1'],
  ['unemployment', 'jobs -1'],
  ['gov_bond_10y', 'rates -1'],
])('the rule of %s', (indicator, expected) => {
  const rule = fxIndicatorRule(indicator);
  expect(rule && `${rule.key} ${rule.polarity}`).toBe(expected);
});
