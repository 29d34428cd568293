import {
  type CollectedSide,
  type CollectedVariations,
  createDistributionCollector,
  type Side,
  sides,
  type VariationSample,
} from './collector';

/** How the values of one side are spread. */
export interface SideDistribution {
  count: number;
  mean: number;
  median: number;
  mode: number;
  sd: number;
  /** The smoothed curve, from left to right. */
  density: [x: number, density: number][];
  /** One height for each bin of the whole range; together they enclose an area of 1. */
  bars: number[];
  extremes: VariationSample[];
}

/** The range of a histogram, in whole bins on either side of zero. */
interface Bins {
  lower: number;
  upper: number;
  width: number;
}

/** The distributions of both sides over the same bins. A side without values is absent. */
export interface VariationDistributionResult extends Bins {
  neutral: number;
  groups: Partial<Record<Side, SideDistribution>>;
  total: number;
}

const binsOfSpread = 22;
const cells = 200;

const clamp = (index: number, length: number) => Math.max(0, Math.min(length - 1, index));

function collect(samples: readonly VariationSample[]): CollectedVariations {
  const collector = createDistributionCollector();
  for (const { date, value } of samples) collector.add(value, () => date);
  return collector.data();
}

function sortedValues({ chunks, count }: CollectedSide, chunkSize: number): Float64Array {
  const values = new Float64Array(count);
  for (const [index, chunk] of chunks.entries())
    values.set(chunk.subarray(0, count - index * chunkSize), index * chunkSize);
  return values.sort();
}

function histogram(values: Float64Array, { lower, upper, width }: Bins): number[] {
  const counts = new Array<number>(Math.round((upper - lower) / width)).fill(0);
  const zero = Math.round(-lower / width);
  for (const value of values) counts[clamp(zero + Math.floor(value / width), counts.length)]++;
  return counts.map(count => count / (values.length * width));
}

/** A Gaussian kernel over cells instead of values: its cost doesn't grow with their number. */
function kernelDensity(values: Float64Array, sd: number, bins: Bins): SideDistribution['density'] {
  const bandwidth = Math.max(bins.width / 4, 1.06 * sd * values.length ** -0.2);
  const step = (bins.upper - bins.lower) / cells;
  const weights = new Array<number>(cells).fill(0);
  for (const value of values) weights[clamp(Math.floor((value - bins.lower) / step), cells)]++;
  const scale = values.length * bandwidth * Math.sqrt(2 * Math.PI);
  return weights.map((_, cell) => {
    const sum = weights.reduce(
      (total, weight, other) => total + weight * Math.exp(-0.5 * (((cell - other) * step) / bandwidth) ** 2),
      0,
    );
    return [bins.lower + (cell + 0.5) * step, sum / scale];
  });
}

function sideDistribution(data: CollectedVariations, side: Side, bins: Bins): SideDistribution {
  const { count, extremes } = data.sides[side];
  const values = sortedValues(data.sides[side], data.chunkSize);
  const mean = values.reduce((sum, value) => sum + value, 0) / count;
  const sd = Math.sqrt(values.reduce((sum, value) => sum + (value - mean) ** 2, 0) / count);
  const median = (values[Math.floor((count - 1) / 2)] + values[Math.floor(count / 2)]) / 2;
  const density = kernelDensity(values, sd, bins);
  const [mode] = density
    .filter(([x]) => (side === 'bull' ? x > 0 : x < 0))
    .reduce((best, cell) => (cell[1] > best[1] ? cell : best));
  return { count, mean, median, mode, sd, density, bars: histogram(values, bins), extremes };
}

/** The distributions of the rising and the falling values. Zeros belong to neither side. */
export function variationDistribution(
  samples: readonly VariationSample[] | CollectedVariations,
): VariationDistributionResult {
  const data = 'sides' in samples ? samples : collect(samples);
  const { min, max, neutral } = data;
  const width = (max - min || 2) / binsOfSpread;
  const bins = {
    lower: width * Math.min(-1, Math.floor(min / width)),
    upper: width * Math.max(1, Math.ceil(max / width)),
    width,
  };
  const groups: VariationDistributionResult['groups'] = {};
  for (const side of sides) if (data.sides[side].count) groups[side] = sideDistribution(data, side, bins);
  return { ...bins, neutral, groups, total: neutral + data.sides.bull.count + data.sides.bear.count };
}
