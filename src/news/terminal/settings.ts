import { fieldsOf } from '../../shell/values/records';

/** The windows of the terminal, in minutes. */
export const newsTerminalWindows: Readonly<Record<string, number>> = {
  '1m': 1,
  '5m': 5,
  '15m': 15,
  '30m': 30,
  '1h': 60,
  '2h': 120,
  '4h': 240,
  '24h': 1440,
  '7d': 10_080,
};

/** The labels of the categories' tabs, in their order. */
export const newsTerminalCategories = {
  all: 'Toutes',
  ndx: 'Nasdaq-100 · toutes',
  'ndx-top10': 'Nasdaq-100 · Top 10 pondérés',
  top: 'Top news',
  earnings: 'Earnings Nasdaq-100',
  macro: 'Économie',
  analyst: 'Upgrade / Downgrade NQ100',
  insider: 'Transactions d’initiés NQ100',
  other: 'Autres',
} as const;

/** One category of the terminal. */
export type TerminalCategory = keyof typeof newsTerminalCategories;

/** The categories in the order of their tabs. */
export const terminalCategoryKeys = Object.keys(newsTerminalCategories) as TerminalCategory[];

/** What the trader has chosen in the terminal. */
export interface NewsTerminalSettings {
  period: string;
  sort: 'latest' | 'importance';
  category: TerminalCategory;
  tone: 'all' | 'bull' | 'bear' | 'neutral';
  source: string;
  query: string;
  /** Rows in a column. */
  limit: number | 'all';
}

/** The choices of a new terminal. */
export const newsTerminalDefaults: Readonly<NewsTerminalSettings> = {
  period: '15m',
  sort: 'latest',
  category: 'all',
  tone: 'all',
  source: 'all',
  query: '',
  limit: 20,
};

const among = <Value>(values: readonly Value[], value: unknown) =>
  values.find(one => String(one) === String(value));

/** The settings in a stored or entered record; what isn't on offer takes its default. */
export function newsTerminalSettings(value?: unknown): NewsTerminalSettings {
  const { period, sort, category, tone, source, query, limit } = fieldsOf(value);
  const usual = newsTerminalDefaults;
  return {
    period: among(Object.keys(newsTerminalWindows), period) ?? usual.period,
    sort: sort === 'importance' ? sort : usual.sort,
    category: among(terminalCategoryKeys, category) ?? usual.category,
    tone: among(['bull', 'bear', 'neutral'] as const, tone) ?? usual.tone,
    source: typeof source === 'string' && source && source.length <= 200 ? source : usual.source,
    query: typeof query === 'string' ? query.slice(0, 300) : usual.query,
    limit: among([5, 20, 50, 100, 'all'] as const, limit) ?? usual.limit,
  };
}
