/*
 * Brings one series of one currency into the store on the device. The stored entry is weighed
 * first; where it does not serve, one page of at most 100 rows is asked for, merged with stored
 * rows of the same form, turned into events and committed. With a key, the forecasts are then laid
 * over those events, with a commit after each answer. Counters, coverage and failures gather in
 * the LoadRun that the caller hands in. The date helpers and the refresh rule also serve the
 * collection of US series.
 */
import { calendarDay } from '../../../market-time/time/clock';
import { ServiceError } from '../../../shell/net/service-error';
import { type AnswerRow, isDate, isRow, utcDate } from '../answer-values';
import {
  asDataset,
  type FxQuery,
  type FxRawDataset,
  fxMergeDataset,
  paginationOf,
  storedDataset,
} from '../datasets';
import { isAvailable } from './catalogue';
import { attachFxConsensus, attachFxDisplayForecasts, consensusClasses } from './forecasts';
import type { LoadRun } from './load-run';
import { type FxSeriesEntry, fxRawPrefix } from './macro-store';
import { keepSavedEvents, normalizeFxAnnouncements } from './observations';
import { baseIndicators, seriesSelectors } from './value-forms';

/** The UTC date some days before now. */
export const daysAgo = (days: number): string => utcDate(Date.now() - days * calendarDay);

/** The UTC date some days after another one. */
export const shiftDate = (date: string, days: number): string =>
  utcDate(Date.parse(date) + days * calendarDay);

/** The latest day of some rows; undefined when none names a real day. */
export function latestDay(rows: readonly AnswerRow[]): string | undefined {
  // Rows may come in any order. Dates are compared as text, which follows time as long as they are
  // written year first with fixed widths.
  let latest: string | undefined;
  for (const { date } of rows) if (isDate(date) && !(latest && latest >= date)) latest = date;
  return latest;
}

/** Whether the service gave only what everybody may see. */
export const isPublicWindow = ({ freemium_window }: AnswerRow): boolean =>
  isRow(freemium_window) && freemium_window.applied === true;

/** Whether a series is to be asked for again: the trader asked for everything, or it has a new release. */
export function isRefreshDue({ options }: LoadRun, indicator: string): boolean {
  // A list of changed series has an effect only together with force: force with ['gdp'] refreshes
  // gdp alone, force with an empty list refreshes whatever is asked about.
  const { manualFull, force, changedIndicators = [] } = options;
  return Boolean(
    manualFull || (force && (!changedIndicators.length || changedIndicators.includes(indicator))),
  );
}

/** How many days of a series are wanted. */
function historyDays({ token, options }: LoadRun, indicator: string): number {
  // Growth figures mostly come once a quarter, so gdp gets a wider window. The missing key is
  // tested first: without one, gdp has 90 days too, whatever the horizon.
  const isGrowth = indicator === 'gdp';
  if (!token) return 90;
  if (options.horizon === 'long') return isGrowth ? 575 : 366;
  return isGrowth ? 300 : 90;
}

/** Whether the stored series serves as it is; says what it lacks. */
function serveStored(
  run: LoadRun,
  entry: FxSeriesEntry | undefined,
  {
    currency,
    indicator,
    days,
    selection,
  }: { currency: string; indicator: string; days: number; selection: string },
): boolean {
  // Age plays no part: an old entry serves until a refresh is due. One dated in the future, as
  // after the clock was set back, does not. An entry without days counts as 90, and selection must
  // match to the letter.
  if (
    isRefreshDue(run, indicator) ||
    !entry ||
    entry.fetchedAt > Date.now() ||
    (entry.days ?? 90) < days ||
    entry.selection !== selection
  )
    return false;
  // From here on the entry counts as served. What it lacks is reported as a coverage failure, yet
  // the answer stays true and nothing is downloaded.
  run.cached++;
  const say = (message: string) => run.fail({ kind: 'coverage', currency, indicator, message });
  if (entry.paginationIncomplete) say(`${currency} ${indicator} : historique sauvegardé partiel.`);
  if (run.token && !entry.predictionsLoaded)
    say(
      `${currency} ${indicator} : observations sauvegardées ; prévisions incomplètes, actualisation explicite disponible.`,
    );
  return true;
}

async function loadForecasts(
  { store, signal, options, get }: LoadRun,
  entry: FxSeriesEntry,
  path: string,
  query: FxQuery,
): Promise<void> {
  // One request for each consensus class, then, if wanted, one without a class for the display
  // forecasts. That one must stay last, as the last name decides when the forecasts count as
  // loaded.
  const choices: [name: string, choice: FxQuery][] = consensusClasses.map(name => [
    name,
    { prediction_class: name },
  ]);
  if (options.displayForecasts) choices.push(['display', {}]);
  // Each answer builds on the events of the one before and is committed at once. If a later
  // request fails, the earlier forecasts are kept while predictionsLoaded stays false, which
  // serveStored reports next time.
  let current = entry;
  for (const [name, choice] of choices) {
    signal?.throwIfAborted();
    const payload = await get(path, { ...query, ...choice });
    const complete = !isRow(payload) || paginationOf(payload).has_more !== true;
    const events = attachFxConsensus(current.events, payload);
    current = {
      ...current,
      events: name === 'display' ? attachFxDisplayForecasts(events, payload) : events,
      predictionsLoaded: name === choices.at(-1)![0],
    };
    await store.commit([current], {
      [`${fxRawPrefix}${entry.key}:predictions:${name}`]: { payload, fetchedAt: Date.now(), complete },
    });
  }
}

/**
 * Brings one fixed series of a currency up to date: from the device where that is enough, else with one page of new
 * rows and, with a key, what was expected of them. Fails with what the service or the storage refused.
 */
export async function loadSeries(run: LoadRun, currency: string, indicator: string): Promise<void> {
  const { store, token } = run;
  const catalogue = store.catalogues.get(currency)?.data;
  const member = catalogue?.[indicator];
  const coverage = isRow(member?.coverage) ? member.coverage : {};
  // A catalogue that lacks the series settles it as false; without a catalogue, isAvailable is
  // asked about undefined.
  const supported = catalogue && !member ? false : isAvailable(member);
  const quality = coverage.freshness_quality;
  run.coverage.push({
    currency,
    indicator,
    supported,
    sourceStale: quality ? quality === 'stale' : undefined,
  });
  // An explicit false ends the load for any series; an unsettled answer still lets the base
  // indicators through. Coverage is noted before this, so skipped series appear there too.
  if (supported === false || (!supported && !baseIndicators.includes(indicator))) return;
  run.signal?.throwIfAborted();

  const days = historyDays(run, indicator);
  const selectors = seriesSelectors(currency, indicator, member);
  const selection = JSON.stringify(selectors);
  const key = `${currency}:${indicator}`;
  const rawKey = fxRawPrefix + key;
  const saved = store.entries.get(key);
  if (serveStored(run, saved, { currency, indicator, days, selection })) return;
  run.say(`FXMacroData · ${currency} · ${indicator}…`);

  // New rows are added to the stored ones of the same form.
  const isSameForm = saved?.selection === selection && !run.options.manualFull;
  // With another form or a full manual reload, raw stays undefined, which also switches off the
  // shorter span, the merge and the keeping of saved events below.
  const raw = isSameForm ? storedDataset((await store.read([rawKey]))[rawKey]) : undefined;
  const wanted = daysAgo(days);
  const rawStart = raw?.parameters?.start_date;
  const held = isDate(rawStart) ? rawStart : undefined;
  let start = wanted;
  // The span shrinks only if the stored rows reach back to the start of the window. With 90 days
  // wanted, rows held from 120 days back and the latest 10 days old, the request starts 17 days
  // back; the 7 days of overlap are read again.
  if (raw && held && held <= wanted) {
    const latest = latestDay(raw.payload.data);
    const recent = latest && shiftDate(latest, -7);
    if (recent && recent > start) start = recent;
  }
  const range = { start_date: start, end_date: utcDate(Date.now()), limit: 100 };
  const announcements = {
    ...range,
    offset: 0,
    fields: 'full',
    revisions: 'latest',
    official_only: true,
    value_mode: 'normalized',
    ...selectors,
  };
  const place = `${currency.toLowerCase()}/${indicator}`;
  const answer = asDataset(await run.get(`/v1/announcements/${place}`, announcements));
  let payload = answer ?? { data: [] };
  let more = paginationOf(payload).has_more === true;
  if (raw && answer) {
    payload = fxMergeDataset(raw.payload, answer);
    // A gap in the stored rows outlives the merge: even if the new page is the last of its span,
    // the series stays marked as partial.
    more ||= !raw.complete;
    payload.pagination = { ...paginationOf(payload), has_more: more };
  }
  const fetchedAt = Date.now();
  const events = normalizeFxAnnouncements(payload, { currency, indicator, fetchedAt });
  // Thrown before the commit, so an answer without usable values leaves the stored entry and rows
  // as they were.
  if (!events.length)
    throw new ServiceError('invalid', `${currency} ${indicator} : aucune valeur avec unité exploitable.`);
  const publicWindow = isPublicWindow(payload);
  // The recorded days tell serveStored what the entry can answer. If 300 were asked but the public
  // window applied, 90 is recorded, unless a wider saved entry was extended.
  const entry: FxSeriesEntry = {
    key,
    fetchedAt,
    days: Math.max(publicWindow ? Math.min(days, 90) : days, (raw && saved?.days) || 0),
    selection,
    events: raw && saved ? keepSavedEvents(events, saved.events) : events,
    predictionsLoaded: false,
    paginationIncomplete: more,
    rawRows: payload.data.length,
  };
  // The recorded start is that of all rows held, not of this request. With the shortened start in
  // its place, the next load would take the older days for missing.
  const record: FxRawDataset = {
    payload,
    parameters: { ...announcements, start_date: held && held < wanted ? held : wanted },
    fetchedAt,
    complete: !more,
  };
  // Committed before the forecasts are asked for, so a failure there does not cost the
  // observations.
  await store.commit([entry], { [rawKey]: record });
  run.loaded++;

  if (token && publicWindow)
    run.fail({
      kind: 'coverage',
      currency,
      indicator,
      message: `${currency} ${indicator} : le serveur applique encore la fenêtre publique de 90 jours.`,
    });
  if (token)
    await loadForecasts(run, entry, `/v1/predictions/${place}`, {
      ...range,
      pre_release_only: true,
      event_compatible_only: true,
      ...selectors,
    });
  if (more)
    run.fail({
      kind: 'coverage',
      currency,
      indicator,
      message: `${currency} ${indicator} : première page de 100 observations chargée, historique partiel.`,
    });
}
