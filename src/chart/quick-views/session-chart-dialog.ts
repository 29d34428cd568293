/*
 * Shows the candles of one named session in a modal dialog, with a line of text that says which
 * occurrence they belong to. Opening stores the chosen index; each drawing then takes the
 * session's row from the snapshots, reads its bars at the selected size and paints both text and
 * canvas. A new size, a resized canvas or a caller with fresh data leads to the same drawing.
 */
import type { MarketState } from '../../feeds/types';
import { sessionChartBars } from '../../market-time/candles/aggregation';
import { type SessionSnapshotRow, sessionSnapshot } from '../../market-time/candles/session-summaries';
import { sessions } from '../../market-time/time/named-sessions';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { drawSessionChart } from './session-chart';

/** Connects the dialog with the candles of one named session. */
export function createSessionChartDialog(market: () => MarketState | undefined) {
  const dialog = $<HTMLDialogElement>('session-chart-dialog')!;
  const size = $<HTMLSelectElement>('session-chart-frame')!;
  const canvas = $<HTMLCanvasElement>('session-chart')!;
  let selectedSessionIndex = 0;

  /** Draws the chart while the dialog is open; takes the sessions from a caller that has just read them. */
  function renderSessionChart(snapshots?: readonly SessionSnapshotRow[]): void {
    if (!dialog.open) return;
    const state = market();
    const rows = snapshots ?? readSessions(state);
    const { bars, status } = readSession(state, rows[selectedSessionIndex], Number(size.value));
    paintText($('session-chart-status')!, status);
    drawSessionChart(canvas, bars, state?.contract?.tickSize);
  }

  // Wrapped in a function, because the event would otherwise arrive as `snapshots`.
  size.addEventListener('change', () => renderSessionChart());
  new ResizeObserver(() => renderSessionChart()).observe(canvas);
  return {
    renderSessionChart,
    openSessionChart(index: number): void {
      // The index serves both `sessions` and the snapshot rows, so the two lists must keep the
      // same order.
      selectedSessionIndex = index;
      $('session-chart-title')!.textContent = sessions[index].label;
      // Must come before the drawing, which does nothing while the dialog is closed.
      if (!dialog.open) dialog.showModal();
      renderSessionChart();
    },
  };
}

function readSessions(market: MarketState | undefined): SessionSnapshotRow[] {
  const minute = market?.series.get('1m');
  // In a replay its own time decides which occurrence is current, not the computer's clock.
  return sessionSnapshot(minute?.sessionSummaries ?? [], minute?.current, market?.replayTime ?? Date.now());
}

/** The candles of a session and what they are, in words. */
function readSession(market: MarketState | undefined, session: SessionSnapshotRow, minutes: number) {
  const { summary, active, partial, from, to } = session;
  const minute = market?.series.get('1m');
  const bars = minute ? sessionChartBars(minute, session, summary, minutes) : [];
  const facts =
    summary && bars.length
      ? [
          summary.date,
          active ? 'En cours' : 'Dernière occurrence',
          ...(partial ? ['Données partielles'] : []),
        ]
      : ['Aucune donnée minute disponible pour cette session.'];
  // The hours are told even without data; date and state need a summary and at least one candle.
  return { bars, status: [`${from}–${to} NY`, ...facts].join(' · ') };
}
