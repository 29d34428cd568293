import type { BiasVerdicts } from '../bias/verdicts';
import type { BacktestConfig } from '../run/types';
import type { SourceColumns } from '../sources/columns';

/** What a run has read of the bias, and over which bars and settings. */
export interface KeptVerdicts extends BiasVerdicts {
  key: string;
}

/** A number that changes with any price, time or volume. */
function fingerprint({ packed: { chunks, length } }: SourceColumns): string {
  let hash = length;
  for (const { buffer } of chunks)
    for (const part of new Int32Array(buffer)) hash = (Math.imul(hash, 31) + part) | 0;
  return `${length}:${hash}`;
}

/** What the verdicts of a run depend on: stops, targets and sizes aren't among it. */
export function verdictKey(bars: SourceColumns, config: BacktestConfig): string {
  const { start, end, resolution, instrument, tickSize, side } = config;
  const { biasStrengths, biasFrames, marketBiasWeights, biasSelection, biasEntryEnabled } = config;
  return JSON.stringify([
    fingerprint(bars),
    [...bars.packed.breaks],
    bars.packed.contracts,
    ...[start, end, resolution, instrument, tickSize, side],
    ...[biasStrengths, biasFrames, marketBiasWeights, biasSelection, biasEntryEnabled],
  ]);
}

/** The memory of the verdicts, which moves between the threads. */
export const verdictBuffers = (kept?: BiasVerdicts): ArrayBuffer[] =>
  kept ? [kept.signals.buffer, kept.entries.buffer] : [];
