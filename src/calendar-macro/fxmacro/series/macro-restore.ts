/*
 * Fills a macro store with what an earlier session left on the device, dropping whatever has the
 * wrong shape or a moment in the future. restoreMacro brings back the listed series first, then
 * the state of the collection, the catalogues, the definitions and the calendar. The last step,
 * rebuildEntries, compares the catalogues with the restored series and makes the missing ones
 * again from their raw answers. It therefore has to run after both are in the store. Damaged parts
 * are left out one by one, so one bad record doesn't cost the rest.
 */
import { calendarDay } from '../../../market-time/time/clock';
import { type AnswerRow, isDate, isIndicator, isNumber, isRow } from '../answer-values';
import { type FxRawDataset, storedDataset } from '../datasets';
import { isAvailable } from './catalogue';
import { currencyCountry } from './countries';
import { attachFxConsensus, attachFxDisplayForecasts, consensusClasses } from './forecasts';
import {
  entryKey,
  type FxSeriesEntry,
  fxCatalogueStateKey,
  fxMacroMetadataKey,
  fxMacroStorageKey,
  fxRawPrefix,
  type MacroStore,
  usdCalendarKey,
} from './macro-store';
import { type FxObservation, normalizeFxAnnouncements, restoredEvent } from './observations';

/** Where the forecasts of a series can stand, behind the key of its raw answer. */
const forecastSuffixes = [
  ':predictions',
  ...consensusClasses.map(name => `:predictions:${name}`),
  ':predictions:display',
];

/** Whether a stored moment can be true: a future one belongs to a clock that was wrong. */
const isPast = (time: unknown, now: number): time is number => isNumber(time) && time <= now;

/**
 * Events are judged singly, and the entry survives with those that pass. An entry left without
 * events is dropped, unless it was stored empty with its catalogue complete: then emptiness is the
 * known answer, not a loss.
 */
function restoreEntry(stored: unknown, now: number): FxSeriesEntry | undefined {
  if (!isRow(stored)) return undefined;
  const entry = stored as unknown as FxSeriesEntry;
  if (typeof entry.key !== 'string' || !isPast(entry.fetchedAt, now) || !Array.isArray(entry.events))
    return undefined;
  const events = entry.events.flatMap(event => restoredEvent(event, now) ?? []);
  const isEmptySeries = entry.catalogueComplete && !entry.events.length;
  return events.length || isEmptySeries ? { ...entry, events } : undefined;
}

function restoreCollection(store: MacroStore, stored: unknown, now: number): void {
  if (!isRow(stored) || !isPast(stored.fetchedAt, now)) return;
  const { collection, schedule } = stored;
  const status = isRow(collection) ? collection : {};
  // A load can't still be running after a restart, so a stored loading state comes back as paused.
  const state = status.state === 'loading' ? 'paused' : (status.state ?? 'cached');
  Object.assign(store.collection, status, { state });
  store.schedule = Array.isArray(schedule) ? schedule : [];
}

function restoreCatalogues(store: MacroStore, pairs: unknown, now: number): void {
  for (const pair of Array.isArray(pairs) ? pairs : []) {
    const [currency, catalogue] = Array.isArray(pair) ? pair : [];
    // The own-property check refuses inherited names such as constructor as well as unknown
    // currencies, and also the undefined left by a pair that isn't an array.
    if (!Object.hasOwn(currencyCountry, currency) || !isRow(catalogue)) continue;
    const { data, fetchedAt } = catalogue;
    if (!isPast(fetchedAt, now) || !isRow(data)) continue;
    // Damaged members are left out singly; the rest of the catalogue stays usable.
    const members = Object.entries(data).filter(([name, member]) => isIndicator(name) && isRow(member));
    store.catalogues.set(currency, {
      data: Object.fromEntries(members) as Record<string, AnswerRow>,
      fetchedAt,
    });
  }
}

/** A stored raw answer that can be used whole. */
function completeRecord(stored: unknown): FxRawDataset | undefined {
  const record = storedDataset(stored);
  return record?.complete ? record : undefined;
}

function coveredDays({ start_date, end_date }: Record<string, unknown>): number {
  // Without two readable dates the span is taken as 90 days. Otherwise it is their difference:
  // 2026-01-25 to 2026-03-06 gives 40.
  if (!isDate(start_date) || !isDate(end_date)) return 90;
  return Math.round((Date.parse(end_date) - Date.parse(start_date)) / calendarDay);
}

/** Makes a series again from its stored answers; undefined when they don't give one. */
function rebuildEntry(
  key: string,
  metadata: AnswerRow,
  stored: Record<string, unknown>,
  now: number,
): FxSeriesEntry | undefined {
  // An answer that was cut off is no basis for a series, since the entry made below claims to be
  // complete.
  const raw = completeRecord(stored[fxRawPrefix + key]);
  if (!raw) return undefined;
  const { payload, parameters = {}, fetchedAt } = raw;
  const [currency, indicator] = key.split(':');
  // Forecast answers are optional: a missing or incomplete one is left out, and its absence shows
  // later in predictionsLoaded.
  const forecasts = forecastSuffixes.flatMap(suffix => {
    const record = completeRecord(stored[fxRawPrefix + key + suffix]);
    return record ? [{ suffix, payload: record.payload }] : [];
  });
  let events: FxObservation[];
  try {
    events = normalizeFxAnnouncements(payload, { currency, indicator, fetchedAt, metadata, dynamic: true });
    // Each answer is offered as consensus and as model forecast, because the classes inside it
    // decide where it counts. Applying them in turn is harmless: a better consensus already held
    // isn't replaced by a worse one.
    for (const { payload } of forecasts)
      events = attachFxDisplayForecasts(attachFxConsensus(events, payload, now), payload, now);
  } catch {
    // An answer that can't be read gives up the whole series, even when the fault lies in a
    // forecast.
    return undefined;
  }
  const has = (suffix: string) => forecasts.some(forecast => forecast.suffix === suffix);
  const { frequency, annualization } = parameters;
  const { freemium_window } = payload;
  // The forecasts count as loaded when either the joint answer or the answers of all consensus
  // classes are there; the display answer alone isn't enough. JSON.stringify leaves out undefined
  // fields, so parameters without frequency and annualization give the selection {}.
  return {
    key,
    fetchedAt,
    days: coveredDays(parameters),
    selection: JSON.stringify({ frequency, annualization }),
    events,
    predictionsLoaded: has(':predictions') || consensusClasses.every(name => has(`:predictions:${name}`)),
    catalogueComplete: true,
    paginationIncomplete: false,
    rawRows: payload.data.length,
    accessMode: isRow(freemium_window) && freemium_window.applied ? 'public' : 'key',
    catalogueFailures: [],
  };
}

/** Makes the series again whose entry was lost while their answers are still on the device. */
async function rebuildEntries(store: MacroStore, now: number): Promise<void> {
  const lost: { key: string; metadata: AnswerRow }[] = [];
  for (const [currency, { data }] of store.catalogues)
    for (const [indicator, metadata] of Object.entries(data)) {
      const key = `${currency}:${indicator}`;
      // Only a clear false excludes a series; one whose availability is unknown is still tried.
      if (!store.entries.has(key) && isAvailable(metadata) !== false) lost.push({ key, metadata });
    }
  if (!lost.length) return;
  // Five keys per series: the raw answer itself and its four forecast answers. Three lost series
  // thus make one read of 15 keys.
  const keys = lost.flatMap(({ key }) => ['', ...forecastSuffixes].map(suffix => fxRawPrefix + key + suffix));
  const stored = await store.read(keys);
  const rebuilt = lost.flatMap(({ key, metadata }) => rebuildEntry(key, metadata, stored, now) ?? []);
  // They serve from memory all the same when they can't be written.
  if (rebuilt.length) await store.commit(rebuilt).catch(() => {});
  // Runs after the commit whether or not it succeeded, so the store holds the rebuilt series in
  // both cases.
  for (const entry of rebuilt) store.entries.set(entry.key, entry);
}

/** Brings back the listed series, a few at a time: together they would hold up the page. */
async function restoreEntries(store: MacroStore, listed: unknown, now: number): Promise<void> {
  const keys = Array.isArray(listed) ? listed.filter(key => typeof key === 'string').map(entryKey) : [];
  // splice takes the keys out of the list, which is what ends the loop: 25 keys are read as 10, 10
  // and 5.
  while (keys.length)
    for (const entry of Object.values(await store.read(keys.splice(0, 10)))) {
      const restored = restoreEntry(entry, now);
      if (!restored) continue;
      store.entries.set(restored.key, restored);
      // Ends as the newest fetch among the restored series, whatever order they come in.
      store.lastSavedAt = Math.max(store.lastSavedAt, restored.fetchedAt);
    }
}

/** Fills the store with what stands on the device, without what can't be true. */
export async function restoreMacro(store: MacroStore): Promise<void> {
  const stored = await store.read([
    fxMacroStorageKey,
    fxCatalogueStateKey,
    fxMacroMetadataKey,
    usdCalendarKey,
  ]);
  // One moment serves all the checks that follow, so every part is judged by the same clock.
  const now = Date.now();
  await restoreEntries(store, stored[fxMacroStorageKey], now);
  const state = stored[fxCatalogueStateKey];
  const metadata = isRow(stored[fxMacroMetadataKey]) ? stored[fxMacroMetadataKey] : {};
  restoreCollection(store, state, now);
  restoreCatalogues(store, metadata.catalogues, now);

  // The metadata record goes first; the collection state is asked when that record has no
  // definitions.
  const definitions = metadata.definitions ?? (isRow(state) ? state.definitions : undefined);
  if (isRow(definitions) && definitions.complete === true && Array.isArray(definitions.definitions))
    store.definitions = definitions as unknown as MacroStore['definitions'];

  const calendar = storedDataset(stored[usdCalendarKey]);
  if (calendar) {
    // The start of the collection fills in for a calendar stored without its own start_date, and a
    // stored one overrides it. This needs restoreCollection to have run before.
    const parameters = { start_date: store.collection.from, ...calendar.parameters };
    store.calendar = { ...calendar, parameters };
  }
  await rebuildEntries(store, now);
}
