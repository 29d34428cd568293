/*
 * Runs the dialog that lists releases of a chosen period and measures how the market moved after
 * the past ones. Each change goes through update, which aborts the run before it, empties the
 * shown results, loads calendar months where needed, selects the releases, measures them and
 * draws. The runs share the measures, the selection and the page number, so code that resumes
 * after an await checks its abort signal before it writes to them. Turning a page or changing the
 * horizon only redraws the rows from what has been measured.
 */
import { render } from 'lit-html';
import type { MarketState } from '../../../feeds/types';
import { endpoints } from '../../../shell/endpoints';
import { monthName } from '../../../shell/formats';
import { of, plural } from '../../../shell/french';
import { $ } from '../../../shell/lookup';
import { importPlace } from '../../../statistics/history/import-place';
import { chartName, readChartMinutes } from '../../../statistics/minutes/chart-minutes';
import type { CalendarData } from '../calendar-data';
import { dateValue, earlierDate, newYorkDay } from '../dates';
import { announcementName } from '../event-names';
import { forexFactoryUrl } from '../sources/forex-factory';
import { failureText } from '../sources/source-error';
import { allowSeconds, fillHorizons } from './durations';
import {
  type BarSource,
  builtInName,
  type HistoryReader,
  readBuiltInMinutes,
  readSavedMinutes,
} from './minute-history';
import {
  type EconomicRelease,
  economicReleases,
  forexFactoryReleases,
  measureEconomicReleases,
  type ReleaseMeasures,
  type ReleaseReport,
  releaseKey,
  secondEconomicReports,
} from './release-stats';
import { releaseRow, summaryRows } from './release-tables';

/** What the release statistics need of the panel and of the calendar. */
export interface ReleaseStatsCallbacks {
  showChart(
    release: EconomicRelease,
    options: { duration: number; source: BarSource | 'auto'; windowDocument: Document },
  ): void;
  market(): MarketState | undefined;
  calendar: Pick<CalendarData, 'getEvents' | 'loadHistory' | 'importHistory'>;
  /** Brings the calendar up to date, possibly later. */
  refreshEvents(): void;
  history: HistoryReader;
}

const pageSize = 200;

/** Connects the dialog with the market's moves after past releases. Returns what follows a change of the calendar. */
export function setupEconomicStats(callbacks: ReleaseStatsCallbacks): () => void {
  const { calendar, market } = callbacks;
  const dialog = $<HTMLDialogElement>('economic-stats-dialog')!;
  const form = $<HTMLFormElement>('economic-stats-form')!;
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const [from, to] = [field('from'), field('to')];
  const type = $<HTMLSelectElement>('economic-stats-type')!;
  const source = $<HTMLSelectElement>('economic-stats-source')!;
  const horizon = $<HTMLSelectElement>('economic-stats-horizon')!;
  const status = $('economic-stats-status')!;
  const calendarStatus = $('economic-stats-calendar-status')!;
  const importBox = $('economic-stats-import')!;
  const importLink = $<HTMLAnchorElement>('economic-stats-calendar-link')!;
  const [previous, next] = ['previous', 'next'].map(name => $<HTMLButtonElement>(`economic-stats-${name}`)!);

  // Belongs to the newest run; aborting it silences the older run's messages and results.
  let request = new AbortController();
  // Lists of reports by horizon in minutes, so another horizon needs no new reading.
  let measures: ReleaseMeasures = new Map();
  let selected: EconomicRelease[] = [];
  let page = 0;
  let loadingMonths = false;
  // The month that an imported page will fill; undefined while no month has failed.
  let failedMonth: string | undefined;
  // Set at the first change of the source and kept from then on. It turns off the fallback to the
  // chart's candles and the return to the archive on opening.
  let isSourceChosen = false;
  /** Whose candles the measures are: the archive may have none for the period. */
  let measuredSource: BarSource = 'archive';

  // The value "forex-factory" stands for all calendar events and "ff:" plus a name for a single
  // publication; other values are types of the built-in releases.
  const isOfficial = () => !/^(ff:|forex-factory$)/.test(type.value);

  /** One choice for each publication that the calendar knows by name. */
  function offerPublications(): void {
    const chosen = type.value;
    // Titles that give the same name share one choice, and the last of them is its label.
    const names = new Map(calendar.getEvents().map(({ title }) => [announcementName(title), title]));
    const kept = chosen.startsWith('ff:') ? chosen.slice(3) : undefined;
    // A chosen publication that the calendar doesn't hold at present keeps its option, with its
    // name as label. Otherwise restoring the value below would leave the select empty.
    if (kept !== undefined && !names.has(kept)) names.set(kept, kept);
    const options = [...names]
      .sort(([, a], [, b]) => a.localeCompare(b, 'fr'))
      .map(([name, title]) => new Option(title, `ff:${name}`));
    $('economic-stats-publications')!.replaceChildren(...options);
    type.value = chosen;
  }

  // Both ends of the period belong to it, and an empty field leaves that side open. The days are
  // compared as text.
  function chooseReleases(): EconomicRelease[] {
    const candidates = isOfficial()
      ? economicReleases().filter(release => release.type === type.value)
      : forexFactoryReleases(calendar.getEvents(), Infinity).filter(
          ({ title }) => type.value === 'forex-factory' || `ff:${announcementName(title)}` === type.value,
        );
    return candidates.filter(({ day, date }) => {
      const shown = day ?? date;
      return (!from.value || shown >= from.value) && (!to.value || shown <= to.value);
    });
  }

  async function loadMonths(end: string, retry: boolean, signal: AbortSignal): Promise<void> {
    loadingMonths = true;
    failedMonth = undefined;
    calendarStatus.textContent = '';
    importBox.hidden = true;
    try {
      const { count, failures, blsMonths } = await calendar.loadHistory(from.value, end, {
        signal,
        retry,
        progress(month) {
          if (!signal.aborted)
            calendarStatus.textContent = `Calendrier économique · chargement ${of(monthName(month))}…`;
        },
      });
      if (signal.aborted) return;
      const origin = blsMonths.length ? `relais BLS pour ${blsMonths.length} mois` : 'Forex Factory';
      calendarStatus.textContent = `${count} mois chargé${plural(count)} · ${origin}`;
      // Several months can fail, but only the first is named and offered for import. With 12
      // months and 2 failures the text begins with "10/12".
      const [failure] = failures;
      if (!failure) return;
      const { month, message } = failure;
      calendarStatus.textContent = `${count - failures.length}/${count} mois chargé${plural(count)} · premier mois indisponible ${monthName(month)} · ${message}`;
      failedMonth = month;
      importLink.href = forexFactoryUrl('month', dateValue(`${month}-01`));
      importLink.textContent = `Ouvrir ${monthName(month)} sur Forex Factory`;
      importBox.hidden = false;
    } catch (error) {
      if (!signal.aborted) calendarStatus.textContent = failureText(error, 'Calendrier indisponible.');
    } finally {
      // An aborted run must leave the flag alone, as the run that replaced it may be loading by
      // now.
      if (!signal.aborted) loadingMonths = false;
    }
  }

  /** Measures the releases; gives back the name of the candles, or nothing when there is no file to read. */
  async function measure(
    releases: EconomicRelease[],
    signal: AbortSignal,
    chosen: BarSource,
  ): Promise<string | undefined> {
    const progress = (done: number) => {
      if (!signal.aborted) status.textContent = `Lecture du fichier · ${done} %`;
    };
    const record =
      chosen === 'chart' ? undefined : await callbacks.history(chosen === 'archive' ? { source: 'nq' } : {});
    // Only a chosen file ends here for want of a record; the archive goes on with the built-in
    // years.
    if (signal.aborted || (chosen === 'file' && !record)) return undefined;
    const minutes = await measureEconomicReleases(releases, visit => {
      if (chosen === 'chart') return readChartMinutes(market(), visit);
      if (record) return readSavedMinutes(record, { signal, progress, visit });
      // The first and the last release bound the years to read, so the list must not be empty and
      // has to be in order of time.
      return readBuiltInMinutes(releases[0].date, releases.at(-1)!.next, { signal, visit });
    }).catch(error => {
      // Without an archive of his own the trader has nothing to mend.
      if (record || chosen !== 'archive' || isSourceChosen) throw error;
      return new Map();
    });
    if (signal.aborted) return undefined;
    measuredSource = chosen;
    // The chart adds reports from its second candles. The minutes come last, so they win where
    // both have the same horizon.
    measures =
      chosen === 'chart' ? new Map([...secondEconomicReports(releases, market()), ...minutes]) : minutes;
    return record?.name ?? (chosen === 'chart' ? chartName(market()) : builtInName);
  }

  /**
   * An archive that has nothing for the period gives way to the chart's candles this once, unless the trader asked for
   * it: the next period may be in it.
   */
  async function measureOrFallBack(releases: EconomicRelease[], signal: AbortSignal) {
    const chosen = source.value as BarSource;
    const name = await measure(releases, signal, chosen);
    if (isSourceChosen || chosen !== 'archive' || signal.aborted) return name;
    // Horizons whose lists are all empty count as nothing found. The second call replaces the
    // measures and their source, while the select still says archive.
    return [...measures.values()].some(reports => reports.length) ? name : measure(releases, signal, 'chart');
  }

  // Starts a run from nothing. Months are loaded only with loadArchive, for Forex Factory releases
  // and a period with both dates; retry is passed on to the calendar.
  async function update({ loadArchive = false, retry = false } = {}): Promise<void> {
    request.abort();
    const current = new AbortController();
    request = current;
    const { signal } = current;
    loadingMonths = false;
    measures = new Map();
    selected = [];
    page = 0;
    // Without the chart as source the horizons below a minute are switched off, and a chosen one
    // becomes 5 minutes before anything is drawn.
    allowSeconds(horizon, source.value === 'chart');
    draw();
    // Equal dates pass: they mean a period of one day.
    if (from.value && to.value && from.value > to.value) {
      calendarStatus.textContent = '';
      status.textContent = 'La date de fin doit suivre la date de début.';
      return;
    }
    const today = newYorkDay(Date.now());
    const end = earlierDate(to.value, today);
    if (isOfficial() || !from.value || !to.value) {
      calendarStatus.textContent = '';
      importBox.hidden = true;
    } else if (loadArchive && from.value <= end) {
      await loadMonths(end, retry, signal);
      if (signal.aborted) return;
    }

    // Comes after the loading, because new months can bring new publications and releases.
    offerPublications();
    selected = chooseReleases();
    draw();
    const now = Date.now();
    // Future releases and those without a minute stay in the list but can't be measured.
    const past = selected.filter(({ time, minute }) => time <= now && minute !== undefined);
    if (!past.length) {
      status.textContent = selected.length
        ? `${selected.length} annonce${plural(selected.length)} · aucune publication passée mesurable dans cette période.`
        : 'Aucune annonce chargée dans la période choisie.';
      return;
    }
    status.textContent = 'Lecture des bougies minute…';
    try {
      const name = await measureOrFallBack(past, signal);
      if (signal.aborted) return;
      // The signal has been checked above, so a missing name can only mean that no file was there
      // to read.
      status.textContent =
        name === undefined
          ? `Importe d’abord un fichier OHLC à la minute dans ${importPlace()} → Données pour les statistiques.`
          : measuredText(name, past.length);
      draw();
    } catch (error) {
      if (!signal.aborted) status.textContent = failureText(error, 'Impossible de charger l’historique.');
    }
  }

  function measuredText(name: string, count: number): string {
    const past = `${count} annonce${plural(count)} passée${plural(count)}`;
    // A release has a report for each horizon it was measured on; the set of keys counts it once.
    const observed = new Set([...measures.values()].flat().map(releaseKey)).size;
    return observed
      ? `${name} · ${observed} sur ${past} avec bougies disponibles`
      : `${past} · aucune bougie disponible à l’heure des publications.`;
  }

  function openChart(
    release: EconomicRelease,
    report: ReleaseReport | undefined,
    windowDocument: Document,
  ): void {
    const chosen = source.value as BarSource;
    callbacks.showChart(release, {
      duration: Number(horizon.value),
      source: report ? measuredSource : chosen === 'archive' ? 'auto' : chosen,
      windowDocument,
    });
  }

  function drawReleases(): void {
    const pages = Math.ceil(selected.length / pageSize);
    // Keeps the page in range after a step or a shorter list. 450 releases make 3 pages, the last
    // with 50 rows; an empty list makes 0 pages and leaves the page at 0.
    page = Math.max(0, Math.min(page, pages - 1));
    previous.disabled = page === 0;
    next.disabled = page >= pages - 1;
    $('economic-stats-page')!.textContent = pages ? `Page ${page + 1} sur ${pages}` : '';
    const reports = new Map(measures.get(Number(horizon.value))?.map(report => [releaseKey(report), report]));
    // Shows the end of the list first. The copy matters: selected keeps its order for the
    // comparison made when the calendar changes.
    const shown = selected.toReversed().slice(page * pageSize, (page + 1) * pageSize);
    render(
      shown.map(release => {
        const report = reports.get(releaseKey(release));
        // Here page is the document in which the row was clicked, not the page number.
        return releaseRow(release, report, page => openChart(release, report, page));
      }),
      $('economic-stats-sessions')!,
    );
  }

  function draw(): void {
    render(summaryRows(measures), $('economic-stats-results')!);
    drawReleases();
  }

  function turnPage(step: number): void {
    page += step;
    drawReleases();
  }

  async function importPage(input: HTMLInputElement): Promise<void> {
    const [file] = input.files ?? [];
    // Remembered before the file is read, since a new run may change the failed month meanwhile.
    const month = failedMonth;
    // Emptying the field lets the same file be chosen again; the file has to be taken out first.
    input.value = '';
    if (!file || !month) return;
    try {
      calendar.importHistory(month, await file.text());
      // Loads the period again, so that the imported month counts and the next failed one, if
      // there is one, is offered.
      if (dialog.open) await update({ loadArchive: true });
    } catch (error) {
      if (failedMonth === month) calendarStatus.textContent = failureText(error, 'Page illisible.');
    }
  }

  $<HTMLAnchorElement>('economic-stats-bls')!.href = `${endpoints.laborStatistics.url}/schedule/`;
  $<HTMLAnchorElement>('economic-stats-fed')!.href = `${endpoints.federalReserve.url}/monetarypolicy/`;
  fillHorizons(horizon, 5);
  $('chart-open-economic-stats')!.addEventListener('click', () => {
    if (!dialog.open) dialog.showModal();
    // Until the trader picks a source, each opening starts from the archive.
    if (!isSourceChosen) source.value = 'archive';
    void update({ loadArchive: true });
    // A period with an open end loads no months, so the calendar itself is asked to refresh.
    if (!from.value || !to.value) callbacks.refreshEvents();
  });
  form.addEventListener('change', ({ target }) => {
    isSourceChosen ||= target === source;
    // Another source needs no new months, unless this change interrupts a loading that must then
    // start over. The flag is read here because update clears it.
    const reads = [from, to, type].includes(target as HTMLInputElement) || loadingMonths;
    void update({ loadArchive: reads });
  });
  form.addEventListener('submit', event => {
    event.preventDefault();
    void update({ loadArchive: true, retry: true });
  });
  horizon.addEventListener('change', () => {
    page = 0;
    drawReleases();
  });
  previous.addEventListener('click', () => turnPage(-1));
  next.addEventListener('click', () => turnPage(1));
  const file = $<HTMLInputElement>('economic-stats-calendar-file')!;
  file.addEventListener('change', () => void importPage(file));
  dialog.addEventListener('close', () => request.abort());

  return () => {
    // While months are loading, the run in progress will offer the publications and select the
    // releases itself.
    if (!dialog.open || loadingMonths) return;
    offerPublications();
    // The calendar is merged every minute: what the trader reads stays until a release in it has changed.
    if (JSON.stringify(chooseReleases()) !== JSON.stringify(selected)) void update();
  };
}
