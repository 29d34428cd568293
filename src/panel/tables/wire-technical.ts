/*
 * Connects the session table, the followed biases, the technical log, the regression dialog, the
 * structure dialog and the trade report to the panel. The follow choice is shared: it decides
 * which units are logged, which biases are listed and whether past sessions are loaded. Other
 * parts reach this code through functions put on the panel, and the journal hands its quick biases
 * back through one of them. Drawing is done by steps added to the panel's pass, so most handlers
 * merely change state and ask for a render. The table rows must have been built before the wiring
 * runs.
 */
import type { SessionSnapshotRow } from '../../market-time/candles/session-summaries';
import { frames } from '../../market-time/time/frames';
import { sessions } from '../../market-time/time/named-sessions';
import { $ } from '../../shell/lookup';
import type { StoredSettings } from '../../shell/settings';
import { createSharedValue } from '../../shell/shared-value';
import { createTurns } from '../../shell/sight';
import { fieldsOf } from '../../shell/values/records';
import { type PanelReading, passOrder } from '../../tables-alerts/panel-pass';
import { createBiasOptions } from '../../tables-alerts/tables/bias-options';
import {
  createSessionTable,
  type SessionReader,
  sessionScope,
} from '../../tables-alerts/tables/session-table';
import {
  createStructureDialog,
  type StructureChartOptions,
} from '../../tables-alerts/technical/structure-dialog';
import { technicalSnapshot } from '../../tables-alerts/technical/technical-summary';
import {
  type BiasListEntry,
  drawRegression,
  drawTechnicalBias,
  drawTechnicalLog,
  showBiasReasons,
} from '../../tables-alerts/technical/technical-views';
import { drawTradeReport } from '../../tables-alerts/technical/trade-report';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** How the chart marks its swing highs and lows. */
    structureChart?(): StructureChartOptions;
    /** Draws the market structure again while its dialog is open. */
    refreshStructure?(): void;
    /** The units whose quick bias is asked for: the followed ones, or all while the trader chooses. */
    quickBiasUnits?(): string[];
    /** Takes the quick bias of the units from the journal. */
    showQuickBias?(entries: readonly (BiasListEntry & { tone?: string })[]): void;
    /** The journal's reading of a session's past. */
    readSessionBias?: SessionReader;
    /** Loads the past sessions when something shows them. */
    keepSessionArchive?(): void;
    /** Draws the chart of a session while it is open. */
    renderSessionChart?(sessions: readonly SessionSnapshotRow[]): void;
  }
}

/** Connects the sessions, the technical log, the list of biases, the technical report and their dialogs. */
export function wireTechnical(panel: Panel): void {
  const { pass, tables } = panel;
  const biasDialog = $<HTMLDialogElement>('bias-options')!;
  const regressionDialog = $<HTMLDialogElement>('regression-dialog')!;
  // Holds the latest entries from the journal, because the list is redrawn in later passes when no
  // new entries come with them.
  let unitBiases: readonly BiasListEntry[] = [];

  const options = createBiasOptions((key, followed) => {
    // The next pass logs the unit once, whatever its signals.
    for (const market of [panel.market, panel.replayMarket]) market?.technicalSignals.delete(key);
    // The new list is rebuilt from the known keys, so it keeps their order and drops stored keys
    // that no longer exist. With keys A, B, C and a stored [C, X], following A gives [A, C].
    chosen.change(keys => options.keys.filter(other => (other === key ? followed : keys.includes(other))));
    if (followed && key.startsWith('session:')) panel.loadSessionArchive?.();
  });
  // The callback above uses this constant before its declaration, which works because it runs only
  // on a later choice. Anything stored that isn't an array counts as no followed key.
  const chosen = createSharedValue<readonly unknown[]>(
    panel.local,
    'technicalFrames',
    stored => (Array.isArray(stored) ? stored : []),
    () => {
      options.restore(chosen.value);
      drawBiases();
      panel.scheduleRender();
    },
  );

  // Rows and cards are taken once, at this call, while the market, token, alerts and view modes
  // are functions read when needed. Since wireTableRows replaces those properties on the tables
  // object, it must have run before; otherwise the session table would keep the empty ones.
  const sessionTable = createSessionTable({
    market: panel.displayMarket,
    live: () => panel.market,
    replaying: () => panel.replayMarket !== undefined,
    token: () => panel.token,
    alerts: () => panel.alerts,
    rejectSession: token => panel.zirivez?.rejectZirivezSession(token),
    requestPanel: panel.scheduleRender,
    rows: tables?.sessionRows ?? [],
    cards: tables?.sessionQuoteSummary ?? new Map(),
    tableShown: () => tables?.sessionMode === true,
    cardsShown: () => tables?.miniCandleView === 'session',
    followed: options.followed,
    // While the dialog is open the trader is choosing, so every bias is wanted, followed or not.
    allBiasesShown: () => biasDialog.open,
    readBias: () => panel.readSessionBias,
    paintQuickBias: options.paint,
    sessionsRead: rows => panel.renderSessionChart?.(rows),
  });

  // A new choice of chart marks is saved first, then the chart is asked to draw again with it.
  const structure = createStructureDialog(panel.displayMarket, structureChart => {
    panel.settings.save({ structureChart });
    panel.scheduleChartRender();
  });

  // Units come before sessions in the list, and only followed keys stay in it. The unit entries
  // may date from an earlier pass; the session ones are asked for afresh.
  function drawBiases(): void {
    const entries = [...unitBiases, ...sessionTable.quickBias()];
    drawTechnicalBias(
      entries.filter(({ key }) => options.followed(key)),
      {
        showStructure: structure.show,
        showSessionBias,
        openSessionChart: index => panel.openSessionChart?.(index),
      },
    );
  }

  function showSessionBias(index: number, page: Document): void {
    // Without a market, or without a reading for this session, the bias is undefined and is passed
    // on as such.
    const { bias } = panel.displayMarket()?.sessionIndicators[index] ?? {};
    showBiasReasons(sessionScope(sessions[index]), bias, page);
  }

  function renderRegression(): void {
    const market = panel.displayMarket();
    $('regression-login')!.hidden = market !== undefined;
    // Derived series are spread last, so one with the same key as a plain series replaces it.
    // Without a market the map is empty and the login element is shown.
    drawRegression(new Map([...(market?.series ?? []), ...(market?.derived ?? [])]));
  }

  panel.structureChart = structure.options;
  panel.refreshStructure = structure.refresh;
  panel.showStructure = structure.show;
  panel.showSessionBias = showSessionBias;
  panel.loadSessionArchive = () => void sessionTable.loadSessionArchive();
  // Loads when the session table or the session cards are chosen, or when at least one session is
  // followed. A followed key such as "session:x" is enough with both views hidden; a followed key
  // without that prefix isn't.
  panel.keepSessionArchive = () => {
    const shown = tables?.sessionMode || tables?.miniCandleView === 'session';
    if (shown || options.keys.some(key => key.startsWith('session:') && options.followed(key)))
      panel.loadSessionArchive?.();
  };
  panel.quickBiasUnits = () =>
    frames.map(({ key }) => key).filter(key => biasDialog.open || options.followed(key));
  // Keeps the entries for drawBiases and paints each unit's option at once. Missing parts leave no
  // separator behind: scope "5 min" and bias "up" without a source give "5 min · up".
  panel.showQuickBias = entries => {
    unitBiases = entries;
    for (const { key, scope, bias, source, tone } of entries)
      options.paint(key, [scope, bias, source].filter(Boolean).join(' · '), tone ?? '');
  };

  // An open dialog widens what is read to all units and sessions, so the archive and a new pass
  // are asked for after it opens.
  $('open-bias-options')!.addEventListener('click', () => {
    biasDialog.showModal();
    panel.loadSessionArchive?.();
    panel.scheduleRender();
  });
  // In a replay the dialog is opened for the unit that the chart shows.
  $('open-structure')!.addEventListener('click', () =>
    structure.show(panel.replayMarket ? panel.chart?.unitKey() : ''),
  );
  // The pass draws the regression only while its dialog is open, so the first content has to be
  // drawn here.
  $('open-regression')!.addEventListener('click', () => {
    renderRegression();
    regressionDialog.showModal();
  });

  function restoreStructure({ structureChart }: StoredSettings): void {
    structure.restore(fieldsOf(structureChart));
    panel.scheduleChartRender();
  }
  panel.settings.add({
    name: 'market structure',
    keys: ['structureChart'],
    restore: restoreStructure,
    follow: restoreStructure,
  });
  panel.settings.add({
    name: 'followed biases',
    keys: ['technicalFrames'],
    restore: ({ technicalFrames }) => chosen.adopt(technicalFrames),
  });

  // The reading of this pass is handed to the log along with the live follow test, so a changed
  // choice counts from the next pass on.
  pass?.add(passOrder.dialogs, 'technical log', reading => logTechnical(reading, options.followed));
  pass?.add(passOrder.dialogs, 'market structure', structure.refresh);
  pass?.add(passOrder.dialogs, 'regression', () => {
    if (regressionDialog.open) renderRegression();
  });
  pass?.add(passOrder.sessions, 'sessions', ({ now, threshold }) =>
    sessionTable.renderSessions(now, threshold),
  );
  pass?.add(passOrder.biases, 'biases', drawBiases);
  const report = $('trade-report-table')!.closest('section')!;
  const turns = createTurns(panel.scheduleRender);
  pass?.add(passOrder.report, 'technical report', ({ market, now }) => {
    if (turns.isDue(report)) drawTradeReport(market, now);
  });
}

/** Logs the followed units whose signals have changed. */
function logTechnical({ market, now, readings }: PanelReading, followed: (key: string) => boolean): void {
  // Without a contract nothing is logged and the remembered signatures stay as they are.
  if (!market?.contract) return;
  const contract = market.contract.name;
  // A unit gives an entry only if it has a series, is followed and its signature differs from the
  // remembered one. Signatures a, a, b in three passes give an entry, none, and an entry.
  const entries = frames.flatMap(({ key, label }) => {
    const { series, mode } = readings.units.get(key) ?? {};
    if (!series || !followed(key)) return [];
    const snapshot = technicalSnapshot(series, market.last, market.feedReady, now, mode);
    if (!snapshot || snapshot.signature === market.technicalSignals.get(key)) return [];
    // Remembered before drawing, so the same signals aren't logged again in the next pass.
    // Following or unfollowing a unit deletes this value, which is why it is logged anew.
    market.technicalSignals.set(key, snapshot.signature);
    return { ...snapshot, time: now, contract, scope: label };
  });
  drawTechnicalLog(entries);
}
