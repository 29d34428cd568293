/*
 * Draws a lane per unit in which momentum bars grow from a zero line and dots on that line tell
 * the state. One list of values, aligned with the candles on screen, feeds the bars, the dots and
 * the summary, which describes the last value. The bars must be drawn before the dots, or they
 * would cover them.
 */
import {
  type SqueezeValue,
  squeezeLength,
  squeezeOverlay,
  ttmSqueezeSeries,
} from '../../market-time/indicators/ttm-squeeze';
import { closedStudy } from '../indicators/closed-study';
import { type GuideStyle, type Lane, type SubPanel, writeSummary } from './sub-panel';

const guide: GuideStyle = { color: '#40516a', labelColor: '#aabed8' };
const sampleLimit = 2000;
const barHeight = 30;

/**
 * With 'negative', a value that rounds to zero loses its minus: -0.0004 gives 0, not -0.
 * `describeSqueeze` adds the plus itself.
 */
const momentumFormat = new Intl.NumberFormat('fr-CA', {
  maximumFractionDigits: 3,
  signDisplay: 'negative',
});

/** The squeeze of a unit's closed candles. */
const squeezeChartSample = closedStudy(bars => ({ bars, values: ttmSqueezeSeries(bars) }));

function describeSqueeze({ label }: { label: string }, value: SqueezeValue | undefined): string {
  // A release is asked for first, so it wins over a squeeze in the words.
  const state = !value
    ? `Historique insuffisant (${squeezeLength} bougies clôturées)`
    : value.release
      ? 'Libération du squeeze'
      : value.squeeze
        ? 'Compression active'
        : 'Hors compression';
  const momentum = value?.momentum;
  // A value may have a state but no momentum yet; a length of 20 makes the text ask for 39
  // candles.
  const force =
    momentum === undefined
      ? `momentum en calcul (${2 * squeezeLength - 1} bougies)`
      : `${momentum >= 0 ? '+' : ''}${momentumFormat.format(momentum)} pts`;
  return `${label} · ${state} · ${force}`;
}

/** The squeeze of each unit that shows it: momentum as bars, the state as dots on the zero line. */
export const drawChartSqueeze: SubPanel = {
  id: 'chart-squeeze',
  overlay: squeezeOverlay,
  laneHeight: 100,
  waiting: 'TTM Squeeze · En attente de bougies',
  draw(lane) {
    // Bars reach at most 30 pixels either way, from top + 27 to top + 87, just under the baseline
    // of a second summary row at top + 26.
    const zero = lane.top + 57;
    lane.guide('0', zero, guide);
    const values = lane.read(squeezeChartSample, sampleLimit);
    drawMomentum(lane, values, zero);
    drawStates(lane, values, zero);
    const summary = describeSqueeze(lane.frame, values.at(-1));
    writeSummary(lane, summary, '11px system-ui', 14);
    return summary;
  },
  title: () => [
    'TTM Squeeze 20 · points rouges : compression · verts : hors compression · cercle clair : libération · histogramme : momentum',
  ],
};

function drawMomentum(
  { context, layout }: Lane,
  values: readonly (SqueezeValue | undefined)[],
  zero: number,
): void {
  const { spacing, x } = layout;
  const width = Math.max(1, Math.min(12, 0.7 * spacing));
  // The scale follows the largest momentum on screen: 5 beside a largest of 10 is 15 pixels high.
  // The tiny floor prevents a division by zero when all are zero or missing.
  const largest = Math.max(1e-8, ...values.map(value => Math.abs(value?.momentum ?? 0)));
  values.forEach((value, index) => {
    if (value?.momentum === undefined) return;
    const height = Math.max(1, (Math.abs(value.momentum) / largest) * barHeight);
    context.fillStyle = value.color;
    context.fillRect(x(index) - width / 2, value.momentum >= 0 ? zero - height : zero, width, height);
  });
}

function drawStates(
  { context, layout }: Lane,
  values: readonly (SqueezeValue | undefined)[],
  zero: number,
): void {
  const circle = (index: number, radius: number) => {
    context.beginPath();
    context.arc(layout.x(index), zero, radius, 0, 2 * Math.PI);
  };
  values.forEach((value, index) => {
    if (!value) return;
    circle(index, 2.4);
    context.fillStyle = value.squeeze ? '#ff718a' : '#79e4ba';
    context.fill();
    // A candle of a longer unit stands under several candles of the chart.
    if (!value.release || values[index - 1] === value) return;
    // `lane.read` repeats the same object under those candles, so comparing by identity leaves the
    // ring to the first of them. Its radius keeps it clear of the dot.
    circle(index, 4.8);
    context.strokeStyle = '#fff4b2';
    context.lineWidth = 1.5;
    context.stroke();
  });
}
