import { number } from '../../shell/formats';
import { chartChoice, visualCue } from '../analysis/visual-cues';
import { perfectAveragePeriods } from '../readings/extremes';
import type { ChartChoice, CueAverage, JournalRow, VisualCue } from '../types';

const families = ['SMA', 'EMA'] as const;

/** The lengths that are wanted of each family of averages. */
export type AverageLengths = Partial<Record<CueAverage['family'], readonly number[]>>;

/** Bars from which the chart draws an average. */
const drawnBars = 400;

const readAverage = (distance: { sma?: { level: number }; ema?: { level: number } }, family: string) =>
  (family === 'SMA' ? distance.sma : distance.ema)?.level;

/** Those of the wanted averages that a unit has. */
export function unitAverages({ extremes }: JournalRow, lengths: AverageLengths): CueAverage[] {
  return (extremes?.distances ?? []).flatMap(distance =>
    families.flatMap(family => {
      const { length } = distance;
      const price = readAverage(distance, family);
      return price !== undefined && lengths[family]?.includes(length) ? [{ family, length, price }] : [];
    }),
  );
}

/** Shows some averages of a unit; nothing where it has none of them. */
export function averageCue(row: JournalRow, lengths: AverageLengths): VisualCue | undefined {
  const averages = unitAverages(row, lengths);
  if (!averages.length || !row.averageSource) return undefined;
  const { closed, current } = row.averageSource;
  const title = averages.map(({ family, length, price }) => `${family} ${length} · ${number(price)}`);
  return visualCue(row, title.join(' | '), {
    averages,
    source: { closed: closed.slice(-drawnBars), current },
    fitLevels: true,
  });
}

/** 1 where the price and the averages of a family fall from each to the next, -1 where they rise. */
function stackedSide(row: JournalRow, family: CueAverage['family']): number | undefined {
  const averages = unitAverages(row, { [family]: perfectAveragePeriods });
  if (averages.length < perfectAveragePeriods.length) return undefined;
  const prices = [row.reference!, ...averages.map(({ price }) => price)];
  return [1, -1].find(side =>
    prices.every((price, index) => index === 0 || (prices[index - 1] - price) * side > 0),
  );
}

/** The price and its averages in perfect order, as an argument for a side. */
export function perfectAverageChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row || !Number.isFinite(row.reference)) return [];
  const sides = families.map(family => ({ family, side: stackedSide(row, family) }));
  return [1, -1].flatMap(side => {
    const aligned = sides.filter(stack => stack.side === side).map(({ family }) => family);
    if (!aligned.length) return [];
    const names = aligned.join(' et ');
    const chain = ['Prix', ...perfectAveragePeriods].join(side > 0 ? ' > ' : ' < ');
    const title = `Alignement parfait ${names} · ${chain}`;
    const cue = averageCue(row, Object.fromEntries(aligned.map(family => [family, perfectAveragePeriods])));
    const order = side > 0 ? 'du plus haut au plus bas' : 'du plus bas au plus haut';
    return [
      {
        ...chartChoice(`perfect-averages:${side}`, title, cue && { ...cue, title }, side),
        speech: `Alignement parfait des ${names}. Le prix et les moyennes dix, vingt, trente-cinq, cinquante et deux cents sont classés ${order}.`,
      },
    ];
  });
}
