/*
 * Draws a lane for a unit's ADX, with the two DI lines where its settings ask for them.
 * `lane.read` answers one value for each candle on screen, and the curves and the summary share
 * that list. The summary is painted into the lane and also returned, since the panel joins the
 * words of its lanes into the canvas's aria-label.
 */
import { fibLabel as decimal } from '../../shell/formats';
import { type AdxSettings, usualAdx } from '../controls/chart-period-settings';
import { adxOverlay, adxSeries } from '../indicators/adx';
import { closedStudy } from '../indicators/closed-study';
import { type GuideStyle, type SubPanel, writeSummary } from './sub-panel';

const guide: GuideStyle = { color: '#45556e', labelColor: '#aabed8', dash: [3, 4] };
const dash = [4, 2];

const readAdx = closedStudy((bars, period: number) => ({ bars, values: adxSeries(bars, period) }));

/** The ADX of each unit that shows it; `settings` are those of the units that have their own. */
export function drawChartADX(settings: () => Readonly<Record<string, AdxSettings>>): SubPanel {
  return {
    id: 'chart-adx',
    overlay: adxOverlay,
    laneHeight: 105,
    settings,
    waiting: 'ADX · En attente de bougies clôturées',
    draw(lane) {
      const { frame, top, layout } = lane;
      const { period, showDI } = settings()[frame.key] ?? usualAdx;
      // The value 100 lies at top + 24, which leaves room for the summary, and 0 at top + 97 of
      // the 105 pixels.
      const y = (value: number) => top + 24 + (73 * (100 - value)) / 100;
      // So near each other, their labels must part.
      lane.guide('25', y(25), { ...guide, shift: -3 });
      // The two levels are only 3.65 pixels apart; the shifts bring their labels to 10.65.
      lane.guide('20', y(20), { ...guide, shift: 4 });
      // Ten periods of run-up and twenty candles of the unit for each on screen: period 14 under
      // 200 candles reads 140 + 4000 = 4140.
      const limit = Math.min(20_000, Math.max(1000, 10 * period + 20 * layout.bars.length));
      const values = lane.read(readAdx, limit, period);
      if (showDI) {
        const plus = values.map(value => value?.plusDI);
        const minus = values.map(value => value?.minusDI);
        lane.curve(plus, y, '#76ddb0', 1.2, dash);
        lane.curve(minus, y, '#ff8f9c', 1.2, dash);
      }
      const adx = values.map(value => value?.adx);
      lane.curve(adx, y, '#ffd875', 1.8);

      const last = values.at(-1);
      const parts = [
        frame.label,
        `ADX ${period} ${decimal(last?.adx)}`,
        showDI && `+DI ${decimal(last?.plusDI)} / −DI ${decimal(last?.minusDI)}`,
        last?.adx === undefined && `amorçage : ${2 * period} bougies minimum`,
      ];
      // `writeSummary` breaks rows at this same separator, so the two must agree.
      const summary = parts.filter(Boolean).join(' · ');
      writeSummary(lane, summary);
      return summary;
    },
    title: () => [
      'ADX de Wilder · or : force de tendance · vert : +DI · rouge : −DI · repères 20/25 indicatifs',
    ],
  };
}
