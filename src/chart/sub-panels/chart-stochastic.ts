/*
 * Draws a lane with the %K and %D lines of a unit's slow stochastic. The unit's settings fix the
 * warm-up, which together with the time the chart spans decides how many candles `lane.read` takes
 * in. The values come back one for each candle on screen and serve both curves and the summary.
 */
import {
  type StochasticSettings,
  stochasticDefaults,
  stochasticOverlay,
  stochasticSeries,
} from '../../market-time/indicators/stochastic';
import { fibLabel as decimal } from '../../shell/formats';
import { closedStudy } from '../indicators/closed-study';
import { type GuideStyle, type Lane, type SubPanel, writeSummary } from './sub-panel';

const guide: GuideStyle = { color: '#45556e', labelColor: '#aabed8', dash: [3, 4] };

/**
 * The three numbers arrive by position from `lane.read`, so a swapped order would still pass the
 * type check.
 */
const readStochastic = closedStudy((bars, period: number, smoothK: number, smoothD: number) => ({
  bars,
  values: stochasticSeries(bars, { period, smoothK, smoothD }),
}));

/** Candles of the unit that the chart spans. */
function spannedCandles({ frame, layout, cutoff }: Lane): number {
  const { bars } = layout;
  // Without a length in minutes the span can't be divided, so twenty candles of the unit are
  // assumed for each on screen.
  if (!frame.minutes) return 20 * bars.length;
  // A begun candle counts as a whole one: 100 minutes on screen are 2 candles of an hour. `bars`
  // must not be empty; `drawPanel` draws nothing below two candles.
  return Math.ceil(Math.max(0, cutoff - bars[0].time) / (frame.minutes * 60_000));
}

/** The slow stochastic of each unit that shows it; `settings` are those of the units that have their own. */
export function drawChartStochastic(settings: () => Readonly<Record<string, StochasticSettings>>): SubPanel {
  return {
    id: 'chart-stochastic',
    overlay: stochasticOverlay,
    laneHeight: 105,
    settings,
    waiting: 'Stochastique · En attente de bougies clôturées',
    draw(lane) {
      const { frame, top } = lane;
      const { period, smoothK, smoothD } = settings()[frame.key] ?? stochasticDefaults;
      const y = (value: number) => top + 24 + (73 * (100 - value)) / 100;
      for (const level of [20, 80]) lane.guide(String(level), y(level), guide);
      // Each smoothing needs its length less one beyond the period, hence the `warmUp - 2` in the
      // summary: 14/3/3 gives 20 here and asks for 18 candles.
      const warmUp = period + smoothK + smoothD;
      const limit = Math.min(20_000, Math.max(1000, spannedCandles(lane) + warmUp));
      const values = lane.read(readStochastic, limit, period, smoothK, smoothD);
      const k = values.map(value => value?.k);
      const d = values.map(value => value?.d);
      lane.curve(k, y, '#69cfff', 1.6);
      lane.curve(d, y, '#ffc778', 1.6, [4, 2]);

      const last = values.at(-1);
      const parts = [
        frame.label,
        `Stochastique ${period}/${smoothK}/${smoothD}`,
        `%K ${decimal(last?.k)} / %D ${decimal(last?.d)}`,
        last?.d === undefined && `amorçage : ${warmUp - 2} bougies minimum`,
      ];
      const summary = parts.filter(Boolean).join(' · ');
      writeSummary(lane, summary);
      return summary;
    },
    title: () => [
      'Stochastique lent · cyan : %K · orange pointillé : %D · repères 20/80 · calcul sur bougies clôturées',
    ],
  };
}
