import { drawSessionChart } from '../../chart/quick-views/session-chart';
import type { HistoryPageOptions, HistorySource, RelayHistoryPage } from '../../feeds/relays/history-page';
import { collectIbkrHistory, type HistoryCoverage, olderPageEnd } from '../../feeds/relays/history-walk';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { calendarDay, dateText, inNewYork, minute, newYorkDate } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import { coverageTime, moment } from '../../shell/formats';
import { counted } from '../../shell/french';
import { messageOf } from '../../shell/net/failures';
import { createArchiveReader, type UnitHistory } from './archive-pages';

/** The units in which IBKR keeps history. */
const archiveUnits = frames.filter(({ minutes }) => minutes !== undefined && minutes >= 1);

const shownBars = 140;
const shortDate = moment({ dateStyle: 'medium' });

/**
 * The time under which a bar is shown. Days come dated by their 00:00 UTC, which in New York is still the evening before.
 */
const shownTime = (unit: string, time: number) =>
  unit === '1d' ? inNewYork(slotStart(time, calendarDay), 0) : time;

/** What the dialog draws and says of the bars of a page that end at a position; nothing when there are none. */
export function archiveView(
  { bars, delayed }: Pick<RelayHistoryPage, 'bars' | 'delayed'>,
  unit: string,
  position: number,
) {
  const isDaily = unit === '1d';
  const shown = bars
    .slice(Math.max(0, position + 1 - shownBars), position + 1)
    .map(bar => ({ ...bar, time: shownTime(unit, bar.time) }));
  const last = shown.at(-1);
  if (!last) return undefined;
  const write = isDaily ? shortDate : coverageTime;
  const end = write(last.time);
  const reach = `${write(shown[0].time)} au ${end}${isDaily ? '' : ' NY'}`;
  return {
    bars: shown,
    showDates: isDaily || newYorkDate(shown[0].time) !== newYorkDate(last.time),
    /** The time of the last bar. */
    end,
    /** The reach of the view and how fresh it is. */
    caption: delayed ? `${reach} · IBKR · différé` : reach,
  };
}

/** How far the download of a unit has come. */
export function downloadText(unit: string, { complete, count, oldest }: HistoryCoverage): string {
  const parts = [
    complete ? 'Historique disponible chargé' : 'Chargement de l’historique complet…',
    counted(count, 'bougie'),
  ];
  if (oldest !== undefined) parts.push(`jusqu’au ${shortDate(shownTime(unit, oldest))}`);
  return parts.join(' · ');
}

/** The end of the page after the shown one; nothing when the page doesn't tell where it starts. */
export function newerPageEnd({
  before,
  start,
  period,
}: Pick<RelayHistoryPage, 'before' | 'start' | 'period'>): number | undefined {
  if (!Number.isFinite(start)) return undefined;
  return Number.isFinite(period) ? start! + 2 * period! : 2 * before - start!;
}

/** The end of the page whose last bars are those of a calendar date. */
export function dateEnd(unit: string, date: number): number {
  // The next day's bar is dated before New York's midnight.
  return unit === '1d' ? date + calendarDay : inNewYork(date, 1440);
}

/** What the dialog opens on. */
export interface ArchiveSelection {
  symbol: string;
  /** The chart's unit. */
  frame: string;
  tickSize: number;
  source: HistorySource;
}

const unavailable = 'Historique IBKR indisponible.';

/**
 * Connects the dialog in which the trader browses the whole IBKR history of an instrument, page by page, while the rest of
 * it is fetched in the background. Returns what opens it.
 */
export function setupIbkrHistoryDialog(
  dialog: HTMLDialogElement | null,
  options: HistoryPageOptions,
): ((selection: ArchiveSelection) => void) | undefined {
  if (!dialog) return undefined;
  const part = <Kind extends HTMLElement = HTMLElement>(name: string) =>
    dialog.querySelector<Kind>(`[data-archive="${name}"]`)!;
  const [title, status, progress] = ['title', 'status', 'progress'].map(name => part(name));
  const [previous, next, retry, resume] = ['previous', 'next', 'retry', 'resume'].map(name =>
    part<HTMLButtonElement>(name),
  );
  const [date, range] = ['date', 'range'].map(name => part<HTMLInputElement>(name));
  const unit = part<HTMLSelectElement>('unit');
  const canvas = part<HTMLCanvasElement>('canvas');
  const read = createArchiveReader(options);
  unit.append(...archiveUnits.map(({ key, label }) => new Option(label, key)));

  let selection: ArchiveSelection | undefined;
  let history: UnitHistory | undefined;
  let latest = 0;
  let cutoff = 0;
  let page: RelayHistoryPage | undefined;
  let hasFailed = false;
  /** The cutoffs to which "Plus récent" leads back. */
  let later: number[] = [];
  let loading: AbortController | undefined;
  let download: AbortController | undefined;

  function followStart(availableFrom: number | undefined): void {
    if (Number.isFinite(availableFrom)) date.min = dateText(newYorkDate(availableFrom!));
  }

  function paintControls(): void {
    const last = (page?.bars.length ?? 0) - 1;
    previous.disabled = !page || olderPageEnd(page) === undefined;
    next.disabled = !page || newerPageEnd(page) === undefined || cutoff >= latest;
    retry.hidden = !hasFailed;
    canvas.hidden = range.hidden = last < 0;
    range.max = String(Math.max(0, last));
    range.value = range.max;
  }

  function paintChart(): void {
    const view = page && archiveView(page, unit.value, Number(range.value));
    if (!view) return;
    drawSessionChart(canvas, view.bars, selection?.tickSize, {
      showDates: view.showDates,
      interval: archiveUnits.find(({ key }) => key === unit.value)!.minutes! * minute,
    });
    range.setAttribute('aria-valuetext', view.end);
    status.textContent = view.caption;
  }

  function show(of: UnitHistory, found: RelayHistoryPage): void {
    page = found;
    followStart(found.availableFrom);
    if (!of.first) {
      of.first = found;
      void fetchRest();
    }
    if (found.contract) title.textContent = `Historique IBKR · ${found.contract}`;
    if (!found.bars.length)
      status.textContent = found.complete
        ? 'Début de l’historique accessible pour ce contrat.'
        : 'Aucune bougie pour cette période. Sélectionne une autre date.';
  }

  async function load(before: number): Promise<void> {
    if (!history) return;
    loading?.abort();
    const { signal } = (loading = new AbortController());
    cutoff = before;
    page = undefined;
    hasFailed = false;
    status.textContent = 'Chargement de l’historique IBKR…';
    paintControls();
    const onUpdate = () => {
      if (!signal.aborted) status.textContent = 'Mise à jour automatique du relais IBKR…';
    };
    try {
      const found = await read(history, { before, signal, cacheable: before !== latest, onUpdate });
      if (signal.aborted) return;
      show(history, found);
    } catch (error) {
      if (signal.aborted) return;
      hasFailed = true;
      status.textContent = messageOf(error, unavailable);
    }
    paintControls();
    paintChart();
  }

  /** Walks back from the unit's first page to the start of its history; what is in the cache passes quickly. */
  async function fetchRest(): Promise<void> {
    const of = history;
    if (!of?.first) return;
    download?.abort();
    const { signal } = (download = new AbortController());
    resume.hidden = true;
    progress.hidden = false;
    try {
      await collectIbkrHistory(of.first, before => read(of, { before, signal, cacheable: true }), {
        signal,
        onPage(_, coverage) {
          if (signal.aborted) return;
          followStart(coverage.availableFrom);
          progress.textContent = downloadText(of.frame, coverage);
        },
      });
    } catch (error) {
      if (signal.aborted) return;
      progress.textContent = messageOf(error, unavailable);
      resume.hidden = false;
    }
  }

  function stop(): void {
    loading?.abort();
    download?.abort();
  }

  /** Begins the history of the chosen unit at its newest page. */
  function start({ symbol, source }: ArchiveSelection): void {
    stop();
    history = { symbol, source, frame: unit.value };
    later = [];
    progress.hidden = resume.hidden = true;
    date.min = date.value = '';
    void load(latest);
  }

  previous.addEventListener('click', () => {
    const end = page && olderPageEnd(page);
    if (end === undefined) return;
    later.push(cutoff);
    void load(end);
  });
  next.addEventListener('click', () => {
    const end = page && newerPageEnd(page);
    if (end !== undefined) void load(later.pop() ?? Math.min(latest, end));
  });
  retry.addEventListener('click', () => void load(cutoff));
  resume.addEventListener('click', () => void fetchRest());
  range.addEventListener('input', paintChart);
  unit.addEventListener('change', () => selection && start(selection));
  date.addEventListener('change', () => {
    // A year that is still being typed lies far before all candles.
    if (!(date.valueAsNumber > 0) || !date.validity.valid) return;
    later = [];
    void load(Math.min(latest, dateEnd(unit.value, date.valueAsNumber)));
  });

  const sizes = new ResizeObserver(paintChart);
  dialog.addEventListener('close', () => {
    stop();
    sizes.disconnect();
    page = undefined;
  });
  // A page that the browser brings back later must not show a load that has ended.
  addEventListener('pagehide', () => {
    stop();
    dialog.close();
  });

  return chosen => {
    if (dialog.open) return;
    selection = chosen;
    unit.value = archiveUnits.some(({ key }) => key === chosen.frame) ? chosen.frame : '1m';
    latest = slotStart(Date.now(), minute);
    date.max = dateText(newYorkDate(latest));
    title.textContent = `Historique IBKR · ${chosen.symbol}`;
    dialog.showModal();
    sizes.observe(canvas);
    start(chosen);
  };
}
