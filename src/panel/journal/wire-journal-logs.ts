import type { ChartMoment } from '../../chart/chart-input';
import { setupChartBiasLog } from '../../journal/logs/bias/panel';
import { createBiasLogReader } from '../../journal/logs/bias/unit-reading';
import { setupChartConsensusLog } from '../../journal/logs/consensus/panel';
import { consensusRecord } from '../../journal/logs/consensus/record';
import { consensusZoneLayer } from '../../journal/logs/consensus/zone-layer';
import { type LogFocus, logScope, revealLogWindow } from '../../journal/logs/reveal';
import type { ConsensusLogRow } from '../../journal/logs/types';
import { isSameScope } from '../../journal/reasons/past-view';
import type { ConsensusUnitEntry, LogScope } from '../../journal/reasons/types';
import { minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Span } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { paintHidden, paintText } from '../../shell/paint';
import type { Panel } from '../panel';

/** Connects the logs beside the chart: the bias of each unit, and what the consensus proposed. */
export function wireJournalLogs(panel: Panel): void {
  if (!panel.chart || !panel.journal || !panel.chartFocus) return;
  panel.logScope = logScope;
  wireBiasLog(panel);
  wireConsensusLog(panel);
}

/** Makes what moves the chart to a moment of a log. */
function revealer(panel: Panel): (focus: LogFocus, span: Span, moment: ChartMoment) => boolean {
  const { navigation } = panel.chart!;
  const needs = { navigation, relay: () => panel.relayHistory, requestChart: panel.scheduleChartRender };
  return (focus, span, moment) => revealLogWindow(focus, span, moment, needs);
}

function wireBiasLog(panel: Panel): void {
  const { mode, scheduleChartRender } = panel;
  const [chart, journal, focus] = [panel.chart!, panel.journal!, panel.chartFocus!];
  const reveal = revealer(panel);
  let wanted: LogFocus | undefined;
  const log = setupChartBiasLog({
    $,
    chartUnit: $<HTMLSelectElement>('chart-frame')!,
    detachable: !mode.android,
    biasFocusChanged(marked) {
      wanted = marked && {};
      scheduleChartRender();
    },
    unitFocusChanged: scheduleChartRender,
  });
  const readBias = createBiasLogReader(journal.analyze);
  let seenAt = Number.POSITIVE_INFINITY;
  journal.view('bias log', pass => {
    const { state, now, live } = pass.market;
    // What a jump of the replay passed over was not read: no bias is known to have lasted through it.
    const step = 2 * (frames.find(({ key }) => key === chart.unitKey())?.minutes ?? 0);
    if (state?.replayTime !== undefined && now - seenAt > Math.max(30, step) * minute)
      log.observe(state, seenAt, undefined);
    seenAt = now;
    log.observe(state, now, live ? readBias(pass) : undefined);
  });
  panel.ticks.add(1000, 65, 'bias log', () => log.tick(panel.displayMarket()?.replayTime ?? Date.now()));
  focus.addLayers('bias log', () => log.biasFocus(panel.displayMarket()));
  focus.addLayers('consensus unit', log.unitFocus);

  /** The market whose unit the dialog shows, and the time of its arguments. */
  let opened: { scope: LogScope; asOf?: number } | undefined;
  function readUnit(key: string, scope?: LogScope): ConsensusUnitEntry | undefined {
    const market = panel.displayMarket();
    if (!market || (scope && !isSameScope(scope, logScope(market)))) return undefined;
    const entry = panel.unitReasons?.(key, market, market.replayTime ?? Date.now());
    opened = entry && { scope: logScope(market), asOf: entry.time };
    return entry;
  }
  panel.openConsensusUnit = (key, opener) => {
    const entry = readUnit(key);
    const scope = opened?.scope;
    if (entry) log.openUnit(entry, opener, next => readUnit(next, scope));
  };

  chart.hook('focus', moment => {
    const { market, now, live } = moment;
    const isGone = opened && !isSameScope(opened.scope, market && logScope(market));
    if (isGone || (!live && opened?.asOf !== undefined && opened.asOf > now)) {
      opened = undefined;
      log.closeUnit();
    }
    const time = wanted && log.biasFocus(market)?.asOf;
    if (wanted && time !== undefined && reveal(wanted, { start: time, end: time }, moment))
      wanted = undefined;
  });
}

function wireConsensusLog(panel: Panel): void {
  const { mode, local, journalReaders: readers, pastReasons, scheduleChartRender } = panel;
  const [chart, journal] = [panel.chart!, panel.journal!];
  const reveal = revealer(panel);
  /** The chart still has to show the chosen proposal, or the moment of its reasons. */
  let wanted: (LogFocus & { reasons?: true }) | undefined;
  let explainedId: string | undefined;

  function want(what: typeof wanted): void {
    wanted = what;
    scheduleChartRender();
  }

  const log = setupChartConsensusLog({
    $,
    storage: local,
    detachable: !mode.android,
    selected(row) {
      if (explainedId !== undefined && row?.id !== explainedId) {
        explainedId = undefined;
        pastReasons?.close();
      }
      want(row && {});
    },
    explain:
      pastReasons &&
      ((row, button) => {
        explainedId = row.id;
        want({ reasons: true });
        pastReasons.open(row, button);
      }),
  });
  panel.revealPastReasons = () => want({ reasons: true });
  panel.onPageHide('consensus log', log.dispose);
  journal.demand('consensus-log', () => true);
  journal.view('consensus log', pass => {
    const { state } = pass.market;
    log.observe(consensusRecord(pass, state && logScope(state), readers));
  });

  let shown: ConsensusLogRow | undefined;
  chart.hook('focus', moment => {
    const { market, now } = moment;
    const row = log.selection();
    const isOfMarket = row && market && isSameScope(row, logScope(market)) && row.start <= now;
    shown = isOfMarket ? row : undefined;
    if (!shown || !wanted) return;
    const { start, end, lastSeen, reasonsAt = start } = shown;
    const span = wanted.reasons
      ? { start: reasonsAt, end: reasonsAt }
      : { start, end: Math.min(now, end ?? lastSeen) };
    if (reveal(wanted, span, moment)) wanted = undefined;
  });

  const status = $('chart-consensus-log-chart-status')!;
  chart.layer(
    consensusZoneLayer(
      () => shown,
      (row, isDrawn) => {
        const isMissing = row !== undefined && !isDrawn;
        paintHidden(status, !isMissing);
        if (!isMissing) return;
        const text = wanted?.loading
          ? 'Chargement de l’historique pour la zone sélectionnée…'
          : 'Zone hors des bougies affichées. Charge l’historique ou change l’unité du graphique.';
        paintText(status, text);
      },
    ),
  );
}
