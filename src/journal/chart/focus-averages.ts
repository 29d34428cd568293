import { type AverageFamily, chartAverageKey, chartAverages } from '../../chart/indicators/chart-averages';
import { highlight } from '../../chart/layers/figures';
import { chartRegressions } from '../../chart/layers/regressions';
import { drawProjected, drawSegments, type Segment } from '../../chart/layers/segments';
import type { Surface } from '../../chart/types';
import type { Bar, Frame } from '../../market-time/types';
import type { CueAverage, VisualCue } from '../types';
import { drawLevel } from './focus-lines';

const colors: Readonly<Record<AverageFamily, string>> = { SMA: '#ffd776', EMA: '#c7adff' };
const emaDash = [4, 3];
const averageName = /^([SE]MA)\s+(\d+)(?:\s+(high|close|low))?$/i;

/** The label of a spoken average on the price axis. */
export interface AverageMarker {
  tag: string;
  price: number;
  color: string;
}

/** The averages that a cue names: those of its lines first, as they were spoken. */
function namedAverages(cue: VisualCue, from: number, until: number) {
  const { lines = [], averages = [] } = cue;
  const named = lines.flatMap(({ label = '', price, color, time = from, end = until }) => {
    const [, family, length, field = 'close'] = averageName.exec(label.trim()) ?? [];
    if (!family || time > until || end < from) return [];
    const average = { family: family.toUpperCase() as AverageFamily, length: Number(length), price };
    return [{ ...average, color, field: field[0].toLowerCase() }];
  });
  return [...named, ...averages.map(average => ({ ...average, color: undefined, field: 'c' }))];
}

/** The labels of all averages that some cues name, by the key of the average; nothing later than `until` counts. */
export function chartAudioAverageMarkers(
  cues: readonly VisualCue[],
  bars: readonly Bar[],
  chartFrame: Pick<Frame, 'key' | 'label'>,
  until: number,
): Map<string, AverageMarker> {
  const markers = new Map<string, AverageMarker>();
  if (!bars.length) return markers;
  for (const cue of cues) {
    const { frame = chartFrame.key, unit = chartFrame.label } = cue;
    const word = frame === 'tick' ? '100t' : unit.replace(' min', 'm');
    for (const { family, length, price, color, field } of namedAverages(cue, bars[0].time, until)) {
      const key = chartAverageKey(frame, family, length, field);
      if (!(length >= 1) || !Number.isFinite(price) || markers.has(key)) continue;
      const letter = length === 200 || field !== 'c' ? field.toUpperCase() : '';
      const tag = `${family} ${length}${letter}${word && ` · ${word}`}`;
      markers.set(key, { tag, price, color: color ?? colors[family] });
    }
  }
  return markers;
}

function averageCurve(points: readonly (number | null)[]): Segment[] {
  return points.flatMap((price, index): Segment[] => {
    const before = points[index - 1];
    return price === null || before == null ? [] : [[index - 1, before, index, price]];
  });
}

/** The averages of a cue as curves over the candles, each with its last value as a level. */
export function drawAverages(surface: Surface, cue: VisualCue, frame: Frame, chartKey: string): void {
  const { averages = [], source } = cue;
  if (!averages.length) return;
  const { bars, left, x } = surface;
  const lengths = (family: AverageFamily) =>
    new Set(averages.filter(average => average.family === family).map(({ length }) => length));
  const periods = { SMA: lengths('SMA'), EMA: lengths('EMA') };
  // The very list: its averages are known by it, and nobody changes it.
  const closed = (source?.closed ?? []) as Bar[];
  const series = new Map([[frame.key, { closed, current: source?.current }]]);
  const curves = chartAverages(bars, series, { [frame.key]: ['SMA', 'EMA'] }, chartKey, periods);
  const curveOf = ({ family, length }: CueAverage) =>
    curves.find(curve => curve.family === family && curve.period === length);

  for (const average of averages) {
    const { family, price } = average;
    const segments = averageCurve(curveOf(average)?.points ?? []);
    drawSegments(surface, segments, colors[family], family === 'EMA' ? emaDash : [], 2);
    drawLevel(surface, segments.length ? x(bars.length - 1) : left, price, colors[family]);
  }
}

/** The regression line of a cue's unit, led on over its forming candle. */
export function drawRegression(surface: Surface, cue: VisualCue, frame: Frame, chartKey: string): void {
  const { regression, current } = cue;
  if (!regression) return;
  const series = new Map([[frame.key, { closed: [...regression.bars], current }]]);
  for (const { segments } of chartRegressions(surface.bars, series, [frame.key], chartKey))
    drawProjected(surface, segments, highlight, [5, 3], 2);
}
