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
import type { StorageArea } from '../../shell/host';
import { paintText } from '../../shell/paint';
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
  storage: StorageArea;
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

interface Reading {
  inputs: unknown[];
  /** When a row comes or goes by itself. */
  until: number;
  all: JournalNewsModel;
  shown: JournalNewsModel;
}

const storageKey = 'journalNewsSettingsV1';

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
  const [period, scope, source] = ['days', 'scope', 'source'].map(find<HTMLSelectElement>);
  const search = find<HTMLInputElement>('search');
  const refresh = find<HTMLButtonElement>('refresh');
  const drawColumns = createNewsColumns(find);
  const knownSources = new Set<string>();
  let choice = newsTabChoice();
  let reading: Reading | undefined;
  let drawn: unknown[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isActive = false;
  let isEdited = false;

  const minutes = () => journalNewsWindows[choice.period] ?? Number(choice.period) * dayMinutes;

  function read(context: NewsContext): Reading {
    const inputs = [choice, ...contextInputs(context)];
    if (reading && Date.now() < reading.until && isSameList(inputs, reading.inputs)) return reading;
    const input = {
      ...context,
      headlines: context.newsHeadlines,
      period: choice.period,
      days: Number(choice.period),
    };
    const all = journalNews(input);
    const shown = choice.source === 'Finviz' ? finvizAlone(input) : all;
    reading = {
      inputs,
      all,
      shown,
      until: all.replay ? Infinity : Math.min(nextExpiry(shown) ?? Infinity, nextArrival(context, all.now)),
    };
    return reading;
  }

  function offerSources(names: readonly string[]): void {
    for (const name of names)
      if (isSourceName(name) && !journalNewsDefaultSources.includes(name)) knownSources.add(name);
    const offered = [
      ...journalNewsDefaultSources,
      ...[...knownSources].sort((a, b) => a.localeCompare(b, 'fr')),
    ];
    fillChoices(source, [['', 'Toutes les sources'], ...offered.map((name): Choice => [name, name])]);
    source.value = choice.source;
  }

  function draw(): void {
    if (!isActive) return;
    const context = parts.context(minutes());
    const current = read(context);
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
      choice.source,
    ]);
    const rows = matchingNews(current.shown.rows, choice, search.value, context.weights);
    drawColumns(rows);
    const busy = context.replay ? 'Lecture des archives du Replay…' : 'Actualisation des sources connectées…';
    paintText(find('status'), refresh.disabled ? busy : newsTabStatus(rows, current.shown, choice, context));
    clearTimeout(timer);
    if (current.until < Infinity)
      timer = setTimeout(draw, Math.min(2 ** 31 - 1, Math.max(20, current.until - Date.now() + 1)));
  }

  function show(chosen: NewsTabChoice): void {
    choice = chosen;
    period.value = chosen.period;
    scope.value = chosen.scope;
    draw();
    parts.onScopeChange();
  }

  for (const control of [period, scope, source])
    control.addEventListener('change', () => {
      isEdited = true;
      show({ period: period.value, scope: scope.value, source: source.value });
      void parts.storage
        .set({ [storageKey]: { ...choice, days: Number(choice.period) || undefined } })
        .catch(() => {});
    });
  search.addEventListener('input', draw);
  refresh.addEventListener('click', async () => {
    refresh.disabled = true;
    draw();
    await parts.refreshNews().catch(() => {});
    refresh.disabled = false;
    draw();
  });
  void parts.storage.get(storageKey).then(
    stored => isEdited || show(newsTabChoice(stored[storageKey])),
    () => {},
  );

  return {
    get active() {
      return isActive;
    },
    get minutes() {
      return minutes();
    },
    get companyScope() {
      return isActive ? companyWish(choice.scope, minutes(), choice.source) : undefined;
    },
    setActive(active) {
      isActive = active;
      clearTimeout(timer);
      drawn = [];
      draw();
      parts.onScopeChange();
    },
    update: draw,
  };
}
