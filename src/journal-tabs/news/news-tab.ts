/*
 * Connects the controls of the news pane with the ranking, the filter and the columns. `draw` is
 * the centre: it asks for the context, gets a ranking from `read`, and paints only when something
 * that matters has changed. Passes of the panel, typing, changed settings, a refresh and a timer
 * all lead to it, and it returns at once while the tab isn't active. Two memories keep frequent
 * passes cheap: `reading` holds the last ranking with its inputs, and `drawn` the state last
 * painted.
 */
import { isFinvizNews } from '../../news/article/order';
import { type CompanyWish, companyWish } from '../../news/model/company-scope';
import { contextInputs, type NewsContext, nextArrival } from '../../news/model/context';
import {
  dayMinutes,
  type JournalNewsInput,
  type JournalNewsModel,
  journalNews,
  journalNewsWindows,
  nextExpiry,
} from '../../news/model/journal-news';
import { isSameList } from '../../news/model/same-list';
import { type Choice, fillChoices } from '../../news/views/options';
import { paintText } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { createNewsColumns } from './columns';
import {
  isSourceName,
  journalNewsDefaultSources,
  matchingNews,
  type NewsTabChoice,
  newsTabChoice,
  newsTabStatus,
} from './filter';

/** What the tab reads and does. */
export interface NewsTabParts {
  settings: Pick<Settings, 'add' | 'save'>;
  /** The news as they stand; a replay gives those of so many minutes. */
  context(minutes: number): NewsContext;
  refreshNews(): Promise<unknown>;
  onScopeChange(): void;
}

/** The journal's tab "News". While another one is chosen it does nothing unless it is asked. */
export interface NewsTab {
  readonly active: boolean;
  readonly minutes: number;
  readonly companyScope: CompanyWish | undefined;
  setActive(active: boolean): void;
  /** In every pass of the panel: draws what has changed. */
  update(): void;
}

/**
 * One ranking, with the inputs it was made from and the time up to which it may be used again.
 */
interface Reading {
  inputs: unknown[];
  /** When a row comes or goes by itself. */
  until: number;
  /**
   * From all sources; the list of sources on offer is built from these rows, also while only
   * Finviz is shown.
   */
  all: JournalNewsModel;
  /**
   * The same object as `all` unless Finviz is the chosen source.
   */
  shown: JournalNewsModel;
}

/** Finviz is ranked alone when it is chosen: another source's copy would hide its own. */
function finvizAlone({ headlines, replayHeadlines, ...input }: JournalNewsInput): JournalNewsModel {
  return journalNews({
    ...input,
    economy: [],
    headlines: headlines?.filter(isFinvizNews),
    replayHeadlines: replayHeadlines?.filter(isFinvizNews),
  });
}

/** Connects the pane of the news. */
export function setupJournalNews(pane: HTMLElement, parts: NewsTabParts): NewsTab {
  const find = <Kind extends HTMLElement = HTMLElement>(name: string) =>
    pane.querySelector<Kind>(`#market-news-${name}`)!;
  // The order of the names must match that of the variables; the period's control has the id
  // ending in `days`.
  const [period, scope, source] = ['days', 'scope', 'source'].map(find<HTMLSelectElement>);
  const search = find<HTMLInputElement>('search');
  const refresh = find<HTMLButtonElement>('refresh');
  const drawColumns = createNewsColumns(find);
  const knownSources = new Set<string>();
  const settings = createSharedChoice(parts.settings, {
    name: 'journal news',
    key: 'journalNewsSettingsV1',
    parse: newsTabChoice,
    // A period of '7' is stored with `days: 7`. The name of a rolling window is no number, so
    // `days` becomes undefined. `newsTabChoice` falls back on `days` when the stored period isn't
    // on offer.
    store: choice => ({ ...choice, days: Number(choice.period) || undefined }),
    changed: show,
  });
  let reading: Reading | undefined;
  let drawn: unknown[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isActive = false;

  // Rolling windows have their minutes in the table; a period such as '3' gives 3 * `dayMinutes`.
  const minutes = () =>
    journalNewsWindows[settings.value.period] ?? Number(settings.value.period) * dayMinutes;

  function read(context: NewsContext): Reading {
    const inputs = [settings.value, ...contextInputs(context)];
    // Equal inputs aren't enough: once `until` has passed, a row is due to come or go although
    // nothing else has changed.
    if (reading && Date.now() < reading.until && isSameList(inputs, reading.inputs)) return reading;
    const input = {
      ...context,
      headlines: context.newsHeadlines,
      period: settings.value.period,
      days: Number(settings.value.period),
    };
    const all = journalNews(input);
    const shown = settings.value.source === 'Finviz' ? finvizAlone(input) : all;
    // A replay doesn't age with the real clock, so its reading only ends with other inputs. Live,
    // the earlier of the next expiry and the next arrival ends it.
    reading = {
      inputs,
      all,
      shown,
      until: all.replay ? Infinity : Math.min(nextExpiry(shown) ?? Infinity, nextArrival(context, all.now)),
    };
    return reading;
  }

  function offerSources(names: readonly string[]): void {
    // Names are only ever added, so a source stays on offer when its last article has gone.
    for (const name of names)
      if (isSourceName(name) && !journalNewsDefaultSources.includes(name)) knownSources.add(name);
    const offered = [
      ...journalNewsDefaultSources,
      ...[...knownSources].sort((a, b) => a.localeCompare(b, 'fr')),
    ];
    fillChoices(source, [['', 'Toutes les sources'], ...offered.map((name): Choice => [name, name])]);
    // Has to follow the filling, since a select can't take a value for which it has no option.
    // That is why `draw` also passes the chosen source among the names.
    source.value = settings.value.source;
  }

  function draw(): void {
    if (!isActive) return;
    const context = parts.context(minutes());
    const current = read(context);
    // Everything that can alter the picture has to be listed here, or its change won't be painted.
    // The settings are covered by `current`, as `read` makes a new reading for them.
    const state = [
      current,
      search.value,
      refresh.disabled,
      context.replayNewsStatus,
      context.companyCoverage?.label,
    ];
    if (isSameList(state, drawn)) return;
    drawn = state;
    offerSources([
      ...Object.values(context.providers ?? {}),
      ...current.all.rows.map(({ publisher }) => publisher),
      settings.value.source,
    ]);
    const rows = matchingNews(current.shown.rows, settings.value, search.value, context.weights);
    drawColumns(rows);
    const busy = context.replay ? 'Lecture des archives du Replay…' : 'Actualisation des sources connectées…';
    paintText(
      find('status'),
      refresh.disabled ? busy : newsTabStatus(rows, current.shown, settings.value, context),
    );
    clearTimeout(timer);
    // Wakes 1 ms after the reading ends, so that `read` finds it expired. An end 5 ms away would
    // give 6 and is raised to 20, which prevents a rapid series of draws. The upper bound is the
    // longest delay `setTimeout` takes; a larger one would fire at once.
    if (current.until < Infinity)
      timer = setTimeout(draw, Math.min(2 ** 31 - 1, Math.max(20, current.until - Date.now() + 1)));
  }

  function show(chosen: NewsTabChoice): void {
    period.value = chosen.period;
    scope.value = chosen.scope;
    draw();
    parts.onScopeChange();
  }

  for (const control of [period, scope, source])
    control.addEventListener('change', () => {
      settings.change({ period: period.value, scope: scope.value, source: source.value });
    });
  search.addEventListener('input', draw);
  refresh.addEventListener('click', async () => {
    // The disabled button is also the mark of a running refresh, from which `draw` chooses the
    // status text.
    refresh.disabled = true;
    draw();
    // A failed refresh is swallowed here so that the button is freed in either case.
    await parts.refreshNews().catch(() => {});
    refresh.disabled = false;
    draw();
  });

  return {
    get active() {
      return isActive;
    },
    get minutes() {
      return minutes();
    },
    get companyScope() {
      // Undefined while another tab is chosen, so no company news is wanted for a pane that nobody
      // sees.
      return isActive ? companyWish(settings.value.scope, minutes(), settings.value.source) : undefined;
    },
    setActive(active) {
      // Comes first because both `draw` and `companyScope` depend on it. Clearing the timer and
      // `drawn` then drops what was left of the earlier activation, and an activated tab is
      // painted afresh.
      isActive = active;
      clearTimeout(timer);
      drawn = [];
      draw();
      parts.onScopeChange();
    },
    update: draw,
  };
}
