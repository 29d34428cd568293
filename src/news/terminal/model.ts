/*
 * Builds what the terminal draws from a news context and the trader's choices. Headlines are
 * filtered by source and handed with the economy to journalNews, whose rows are filtered again,
 * given their groups and keys, then narrowed by tone and query. Counts are taken at that point,
 * before the category narrows the rows and the sort orders them.
 */
import { searchText } from '../../shell/values/search-text';
import { compareNewsPublication } from '../article/order';
import type { NewsContext } from '../model/context';
import {
  bylineOf,
  byTone,
  dayMinutes,
  type JournalNewsRow,
  journalNews,
  nextExpiry,
  withBetterCopies,
} from '../model/journal-news';
import { hasCollectionClock } from '../model/stamp';
import { toneOfDirection } from '../model/surprise-tone';
import { nasdaqNewsMatches } from '../nasdaq-scope';
import type { NewsArticle, NewsTone } from '../types';
import type { Choice } from '../views/options';
import { newsTerminalGroups, terminalInsiderNews } from './groups';
import {
  type NewsTerminalSettings,
  newsTerminalSettings,
  newsTerminalWindows,
  type TerminalCategory,
  terminalCategoryKeys,
} from './settings';
import { matchesSource, sourceOptions } from './sources';

/** A story as the terminal lists it. */
export interface TerminalRow extends JournalNewsRow {
  groups: TerminalCategory[];
  /**
   * Identifies the row in the drawn lists, so it must be the same from one draw to the next.
   */
  key: string;
}

/** All that the terminal draws at one moment. */
export interface NewsTerminalModel {
  settings: NewsTerminalSettings;
  /** Those of the chosen category that pass the filters, sorted. */
  rows: TerminalRow[];
  byTone: Record<NewsTone, TerminalRow[]>;
  /** How many rows of each category pass the filters. */
  counts: Record<TerminalCategory, number>;
  sourceOptions: Choice[];
  replay: boolean;
  now: number;
  minutes: number;
  /** When the first row leaves the window. */
  nextExpiry?: number;
  /** The rows that a short window leaves out for want of a time of publication. */
  excludedUnstamped: number;
}

/**
 * Such a row has no exact time of publication, so it cannot be placed in a window of minutes.
 */
const isUnstamped = (row: NewsArticle) => row.timePrecision === 'day' || hasCollectionClock(row);

/**
 * False counts as 0 and true as 1, so rows with a collection time come after the others, however
 * recent.
 */
const byPublication = (a: TerminalRow, b: TerminalRow) =>
  Number(hasCollectionClock(a)) - Number(hasCollectionClock(b)) || compareNewsPublication(a, b);
const byImportance = (a: TerminalRow, b: TerminalRow) =>
  b.rating.stars - a.rating.stars || b.importance - a.importance || byPublication(a, b);

/**
 * Object.assign writes into the rows it is given and returns those same objects. Groups are worked
 * out before the new bucket and publisher are written. The key is a JSON array so that provider
 * and id cannot run together; an empty id falls back to the link, then to the headline.
 */
function terminalRows(rows: readonly JournalNewsRow[], { weights }: NewsContext): TerminalRow[] {
  const scopes = (['ndx', 'ndx-top10'] as const).map(scope => ({
    scope,
    matches: nasdaqNewsMatches(scope, weights),
  }));
  return rows.map(row =>
    Object.assign(row, {
      bucket: row.insiderTransaction ? toneOfDirection(row.insiderDirection) : row.bucket,
      publisher: bylineOf(row),
      groups: [
        ...newsTerminalGroups(row),
        ...scopes.filter(({ matches }) => matches(row)).map(({ scope }) => scope),
      ],
      key: JSON.stringify([row.provider, row.id || row.link || row.headline]),
    }),
  );
}

/** The terminal for a context and the trader's choices; a replay has its own time. */
export function buildNewsTerminal(
  context: NewsContext,
  preferences?: unknown,
  time = Date.now(),
): NewsTerminalModel {
  const { replay = false, providers = {}, weights } = context;
  // A replay without a time of its own uses the given one.
  const now = replay ? (context.now ?? time) : time;
  const settings = newsTerminalSettings(preferences);
  const { source, category, tone, period } = settings;
  const minutes = newsTerminalWindows[period];
  const isShort = minutes < dayMinutes;

  // A replay uses its own headlines alone; the insider declarations are merged into live news
  // only.
  const all = replay
    ? (context.replayHeadlines ?? [])
    : withBetterCopies(context.newsHeadlines ?? [], terminalInsiderNews(context.insiderRows));
  const headlines = all.filter(row => matchesSource(source, row, providers));
  // The economy is dropped at once for Finviz and the relay. Other sources keep it here and sort
  // it out by row below.
  const economy = /^(finviz$|ibkr$|ibkr:)/.test(source) ? [] : context.economy;
  const news = journalNews({
    headlines,
    replayHeadlines: headlines,
    economy,
    providers,
    weights,
    now,
    period,
    days: minutes / dayMinutes,
    replay,
  });

  const query = searchText(settings.query);
  // The source is tested again because economic rows join inside journalNews, after the headlines
  // were filtered.
  const listed = news.rows.filter(
    row => !(isShort && isUnstamped(row)) && matchesSource(source, row, providers),
  );
  const passing = terminalRows(listed, context).filter(
    row =>
      (tone === 'all' || tone === row.bucket) &&
      (!query || searchText([row.headline, ...row.symbols, row.publisher].join(' ')).includes(query)),
  );
  // Always a new array, so sorting the chosen category leaves passing in its order.
  const within = (key: TerminalCategory) =>
    passing.filter(({ groups }) => key === 'all' || groups.includes(key));
  const rows = within(category).sort(settings.sort === 'latest' ? byPublication : byImportance);
  // The source options come from all headlines, not the filtered ones, so choosing a source does
  // not remove the others from the menu. The excluded count covers the chosen source's headlines
  // before tone, query and category.
  return {
    settings,
    rows,
    byTone: byTone(rows),
    counts: Object.fromEntries(
      terminalCategoryKeys.map(key => [key, within(key).length]),
    ) as NewsTerminalModel['counts'],
    sourceOptions: sourceOptions(all, providers, source),
    replay,
    now,
    minutes,
    nextExpiry: nextExpiry(news),
    excludedUnstamped: isShort ? headlines.filter(isUnstamped).length : 0,
  };
}
