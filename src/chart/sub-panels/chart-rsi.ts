/*
 * Draws the RSI of several units over one another in a single lane, told apart by colour. Each
 * call of `draw` adds one curve and answers its words; `title` then colours those words by their
 * position, so the summaries must come in the order in which the units were drawn.
 */
import { rsiSeries } from '../../market-time/indicators/oscillators';
import { fibLabel as decimal } from '../../shell/formats';
import { rsiOverlay } from '../indicators/chart-price-indicators';
import { closedStudy } from '../indicators/closed-study';
import type { GuideStyle, SubPanel } from './sub-panel';

const colors = ['#90c9ff', '#dbb3f8', '#9ce1b7', '#ffce85', '#f1a5be'];
const guide: GuideStyle = { color: '#51627c', labelColor: '#c2d2e5', dash: [3, 3], gap: 6 };
const height = 75;

const readRsi = closedStudy(bars => ({ bars, values: rsiSeries(bars) }));

/** The RSI of all units that show it, in one lane. */
export const drawChartRsi: SubPanel = {
  id: 'chart-rsi',
  overlay: rsiOverlay,
  laneHeight: height,
  shared: true,
  waiting: 'RSI 14 · Historique insuffisant',
  draw(lane) {
    const { frame, place, layout } = lane;
    // A shared lane begins at 0, so `top` is not added: 100 lies at 5, 70 at 24.2 and 0 at 69.
    const y = (value: number) => 5 + ((height - 11) * (100 - value)) / 100;
    if (place === 0) for (const level of [30, 70]) lane.guide(String(level), y(level), guide);
    const values = lane.read(readRsi, Math.max(250, layout.bars.length + 150));
    // A sixth unit would take the first colour again, here as in the title.
    lane.curve(values, y, colors[place % colors.length], 1.4);
    return `${frame.label} ${decimal(values.at(-1))}`;
  },
  title: summaries => [
    'RSI 14',
    ...summaries.map((summary, place) => {
      const label = document.createElement('span');
      label.style.color = colors[place % colors.length];
      label.textContent = ` ${summary}`;
      return label;
    }),
  ],
};
