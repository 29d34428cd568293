/*
 * Draws the breakout figures either from the analysis of a kept history or from the bars of the
 * live chart. Both ways end in the same `show` function, which turns a summary into a status line,
 * table rows and bars. A kept history arrives with its summaries ready, whereas the live bars are
 * searched here for the chosen direction and measure.
 */
import { html } from 'lit-html';
import { missing, pct } from '../../shell/formats';
import type { BreakoutMarket } from '../../tables-alerts/detached/breakout-snapshot';
import { runAnalysis } from '../analysis/analysis';
import { durationCells } from '../figures';
import { type Direction, type MovementUnit, movementLabel } from '../movement';
import { createMovementReport, historyLabel, type ReportContext } from '../movement-report';
import { type BreakoutSummary, breakoutEvents, summarizeBreakouts } from './breakout-events';
/** Builds the dashboard "Breakout stat"; what it gives back draws it for a market and the chart's unit. */
export function createBreakoutReport(context: ReportContext) {
  const report = createMovementReport<Record<Direction, Record<MovementUnit, BreakoutSummary>>>(
    {
      prefix: 'breakout',
      dialog: 'breakout-dialog',
      status: 'breakout-threshold-status',
      rows: 'breakout-thresholds',
      bars: 'breakout-distribution',
    },
    context,
  );

  return function drawBreakoutReport(market: BreakoutMarket | undefined, selectedUnit: string): void {
    const frame = report.unit(selectedUnit);
    if (!frame) return;
    // An empty choice, zero or anything that isn't a number falls back to 30 minutes.
    const horizon = Number(report.choice('minutes')) || 30;
    const source = report.source(
      frame,
      [horizon],
      period => (record, signal, progress) =>
        runAnalysis({ type: 'breakout', record, frame, period, horizon }, progress, signal),
    );
    if (!source) return;

    const direction = report.direction();
    const measure = report.measure();
    // `name` is only given for a kept history, and `hasBars` only changes the message for a total
    // of zero. With that total the rates show the sign for a missing value instead of dividing by
    // zero.
    const show = ({ total, thresholds, bins }: BreakoutSummary, name?: string, hasBars = true) => {
      const s = total > 1 ? 's' : '';
      const none = hasBars
        ? 'Aucune cassure avec un suivi complet pour ces réglages.'
        : 'Aucune cassure : le graphique n’a pas de bougies pour cette unité.';
      const found = `${total} cassure${s} analysée${s} · ${frame.label} · suivi ${horizon} min`;
      return {
        status: total ? `${found} · ${name ?? historyLabel(frame)}` : name ? `${name} · ${none}` : none,
        rows: thresholds.map(
          ({ points, reached, durations }) => html`<tr>
            <th scope="row">${movementLabel(points, measure)}</th>
            <td class="breakout-rate">${total ? pct((100 * reached) / total) : missing}</td>
            <td>${total ? `${reached} / ${total}` : missing}</td>
            ${durationCells(durations)}
          </tr>`,
        ),
        bins,
        total,
      };
    };

    if (source !== 'live') {
      // The result holds both directions and both measures, so another choice picks a different
      // part of it without a new analysis.
      report.draw([source], () => show(source.data[direction][measure], source.name));
      return;
    }
    const series = market?.series.get(frame.key);
    const minutes = market?.series.get('1m');
    // Frames of unit 1 are followed in their own closed bars, longer ones in minutes, from the
    // first of the three lists that exists.
    const samples =
      (frame.unit ?? 1) === 1
        ? series?.closed
        : (minutes?.indicatorHistory ?? minutes?.sessionMinutes ?? minutes?.closed);
    const closed = series?.indicatorHistory ?? series?.closed;
    // A breakout can already happen in the bar that is still forming. For ticks a breakout must
    // lie in the very bar that is examined, and the forming one is not among the closed samples.
    const forming = frame.key === 'tick' ? undefined : series?.current;
    // A list that grows in place stays the same object; its length and last item show the change.
    const inputs = [closed, closed?.length, closed?.at(-1), samples, samples?.length, samples?.at(-1)];
    // The time of the forming bar is enough here: it comes last, so its high and low never serve
    // as a level.
    report.draw([frame, horizon, ...inputs, forming?.time], () => {
      const reference = [...(closed ?? []), ...(forming ? [forming] : [])];
      const events = breakoutEvents(reference, samples ?? [], frame, horizon, direction, measure);
      return show(summarizeBreakouts(events, measure), undefined, reference.length > 0);
    });
  };
}
