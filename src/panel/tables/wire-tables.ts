import { sessions } from '../../market-time/time/named-sessions';
import { $ } from '../../shell/lookup';
import { createTurns } from '../../shell/sight';
import { drawAverageRow } from '../../tables-alerts/tables/average-tables';
import {
  buildSessionRows,
  buildTables,
  drawRow,
  type SessionRow,
  type UnitRow,
} from '../../tables-alerts/tables/candle-table';
import {
  buildQuoteSummary,
  buildSessionSummary,
  drawQuoteSummary,
  type QuoteCards,
} from '../../tables-alerts/tables/quote-summary';
import { createTableViews, type TableViews, tableSettings } from '../../tables-alerts/tables/table-views';
import { createVariationTable } from '../../tables-alerts/tables/variation-table';
import type { Panel } from '../panel';

/** The rows and cards of this window, and what the trader sees of them. A main window has none before its first candle. */
export interface PanelTables extends Omit<TableViews, 'restore' | 'follow'> {
  /** One row a unit, in the order of `indicatorFrames`. */
  rows: readonly UnitRow[];
  /** One row a named session. */
  sessionRows: readonly SessionRow[];
  quoteSummary: QuoteCards<string>;
  sessionQuoteSummary: QuoteCards<number>;
}

declare module '../panel' {
  interface Panel {
    tables?: PanelTables;
    /** Opens the market structure of a unit, or of all. */
    showStructure?(key?: string): void;
    /** Shows a unit's horizon in the journal. */
    selectHorizon?(key: string): void;
    openTwoDayQuoteChart?(): void;
    /** Opens the chart of a named session. */
    openSessionChart?(index: number): void;
    /** Shows the reasons of a session's bias in the page of the button that asked. */
    showSessionBias?(index: number, page: Document): void;
    /** Loads the past sessions unless they are there; for the views that show them. */
    loadSessionArchive?(): void;
  }
}

/** Builds the rows of the tables and the quote cards: thousands of elements, which would hold up the first candle. */
export function wireTableRows(panel: Panel): void {
  const { tables } = panel;
  if (!tables) return;
  const openSession = (index: number) => panel.openSessionChart?.(index);
  const showSessionBias = (index: number, page: Document) => panel.showSessionBias?.(index, page);
  const rows = buildTables();
  const sessionRows = buildSessionRows(sessions, openSession, showSessionBias);
  const quoteSummary = buildQuoteSummary({
    showStructure: key => panel.showStructure?.(key),
    selectHorizon: key => panel.selectHorizon?.(key),
    openTwoDayChart: () => panel.openTwoDayQuoteChart?.(),
  });
  const sessionQuoteSummary = buildSessionSummary(sessions, openSession, showSessionBias);
  // Everything says that it waits until there are data. The rows of a main window get there with its first pass.
  drawQuoteSummary(quoteSummary, new Map(), new Map());
  if (panel.mode.detached)
    for (const row of rows) {
      drawRow(row, undefined, Date.now());
      for (const averages of Object.values(row.averages)) drawAverageRow(averages, undefined, undefined);
    }
  Object.assign(tables, { rows, sessionRows, quoteSummary, sessionQuoteSummary });
  panel.chartChoices?.connectRows();
}

/** Connects what chooses between the views of the tables. */
export function wireTables(panel: Panel): void {
  const detached = Boolean(panel.mode.detached);
  const views = createTableViews({
    save: choice => {
      if (!detached) panel.settings.save(choice);
    },
    redraw: panel.renderNow,
    needSessions: () => panel.loadSessionArchive?.(),
    variationOpened: panel.scheduleChartRender,
  });
  panel.tables = Object.assign(views, {
    rows: [],
    sessionRows: [],
    quoteSummary: new Map(),
    sessionQuoteSummary: new Map(),
  });

  const variation = $<HTMLDetailsElement>('variation-menu')!;
  const drawVariationTable = createVariationTable();
  const turns = createTurns(panel.scheduleChartRender);
  panel.chart?.hook('after', ({ market }) => {
    if (variation.open && turns.isDue(variation)) drawVariationTable(market);
  });
  panel.settings.add({
    name: 'tables',
    keys: tableSettings,
    restore: stored =>
      views.restore(panel.mode.detached === 'bougies' ? { ...stored, sessionMode: false } : stored),
    follow(stored) {
      views.follow(stored);
      panel.scheduleRender();
    },
  });
}
