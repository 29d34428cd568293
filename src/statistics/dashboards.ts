import type { LiveMarketState } from '../feeds/types';
import type { MarketDashboard, MarketDashboardContext } from './selection/run';

/** How a dashboard is put on paper. */
export interface DashboardPaper {
  title: string;
  /** Id of the line that says what the figures rest on. */
  status: string;
  /** Finds the choices that the first page names. */
  filters: string;
  /** Id of its bars; otherwise its two sides are drawn. */
  bars?: string;
  tables: readonly [body: string, title: string][];
}

/** A dialog with figures over a long history. */
export interface Dashboard {
  /** Its dialog is `NAME-dialog`, and the button that opens it `chart-open-NAME`. */
  name: string;
  /** Its choice of a history, and the value there that stands for the NQ archive. */
  source: { id: string; archive: string };
  pdf?: DashboardPaper;
  /** Loads its code when it is first opened; others are connected where their figures are made. */
  load?(context: MarketDashboardContext, live: () => LiveMarketState | undefined): Promise<MarketDashboard>;
}

/** All of them: what opens, refreshes and prints a dashboard reads this list. */
export const dashboards: readonly Dashboard[] = [
  {
    name: 'volatility',
    source: { id: 'volatility-source', archive: 'nq' },
    load: async context => (await import('./volatility/volatility-dialog')).setupVolatility(context),
    pdf: {
      title: 'Volatility Stat',
      status: 'volatility-status',
      filters: '#volatility-form :is(select:not(#volatility-file-zone), input[type="date"])',
      tables: [
        ['volatility-results-bull', 'Volatilité H–L · Périodes haussières'],
        ['volatility-results-bear', 'Volatilité H–L · Périodes baissières'],
      ],
    },
  },
  {
    name: 'performance',
    source: { id: 'performance-source', archive: 'nq' },
    load: async context => (await import('./performance/dialog')).setupPerformance(context),
    pdf: {
      title: 'Perfo Stat',
      status: 'performance-status',
      filters: '#performance-filters :is(select, input[type="date"])',
      tables: [
        ['performance-results', 'Performance par période'],
        ['performance-weeks', 'Performances par semaine'],
        ['performance-years', 'Performances par année'],
        ['performance-distribution-results', 'Distribution des performances'],
      ],
    },
  },
  {
    name: 'hl-time',
    source: { id: 'hl-time-source', archive: 'nq' },
    load: async context => (await import('./hl-time/dialog')).setupHlTime(context),
  },
  {
    name: 'volume-stat',
    source: { id: 'volume-history-source', archive: 'nq' },
    load: async (context, live) => (await import('./volume/volume-dialog')).setupVolumeStat(context, live),
  },
  {
    name: 'average-stats',
    source: { id: 'average-stat-source', archive: 'nq' },
    pdf: {
      title: 'EMA/SMA Stat',
      status: 'average-stat-summary',
      filters: '.average-stat-filters select',
      bars: 'average-stat-chart',
      tables: [['average-stat-rows', 'Statistiques des croisements']],
    },
  },
  {
    name: 'breakout',
    source: { id: 'breakout-source', archive: 'nq' },
    pdf: {
      title: 'Breakout Stat',
      status: 'breakout-threshold-status',
      filters: '.breakout-filters select',
      bars: 'breakout-distribution',
      tables: [['breakout-thresholds', 'Seuils et délais de continuation']],
    },
  },
  { name: 'economic-stats', source: { id: 'economic-stats-source', archive: 'archive' } },
];
