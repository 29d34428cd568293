/*
 * Runs the collection of all US series that the data catalogue confirms. It refreshes the release
 * definitions, catalogue and calendar, builds the schedule from the calendar, reads the series one
 * after another, and at the end copies their released values into the schedule. Progress lives in
 * store.collection, which the code for each series updates as well. Most trouble is recorded as a
 * failure of the run and leaves the state at partial; a cancelled run ends as paused and throws.
 */
import { calendarDay as day } from '../../../market-time/time/clock';
import { counted } from '../../../shell/french';
import { ServiceError } from '../../../shell/net/service-error';
import { isDate, isRow, utcDate } from '../answer-values';
import { asDataset, storedDataset } from '../datasets';
import { asFailure } from '../failures';
import { normalizeFxCalendar } from '../live/calendar-records';
import { fxCatalogueEntries, fxReleaseCatalogue, isAvailable } from './catalogue';
import { compactUnit } from './forecasts';
import type { LoadRun } from './load-run';
import { type FxCollectionStatus, idleCollection, type MacroStore } from './macro-store';
import { daysAgo } from './series-load';
import { collectUsdSeries, type UsdSeries, type UsdWindow, usdRawKey } from './usd-series';

/** The state of a running collection is large; what was read stands on the device anyway. */
const saveEvery = 30_000;

const progress = ({ done, total, loaded, cached, rows, current, pages }: FxCollectionStatus) =>
  `Catalogue USD · ${done}/${total} séries traitées · ${counted(loaded, 'reçue')} · ${cached} en cache · ${counted(rows, 'observation')} · ${current}${pages ? ` · page ${pages}` : ''}`;

/** Brings the releases' definitions, the offered series and the calendar up to date: each at most once a day. */
async function readOffer(run: LoadRun, { from }: UsdWindow): Promise<void> {
  const { store, options, signal, get } = run;
  // A missing fetchedAt becomes 0 and so counts as old, which makes the first read happen. A full
  // manual reload makes everything old.
  const isOld = (fetchedAt = 0) => Boolean(options.manualFull) || Date.now() - fetchedAt >= day;
  // Incomplete definitions are asked for again whatever their age. Each of the three parts is
  // persisted as soon as it is there, so a failure in a later one does not undo it.
  if (!store.definitions?.complete || isOld(store.definitions.fetchedAt)) {
    store.definitions = { ...(await fxReleaseCatalogue(get, signal)), fetchedAt: Date.now() };
    await store.persistMetadata();
  }
  store.collection.definitions = store.definitions.total;

  if (isOld(store.catalogues.get('USD')?.fetchedAt)) {
    const query = { include_coverage: true, include_capabilities: true };
    const data = fxCatalogueEntries(await get('/v1/data_catalogue/usd', query));
    store.catalogues.set('USD', { data, fetchedAt: Date.now() });
    await store.persistMetadata();
  }

  const start = store.calendar?.parameters?.start_date;
  // A fresh calendar is still replaced if it begins after the window: one read for 90 days does
  // not do once 300 are wanted. One that begins earlier is kept.
  if (!isDate(start) || start > from || isOld(store.calendar?.fetchedAt)) {
    const payload = asDataset(await get('/v1/calendar/usd', { start_date: from }));
    if (!payload) throw new ServiceError('invalid', 'Calendrier USD complet invalide.');
    store.calendar = {
      payload,
      parameters: { start_date: from },
      complete: !payload.history_truncated,
      fetchedAt: Date.now(),
    };
    await store.persistMetadata();
  }
}

/** The series that the service confirms, with what a read that was stopped has left of them. */
async function selectSeries({ store }: LoadRun): Promise<UsdSeries[]> {
  const members = Object.entries(store.catalogues.get('USD')?.data ?? {});
  const offered = members.filter(([, member]) => isAvailable(member));
  // The caller's catch turns this into a recorded failure, so the collection ends as partial
  // instead of complete with zero series.
  if (!offered.length)
    throw new ServiceError('coverage', 'Aucun indicateur USD disponible confirmé dans le catalogue.');
  // These names must match the keys under which the series code saves its pages, or a stopped read
  // would not be found again.
  const pendingKey = (indicator: string) => `${usdRawKey(indicator)}:pending`;
  const forecastKey = (indicator: string) => `${usdRawKey(indicator)}:predictions:pending`;
  const stored = await store.read(
    offered.flatMap(([indicator]) => [pendingKey(indicator), forecastKey(indicator)]),
  );
  return offered.map(([indicator, metadata]) => ({
    indicator,
    metadata,
    pending: storedDataset(stored[pendingKey(indicator)]),
    pendingForecasts: storedDataset(stored[forecastKey(indicator)]),
  }));
}

/** Puts the released values of all series into the schedule. */
function fillSchedule(store: MacroStore): void {
  // Event and schedule item meet on indicator, time and unit together, with the unit put through
  // compactUnit on both sides. Of two events with one key, the later in the map wins.
  const keyOf = (event: { indicator: string; time?: number; unit?: string }) =>
    `${event.indicator} ${event.time} ${compactUnit(event.unit)}`;
  const released = new Map(
    [...store.events()]
      .filter(({ currency, timeBasis }) => currency === 'USD' && timeBasis === 'release')
      .map(event => [keyOf(event), event]),
  );
  store.schedule = store.schedule.map(item => {
    const event = released.get(keyOf(item));
    if (!event) return item;
    const { actual, previous, forecast, forecastMetadata, modelForecast, modelForecastMetadata } = event;
    // The actual and previous values are taken over even when undefined, whereas a forecast
    // already in the schedule gives way only to one that the event really has.
    return {
      ...item,
      actual,
      previous,
      ...(forecast && { forecast, forecastMetadata }),
      ...(modelForecast && { modelForecast, modelForecastMetadata }),
    };
  });
}

/**
 * Reads every US series that the service offers over the analysed window, and the releases with their values. What was
 * stopped goes on where it stood. Gives whether other currencies may follow; fails only when it is cancelled or when
 * nothing can be stored.
 */
export async function collectUsdCatalogue(run: LoadRun): Promise<boolean> {
  const { store, token, options } = run;
  const days = !token ? 90 : options.horizon === 'long' ? 575 : 300;
  const window: UsdWindow = { from: daysAgo(days), to: utcDate(Date.now()), days };
  // The run may already hold failures from earlier work; counting from here keeps them out of this
  // collection's state and of the decision about other currencies.
  const failuresBefore = run.failures.length;
  const collection: FxCollectionStatus = { ...idleCollection, ...window, state: 'loading', failures: [] };
  // Other steps write through store.collection and this function through its own variable, so both
  // must remain the same object for the progress line to be right.
  store.collection = collection;
  const report = () => {
    collection.failures = run.failures.slice(failuresBefore);
    run.say(progress(collection));
  };
  report();
  try {
    await readOffer(run, window);
    const series = await selectSeries(run);
    collection.total = series.length;
    const { payload } = store.calendar!;
    // This rebuilds the schedule from the calendar alone; the values found in the series return
    // when finish calls fillSchedule.
    store.schedule = normalizeFxCalendar(payload, { currency: 'USD' });
    if (isRow(payload) && payload.history_truncated)
      run.fail({
        kind: 'coverage',
        currency: 'USD',
        message:
          'Historique du calendrier tronqué par le fournisseur ; toutes les dates servies sont conservées.',
      });
    await store.persistCollection();
    let savedAt = Date.now();
    for (const one of series) {
      Object.assign(collection, { current: one.indicator, pages: 0 });
      report();
      // A false answer ends the loop without an error. The series left over are not counted as
      // done, so the state becomes partial.
      if (!(await collectUsdSeries(run, one, window, report))) break;
      // Between series the state is written at most once in 30 seconds; finish writes the last one
      // in any case.
      if (Date.now() - savedAt < saveEvery) continue;
      savedAt = Date.now();
      await store.persistCollection();
    }
    // Both tests are needed: with 40 of 40 series done but one forecast refused, the collection is
    // still partial.
    const isWhole = collection.done === collection.total && run.failures.length === failuresBefore;
    collection.state = isWhole ? 'complete' : 'partial';
  } catch (error) {
    if (run.signal?.aborted) {
      collection.state = 'paused';
      // A storage error is swallowed here so that the caller receives the reason of the
      // cancellation.
      await finish().catch(() => {});
      throw run.signal.reason;
    }
    collection.state = 'partial';
    const failure = asFailure(error, { currency: 'USD' });
    if (!(error instanceof ServiceError)) failure.message = 'Catalogue USD non confirmé.';
    run.fail(failure);
  }
  // Outside the try block, so a storage error in this last write reaches the caller.
  await finish();
  // Only a quota failure from this collection holds back the other currencies.
  return !run.failures.slice(failuresBefore).some(({ kind }) => kind === 'quota');

  async function finish(): Promise<void> {
    fillSchedule(store);
    Object.assign(collection, { current: '', pages: 0 });
    report();
    await store.persistCollection();
  }
}
