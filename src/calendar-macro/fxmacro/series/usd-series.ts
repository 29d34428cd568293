/*
 * Brings one US series up to date and can take up a read that was stopped. A plan made from the
 * stored entry, the leftovers and the window decides between serving from the device, going on
 * with the forecasts and reading the missing spans. Pages are saved under a pending key as they
 * arrive; once whole, the observations are committed first and the forecasts after them. Errors
 * become failures of the run, except a cancellation, and the boolean passed back tells the caller
 * whether to try the next series. Progress counters are shared through store.collection.
 */
import { counted, plural } from '../../../shell/french';
import { sameJson } from '../../../shell/values/same-json';
import { type AnswerRow, isDate } from '../answer-values';
import {
  type FxDataset,
  type FxQuery,
  type FxRawDataset,
  fxAllPages,
  fxMergeDataset,
  type ReceivedSoFar,
  storedDataset,
} from '../datasets';
import { asFailure, type FxLoadFailure } from '../failures';
import { attachFxReleaseValues } from '../live/calendar-records';
import { attachFxConsensus, attachFxDisplayForecasts } from './forecasts';
import { fxIndicatorRule } from './indicator-rules';
import type { LoadRun } from './load-run';
import { type FxSeriesEntry, fxRawPrefix } from './macro-store';
import { keepSavedEvents, normalizeFxAnnouncements } from './observations';
import { isPublicWindow, isRefreshDue, latestDay, shiftDate } from './series-load';
import { seriesSelectors } from './value-forms';

/** The days that the collection of all US series covers. */
export interface UsdWindow {
  from: string;
  to: string;
  /**
   * The length of the window, held against the days recorded on a stored entry.
   */
  days: number;
}

/** One US series of the data catalogue. */
export interface UsdSeries {
  indicator: string;
  metadata: AnswerRow;
  /** What a read that was stopped had saved. */
  pending?: FxRawDataset;
  /**
   * The same for the forecasts, which are read on their own after the observations.
   */
  pendingForecasts?: FxRawDataset;
}

/** Where the raw answers of a US series stand. */
export const usdRawKey = (indicator: string): string => `${fxRawPrefix}USD:${indicator}`;

/** What is known of a series before it is read. */
interface Plan {
  selectors: Record<string, string>;
  /**
   * The selectors as JSON text, kept on the entry so that a change of form shows in a plain
   * comparison.
   */
  selection: string;
  saved?: FxSeriesEntry;
  /** The stored rows may serve whoever asks now. */
  sameAccess: boolean;
  /** What is left to do: nothing, to go on with the forecasts, or to read the series. */
  task: 'none' | 'forecasts' | 'all';
}

function planOf(run: LoadRun, series: UsdSeries, { from, to, days }: UsdWindow): Plan {
  const { indicator, metadata, pending, pendingForecasts } = series;
  const selectors = seriesSelectors('USD', indicator, metadata);
  const selection = JSON.stringify(selectors);
  const saved = run.store.entries.get(`USD:${indicator}`);
  // Rows obtained with a key also serve the public access, never the reverse.
  const sameAccess = saved?.accessMode === 'key' || (!run.token && saved?.accessMode === 'public');
  // Leftover pages mean that the series must be read on, even if the older entry would do. An
  // entry without recorded days counts as 0 here, so it does not pass.
  const isStored =
    !pending &&
    !isRefreshDue(run, indicator) &&
    saved?.catalogueComplete &&
    saved.fetchedAt <= Date.now() &&
    (saved.days ?? 0) >= days &&
    saved.selection === selection &&
    sameAccess;
  const { start_date, end_date } = pendingForecasts?.parameters ?? {};
  // The saved forecast pages are of use only for exactly this window. As its end is the day of the
  // run, pages left from the day before do not match, and a stored series is then served with its
  // forecasts reported as incomplete.
  const goesOn = run.token && !saved?.predictionsLoaded && start_date === from && end_date === to;
  return {
    selectors,
    selection,
    saved,
    sameAccess,
    task: !isStored ? 'all' : goesOn ? 'forecasts' : 'none',
  };
}

function serve({ store, token, coverage, fail }: LoadRun, indicator: string, saved: FxSeriesEntry): void {
  // Failures kept with the entry are reported again each time it is served. The missing forecasts
  // get a message of their own below only if none of those already concerns predictions.
  const { rawRows = saved.events.length, catalogueFailures = [], fetchedAt } = saved;
  store.collection.rows += rawRows;
  for (const failure of catalogueFailures) fail(failure);
  if (
    token &&
    !saved.predictionsLoaded &&
    !catalogueFailures.some(({ surface }) => surface === 'predictions')
  )
    fail({
      kind: 'coverage',
      currency: 'USD',
      indicator,
      surface: 'predictions',
      message: `${indicator} : observations sauvegardées ; prévisions incomplètes, actualisation explicite disponible.`,
    });
  coverage.push({
    currency: 'USD',
    indicator,
    supported: true,
    complete: true,
    cached: true,
    checkedAt: fetchedAt,
  });
}

/** The spans of days that a series lacks. */
function missingRanges(
  begun: FxQuery | undefined,
  raw: FxRawDataset | undefined,
  full: FxQuery,
  selectors: Record<string, string>,
): FxQuery[] {
  const { start_date: from, end_date: to } = full as Record<'start_date' | 'end_date', string>;
  // A stopped read of the same window and form is passed back as it was saved, so that readRange
  // finds equal parameters and resumes it.
  if (begun?.start_date === from && begun.end_date === to)
    if (Object.entries(selectors).every(([name, value]) => begun[name] === value)) return [begun];
  const { start_date, end_date } = raw?.parameters ?? {};
  if (!raw || !isDate(start_date)) return [full];
  // Example: the window begins 300 days back, rows are held from 90 days back and the latest is 5
  // days old. The spans are then 300 to 91 days back, and 12 days back to the end. Without a dated
  // row, the recorded end date stands in for the latest day.
  const latest = latestDay(raw.payload.data) ?? (isDate(end_date) ? end_date : from);
  const recent = shiftDate(latest, -7);
  const ranges: FxQuery[] = [recent > from ? { ...full, start_date: recent } : full];
  if (from < start_date) ranges.unshift({ ...full, end_date: shiftDate(start_date, -1) });
  return ranges;
}

/** Reads all pages of a span, saving after each where a later read can go on. */
function readRange(
  { store, signal, options, get }: LoadRun,
  path: string,
  range: FxQuery,
  pending: { key: string; saved?: FxRawDataset },
  onProgress: () => void,
): Promise<FxDataset> {
  // All spans of a series share one pending key, so the parameters must be compared: pages of one
  // span must not be continued as if they belonged to another.
  const sameRange = sameJson(pending.saved?.parameters, range);
  return fxAllPages(get, path, range, {
    signal,
    resume: options.manualFull || !sameRange ? undefined : pending.saved,
    async onPage({ payload, pages, complete }) {
      store.collection.pages = pages;
      onProgress();
      // Stored beside the finished record, not over it: until the commit, the series keeps the
      // rows it had.
      const record: FxRawDataset = { payload, parameters: range, fetchedAt: Date.now(), complete, pages };
      await store.save({ [pending.key]: record });
    },
  });
}

/** Adds to a series what was expected of its observations. */
async function loadForecasts(
  run: LoadRun,
  series: UsdSeries,
  entry: FxSeriesEntry,
  range: FxQuery,
  stored: FxRawDataset | undefined,
  onProgress: () => void,
): Promise<FxSeriesEntry> {
  const key = `${usdRawKey(series.indicator)}:predictions`;
  const pending = { key: `${key}:pending`, saved: series.pendingForecasts };
  const answer = await readRange(run, `/v1/predictions/usd/${series.indicator}`, range, pending, onProgress);
  // Only complete stored forecasts are extended; otherwise the new answer stands alone.
  const payload = stored?.complete ? fxMergeDataset(stored.payload, answer) : answer;
  run.signal?.throwIfAborted();
  const events = attachFxDisplayForecasts(attachFxConsensus(entry.events, payload), payload);
  const complete = { ...entry, events, predictionsLoaded: true };
  const record: FxRawDataset = { payload, fetchedAt: Date.now(), complete: true };
  // The finished forecasts and the clearing of the pending pages go into one commit, so the next
  // run does not take up a read that has ended.
  await run.store.commit([complete], { [key]: record, [pending.key]: null });
  return complete;
}

/** Reads what a series lacks and keeps it. Gives whether the next series may be tried. */
async function download(
  run: LoadRun,
  series: UsdSeries,
  { selectors, selection, saved, sameAccess, task }: Plan,
  { from, to, days }: UsdWindow,
  onProgress: () => void,
): Promise<boolean> {
  const { store, token, options } = run;
  const { indicator, metadata } = series;
  const rawKey = usdRawKey(indicator);
  const stored = await store.read([rawKey, `${rawKey}:predictions`]);
  const record = storedDataset(stored[rawKey]);
  // Stored rows are built upon only if whole, of the same form and obtained with sufficient
  // access. Otherwise raw stays undefined and the saved events are not carried over either.
  const isUsable = record?.complete && saved?.selection === selection && sameAccess && !options.manualFull;
  const raw = isUsable ? record : undefined;

  const full: FxQuery = {
    start_date: from,
    end_date: to,
    fields: 'full',
    revisions: 'latest',
    official_only: true,
    value_mode: 'normalized',
    ...selectors,
  };
  const begun = options.manualFull ? undefined : series.pending?.parameters;
  // When just the forecasts are left, no span is read and the stored rows are used. If those rows
  // turn out unusable, the observations are read again after all.
  const ranges = raw && task === 'forecasts' ? [] : missingRanges(begun, raw, full, selectors);
  const pending = { key: `${rawKey}:pending`, saved: series.pending };
  let dataset = raw?.payload;
  for (const range of ranges) {
    const answer = await readRange(run, `/v1/announcements/usd/${indicator}`, range, pending, onProgress);
    dataset = fxMergeDataset(dataset, answer);
  }
  run.signal?.throwIfAborted();

  // There is a dataset by now: either raw gave one, or missingRanges gave at least one span.
  const payload = dataset!;
  const now = Date.now();
  const read = { currency: 'USD', indicator, fetchedAt: now };
  const events = normalizeFxAnnouncements(payload, { ...read, metadata, dynamic: true });
  const publicWindow = isPublicWindow(payload);
  const failures: FxLoadFailure[] = [];
  if (token && publicWindow)
    failures.push({
      kind: 'coverage',
      currency: 'USD',
      indicator,
      message: `${indicator} : accès limité à la fenêtre publique par le serveur.`,
    });
  // When only forecasts were left to read, the old fetchedAt stays, as the observations are no
  // newer. Rows first obtained with a key keep that mark when a run without one extends them. A
  // public window records at most 90 new days, so a later run that wants 300 reads again unless
  // the saved entry was wider.
  let entry: FxSeriesEntry = {
    key: `USD:${indicator}`,
    fetchedAt: saved && task === 'forecasts' ? saved.fetchedAt : now,
    days: Math.max(publicWindow ? Math.min(days, 90) : days, (raw && saved?.days) || 0),
    selection,
    events: raw && saved ? keepSavedEvents(events, saved.events) : events,
    predictionsLoaded: false,
    catalogueComplete: true,
    paginationIncomplete: false,
    rawRows: payload.data.length,
    accessMode: token || (raw && saved?.accessMode === 'key') ? 'key' : 'public',
    catalogueFailures: failures,
  };
  store.schedule = attachFxReleaseValues(store.schedule, payload, read);
  // As rows from before the window are kept, the earlier start is recorded; otherwise they would
  // count as missing later.
  const rawStart = raw?.parameters?.start_date;
  const start_date = isDate(rawStart) && rawStart < from ? rawStart : from;
  // From here the observations stand, whatever happens to the forecasts, and the counters below
  // may rise.
  await store.commit([entry], {
    [rawKey]: { payload, parameters: { ...full, start_date }, fetchedAt: now, complete: true },
    [pending.key]: null,
  });
  run.loaded++;
  const { collection } = store;
  collection.loaded++;
  collection.done++;
  collection.rows += payload.data.length;

  let goOn = true;
  if (token)
    try {
      // A single span, such as the last 12 days, needs forecasts from its own start only. With two
      // spans, or none because just the forecasts were left, the whole window is asked for.
      const range: FxQuery = {
        start_date: raw && ranges.length === 1 ? ranges[0].start_date : from,
        end_date: to,
        pre_release_only: true,
        event_compatible_only: true,
        ...selectors,
      };
      const known = raw && storedDataset(stored[`${rawKey}:predictions`]);
      entry = await loadForecasts(run, series, entry, range, known, onProgress);
    } catch (error) {
      // A cancellation has to leave first, or it would be recorded as refused forecasts.
      run.signal?.throwIfAborted();
      const message = `${indicator} : prévisions non reçues ou accès non confirmé.`;
      const failure = asFailure(error, { currency: 'USD', indicator, surface: 'predictions', message });
      goOn = failure.kind !== 'quota';
      failures.push(failure);
      // The entry holds this same failures array, so the commit stores the refusal with it, and
      // serving from the device can repeat it.
      await store.commit([entry]);
    }
  for (const failure of failures) run.fail(failure);
  run.coverage.push({
    currency: 'USD',
    indicator,
    supported: true,
    complete: true,
    observations: payload.data.length,
    usable: entry.events.length,
    contextOnly: !fxIndicatorRule(indicator),
    predictionsLoaded: entry.predictionsLoaded,
  });
  return goOn;
}

/**
 * Brings one US series up to date: from the device where that is enough, else with every page of what it lacks. Gives
 * whether the next series may be tried. Fails only when it is cancelled.
 */
export async function collectUsdSeries(
  run: LoadRun,
  series: UsdSeries,
  window: UsdWindow,
  onProgress: () => void,
): Promise<boolean> {
  const { store, coverage } = run;
  const { indicator } = series;
  run.signal?.throwIfAborted();
  const plan = planOf(run, series, window);
  if (plan.saved && plan.task === 'none') {
    run.cached++;
    store.collection.cached++;
    store.collection.done++;
    serve(run, indicator, plan.saved);
    return true;
  }
  let goOn: boolean;
  try {
    goOn = await download(run, series, plan, window, onProgress);
  } catch (error) {
    run.signal?.throwIfAborted();
    // The error may carry the number of rows that had arrived; without it, the message says 0.
    const { receivedRows = 0 } = error as ReceivedSoFar;
    const { kind, message } = asFailure(error);
    const cause = kind === 'storage' || kind === 'coverage' ? message : '';
    run.fail({
      kind,
      currency: 'USD',
      indicator,
      message:
        `${indicator} : chargement incomplet (${counted(receivedRows, 'ligne')} de la tentative reçue${plural(receivedRows)}). ${cause}`.trim(),
    });
    coverage.push({ currency: 'USD', indicator, supported: true, complete: false });
    // Without quota or rights the next series would fare no better, so the collection stops and
    // this one is not counted as done. Other failures count as done and let it go on.
    goOn = kind !== 'quota' && kind !== 'rights';
    if (goOn) store.collection.done++;
  }
  onProgress();
  return goOn;
}
