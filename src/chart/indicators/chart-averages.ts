import { firstBarFrom } from '../../market-time/candles/bars';
import { type AveragePair, runningEma, smaDefinitions } from '../../market-time/indicators/averages';
import { runningMean } from '../../market-time/indicators/means';
import { lastEnded } from '../../market-time/time/clock';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, BarSeries } from '../../market-time/types';
import type { OverlayChoice } from '../types';

/** Simple or exponential; also the names of the two overlays. */
export type AverageFamily = AveragePair['kind'];

/** A moving average on the chart, drawn as steps. */
export interface AverageLine {
  label: string;
  /** Short text of the price axis. */
  tag: string;
  color: string;
  dash?: readonly number[];
  /** One value for each displayed candle. */
  points: (number | null)[];
  /** The last value. */
  price: number;
  period: number;
  family: AverageFamily;
  averageKey: string;
}

type AverageSeries = Pick<BarSeries, 'closed' | 'current'> & { revision?: number };

/** In the order of the definitions. */
const colors = ['#f399ce', '#ffdf76', '#ffb87d', '#f68946', '#90d6f6', '#f07e90', '#ff596b', '#de9ca6'];
const emaDash = [4, 3];

/** What names one average among those of all units. */
export function chartAverageKey(frame: string, family: string, period: number, field = 'c'): string {
  return [frame, family, period, field].join(':');
}

/**
 * The averages of all units that show them. `spokenPeriods` leaves only averages of the close with one of its periods.
 */
export function chartAverages(
  bars: readonly Bar[],
  series: ReadonlyMap<string, AverageSeries> | undefined,
  selection: Readonly<OverlayChoice>,
  chartKey: string,
  spokenPeriods?: Readonly<Partial<Record<AverageFamily, ReadonlySet<number>>>>,
): AverageLine[] {
  if (!bars.length || !series) return [];
  const times = bars.map(bar => bar.time);
  return indicatorFrames.flatMap(frame => {
    const families = (selection[frame.key] ?? []).filter(isFamily);
    const source = series.get(frame.key);
    if (!families.length || !source?.closed.length) return [];

    const places =
      frame.key === chartKey ? placesAtOpen(bars, source) : lastEnded(frame, source.closed, times);
    const unit = frame.key === 'tick' ? '100t' : frame.label.replace(' min', 'm').replace(' ', '');
    return families.flatMap(family => {
      const averages = familyAverages(family, source);
      return smaDefinitions.flatMap(([period, field, label], index): AverageLine[] => {
        if (spokenPeriods && !(field === 'c' && spokenPeriods[family]?.has(period))) return [];
        const values = averages[index];
        const points = places.map(place => (Number.isFinite(values[place]) ? values[place] : null));
        const price = points.findLast(point => point !== null);
        if (price == null) return [];
        const short = label.replace(/ (.).*/, '$1');
        return [
          {
            label: `${family} ${label} · ${frame.label}`,
            tag: `${family}${short} ${unit}`,
            color: colors[index],
            ...(family === 'EMA' && { dash: emaDash }),
            points,
            price,
            period,
            family,
            averageKey: chartAverageKey(frame.key, family, period, field),
          },
        ];
      });
    });
  });
}

const isFamily = (kind: string): kind is AverageFamily => kind === 'SMA' || kind === 'EMA';

/**
 * On its own unit a candle shows the average that was known when it opened: that of the closed candle before it. A
 * candle from elsewhere shows none.
 */
function placesAtOpen(bars: readonly Bar[], { closed, current }: AverageSeries): number[] {
  let place = firstBarFrom(closed, bars[0].time);
  return bars.map(bar => {
    while (place < closed.length && closed[place].time < bar.time) place++;
    // Two 100-tick candles can start in the same millisecond.
    while (closed[place] !== bar && closed[place + 1]?.time === bar.time) place++;
    const isKnown = closed[place]?.time === bar.time || current?.time === bar.time;
    return isKnown ? place - 1 : -1;
  });
}

/** The eight averages of a list of closed candles. They grow with it: one more candle costs no new reading of all. */
interface GrowingAverages {
  /** Take one price after the other. */
  next: ((price: number) => number | undefined)[];
  /** One value a candle, not a number before the first: lists of mere numbers are the cheap ones. */
  values: number[][];
  first: Bar;
  last: Bar;
  revision?: number;
}

const known = {
  SMA: new WeakMap<readonly Bar[], GrowingAverages>(),
  EMA: new WeakMap<readonly Bar[], GrowingAverages>(),
};
const running = { SMA: runningMean, EMA: runningEma };

function familyAverages(family: AverageFamily, { closed, revision }: AverageSeries): number[][] {
  let averages = known[family].get(closed);
  if (!averages || !continues(averages, closed, revision)) {
    const next = smaDefinitions.map(([length]) => running[family](length));
    averages = { next, values: next.map(() => []), first: closed[0], last: closed[0] };
    known[family].set(closed, averages);
  }
  const { next, values } = averages;
  smaDefinitions.forEach(([, field], index) => {
    for (let i = values[index].length; i < closed.length; i++)
      values[index].push(next[index](closed[i][field]) ?? Number.NaN);
  });
  averages.last = closed[closed.length - 1];
  averages.revision = revision;
  return values;
}

/** Whether a list is unchanged or has only been added to. */
function continues({ values, first, last, revision }: GrowingAverages, closed: readonly Bar[], now?: number) {
  const count = values[0].length;
  if (closed[0] !== first || closed[count - 1] !== last) return false;
  return closed.length > count || revision === now;
}
