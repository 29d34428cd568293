import { isFinvizNews } from '../../news/article/order';
import type { NewsContext } from '../../news/model/context';
import {
  type JournalNewsModel,
  type JournalNewsRow,
  journalNewsWindows,
} from '../../news/model/journal-news';
import { nasdaqNewsMatches } from '../../news/nasdaq-scope';
import { newsSourcePriority } from '../../news/ranking/importance';
import type { IndexWeights } from '../../news/types';
import { joined } from '../../news/views/joined';
import { quoteDateTime } from '../../shell/formats';
import { fieldsOf } from '../../shell/values/records';

/** The sources that are always on offer. */
export const journalNewsDefaultSources: readonly string[] = ['FXMacroData', 'EODHD', 'Finviz'];

/** What the trader has chosen in the tab. */
export interface NewsTabChoice {
  /** A rolling window, or a number of days. */
  period: string;
  /** Empty for all. */
  source: string;
  scope: string;
}

const dayChoices = ['1', '3', '7', '30'];

/** Whether a text can stand for a source. */
export const isSourceName = (name: unknown): name is string =>
  typeof name === 'string' && name.trim() !== '' && name.length <= 200;

/** The choices in whatever was stored. */
export function newsTabChoice(stored?: unknown): NewsTabChoice {
  const { period, days, source, scope } = fieldsOf(stored);
  const offered = [...Object.keys(journalNewsWindows).filter(key => key !== '1m'), ...dayChoices];
  return {
    period: offered.find(key => key === period) ?? dayChoices.find(key => Number(key) === days) ?? '1',
    source: isSourceName(source) ? source : '',
    scope: scope === 'ndx' || scope === 'ndx-top10' ? scope : 'all',
  };
}

function isFrom(source: string, row: JournalNewsRow): boolean {
  if (!source || row.publisher === source || row.provider === source) return true;
  if (source === 'FXMacroData') return newsSourcePriority(row) === 2;
  return source === 'EODHD' ? row.sourceKind === 'eodhd-news' : source === 'Finviz' && isFinvizNews(row);
}

/** The rows of the chosen source and scope that hold the searched text. */
export function matchingNews(
  rows: readonly JournalNewsRow[],
  { source, scope }: NewsTabChoice,
  search: string,
  weights?: IndexWeights,
): JournalNewsRow[] {
  const query = search.trim().toLowerCase();
  const isInScope = nasdaqNewsMatches(scope, weights);
  return rows.filter(
    row =>
      isFrom(source, row) &&
      isInScope(row) &&
      (!query || [row.headline, ...row.symbols, row.publisher].join(' ').toLowerCase().includes(query)),
  );
}

/** What the matching rows are, and why there are none. */
export function newsTabStatus(
  rows: readonly JournalNewsRow[],
  { minutes, now, replay }: JournalNewsModel,
  choice: NewsTabChoice,
  context: NewsContext,
): string {
  const { period, source, scope } = choice;
  const { companyCoverage } = context;
  const status = joined([
    `${rows.length} nouvelle(s)`,
    `${rows.filter(({ economic }) => economic).length} économique(s)`,
    `${new Set(rows.map(({ publisher }) => publisher)).size} source(s)`,
    period in journalNewsWindows && `fenêtre glissante de ${minutes} min`,
    replay && `Replay ${quoteDateTime(now)} NY`,
    replay && context.replayNewsStatus,
    !replay &&
      scope !== 'all' &&
      companyCoverage?.scope === scope &&
      ['', 'EODHD'].includes(source) &&
      companyCoverage.label,
  ]);
  return !replay && source && !rows.length
    ? `${status} Aucun article reçu pour ${source} avec ces filtres.`
    : status;
}
