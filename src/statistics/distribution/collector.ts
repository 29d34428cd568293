/** Above zero or below it. */
export type Side = 'bull' | 'bear';

/** Both sides, in the order in which they are shown. */
export const sides: readonly Side[] = ['bull', 'bear'];

/** A signed value with the label under which it is listed among the extremes. */
export interface VariationSample {
  date?: string;
  value: number;
}

/** The values of one side, in pieces of a fixed size: adding one never copies the others. */
export interface CollectedSide {
  chunks: Float64Array[];
  count: number;
  /** The five most extreme, the strongest first. */
  extremes: VariationSample[];
}

/** What a collector has been given. Zero always lies between `min` and `max`. */
export interface CollectedVariations {
  min: number;
  max: number;
  neutral: number;
  sides: Record<Side, CollectedSide>;
  chunkSize: number;
}

const chunkSize = 65_536;
const keptExtremes = 5;

/** Gathers any number of signed values. A label is only asked for when its value is among the extremes. */
export function createDistributionCollector() {
  const side = (): CollectedSide => ({ chunks: [], count: 0, extremes: [] });
  const data: CollectedVariations = {
    min: 0,
    max: 0,
    neutral: 0,
    sides: { bull: side(), bear: side() },
    chunkSize,
  };
  return {
    add(value: number, getDate: () => string | undefined): void {
      if (!Number.isFinite(value)) return;
      if (value === 0) {
        data.neutral++;
        return;
      }
      if (value < data.min) data.min = value;
      if (value > data.max) data.max = value;
      const own = value > 0 ? data.sides.bull : data.sides.bear;
      const { chunks, extremes } = own;
      const place = own.count++ % chunkSize;
      if (!place) chunks.push(new Float64Array(chunkSize));
      chunks[chunks.length - 1][place] = value;
      if (extremes.length === keptExtremes && Math.abs(value) <= Math.abs(extremes[keptExtremes - 1].value))
        return;
      extremes.push({ date: getDate(), value });
      extremes.sort((a, b) => Math.abs(b.value) - Math.abs(a.value)).splice(keptExtremes);
    },
    data: () => data,
  };
}
