/*
 * Draws the candles around an economic release once, without later updates. Items without a time
 * of day get only a message. Durations below one minute use the second candles of the active chart
 * and show the run-up to the release, while longer ones read minute candles from the chosen source
 * and also measure the reaction.
 */
import { minute } from '../../../market-time/time/clock';
import { secondFrames } from '../../../market-time/time/frames';
import { coverageTime } from '../../../shell/formats';
import { chartSecondBars } from '../../../statistics/minutes/chart-bars';
import { chartName } from '../../../statistics/minutes/chart-minutes';
import { failureText } from '../sources/source-error';
import { newsImpactMetrics } from './impact';
import { shortChange, shortPercent } from './number-texts';
import type { ReactionDrawing } from './reaction-chart';
import { eventChartBounds } from './reaction-window';
import { readReleaseBars } from './release-bars';

const caption = 'Le repère cyan indique l’heure de publication.';

/** Draws the candles around an economic release and says how far the market moved. */
export async function drawReleaseReaction(drawing: ReactionDrawing): Promise<void> {
  const { item, duration, canvas, status } = drawing;
  canvas.setAttribute('aria-label', 'Chandeliers et repère de l’annonce économique');
  if (item.dateOnly || item.timePrecision === 'day' || item.time === undefined)
    status('Date connue, heure de publication non fournie : réaction intrajournalière non calculée.');
  else if (duration < 1) drawSeconds(drawing, item.time);
  else await drawMinutes(drawing, item.time);
}

function drawSeconds({ duration, market, status, chart }: ReactionDrawing, time: number): void {
  // `duration` is in minutes and must equal that of one of the second frames exactly, as the
  // result is used without a check.
  const frame = secondFrames.find(({ minutes }) => minutes === duration)!;
  const interval = frame.size! * 1000;
  const state = market();
  // Keeps the candle of the release and the time of six before it: with 5-second candles that is
  // 30 seconds, thus at most seven candles.
  const bars = chartSecondBars(state, frame.key).filter(
    bar => bar.time >= time - 6 * interval && bar.time <= time,
  );
  // The candles end at the release at the latest, so the last one tells whether the release has
  // its own.
  status(
    bars.at(-1)?.time === time
      ? `${chartName(state)} · ${coverageTime(time)} NY · Bougie de ${frame.label} à l’annonce`
      : 'Aucune bougie à la seconde du graphique actif à l’heure de cette annonce.',
  );
  if (bars.length) chart(bars, { seconds: true, announcement: time, interval, caption });
}

async function drawMinutes(drawing: ReactionDrawing, time: number): Promise<void> {
  const { duration, source, market, history, signal, status, impact, chart } = drawing;
  const window = eventChartBounds(time, duration);
  status('Lecture des bougies de 1 minute…');
  try {
    const { bars, label } = await readReleaseBars({
      window,
      duration,
      source,
      market: market(),
      history,
      signal,
    });
    // The drawing may have been aborted during the read, and its late result must not overwrite
    // what is shown by then.
    if (signal.aborted) return;
    if (!bars.length) return status('Aucune bougie disponible pour cette annonce dans la source choisie.');
    // The count and the marker on the chart both start from the window's `start`, whereas the
    // reaction is measured from the exact time of the release.
    const after = bars.filter(bar => bar.time >= window.start).length;
    status(`${label} · ${coverageTime(time)} NY · ${after}/${duration} bougies après l’annonce`);
    const measured = newsImpactMetrics(bars, time);
    impact(
      measured
        ? `Réaction observée sur ${label} : ${shortChange(measured.change)} pts (${shortPercent(measured.percent)} %) · excursion haute ${shortChange(measured.up)} pts · basse ${shortChange(measured.down)} pts · range ${shortChange(measured.range)} pts. ${after < duration ? 'Fenêtre partielle. ' : ''}Référence : dernière clôture de minute avant publication. Bougie de publication incluse; ordre intraminute inconnu. Cette réaction temporelle ne prouve pas une causalité.`
        : 'Historique avant ou après l’annonce insuffisant pour chiffrer la réaction.',
    );
    chart(bars, { announcement: window.start, interval: minute, caption });
  } catch (error) {
    // Also reached when measuring or drawing fails, not only the read.
    status(failureText(error, 'Historique indisponible.'));
  }
}
