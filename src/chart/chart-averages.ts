import { type AveragePair, emaSeries, emaStep, smaDefinitions, smaSeries } from '../market-time/averages';
import { firstBarFrom } from '../market-time/bars';
import { lastEnded } from '../market-time/clock';
import { indicatorFrames } from '../market-time/frames';
import { mean } from '../market-time/means';
import type { Bar, BarSeries } from '../market-time/types';
import type { OverlayChoice } from './types';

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
        const points = places.map(place => averages[index][place] ?? null);
        const price = points.findLast(point => Number.isFinite(point));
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

type Values = (number | null)[];

/** The eight averages of a list of closed candles. They grow with it: one more candle costs no new reading of all. */
interface GrowingAverages {
  values: Values[];
  first: Bar;
  last: Bar;
  revision?: number;
}

const known = {
  SMA: new WeakMap<readonly Bar[], GrowingAverages>(),
  EMA: new WeakMap<readonly Bar[], GrowingAverages>(),
};
const averageSeries = { SMA: smaSeries, EMA: emaSeries };

function familyAverages(family: AverageFamily, { closed, revision }: AverageSeries): Values[] {
  let averages = known[family].get(closed);
  if (!averages || !continues(averages, closed, revision)) {
    const values = smaDefinitions.map(([length, field]) => averageSeries[family](closed, length, field));
    averages = { values, first: closed[0], last: closed[0] };
    known[family].set(closed, averages);
  }
  smaDefinitions.forEach(([length, field], index) => {
    const average = averages.values[index];
    for (let i = average.length; i < closed.length; i++) {
      const before = average[i - 1];
      if (i + 1 < length) average.push(null);
      else if (family === 'EMA' && before !== null) average.push(emaStep(before, closed[i][field], length));
      else average.push(mean(closed.slice(i + 1 - length, i + 1).map(bar => bar[field])));
    }
  });
  averages.last = closed[closed.length - 1];
  averages.revision = revision;
  return averages.values;
}

/** Whether a list is unchanged or has only been added to. */
function continues({ values, first, last, revision }: GrowingAverages, closed: readonly Bar[], now?: number) {
  const count = values[0].length;
  if (closed[0] !== first || closed[count - 1] !== last) return false;
  return closed.length > count || revision === now;
}
