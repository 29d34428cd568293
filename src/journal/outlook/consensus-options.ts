import { frames } from '../../market-time/time/frames';
import type { Bar, Frame } from '../../market-time/types';
import type { JournalRow, JournalSource } from '../types';
import { causalConsensusSource } from './causal-source';
import type { CausalSource, ConsensusTimeframe } from './types';

/** The units that a trader may add to the consensus. */
const fixedConsensusFrames: readonly Frame[] = frames.filter(({ unit }) => unit !== undefined);
const optionalFrames: readonly Frame[] = [
  ...fixedConsensusFrames,
  ...frames.filter(({ unit }) => unit === undefined),
];

/** The units whose candles are verified before they are read. */
export const verifiedConsensusMinuteKeys: ReadonlySet<string> = new Set(['1m', '5m', '15m', '30m']);

/** The fixed unit that a sliding one stands for. */
export const fixedConsensusKey = (key: string): string => key.replace(/^last-(?=(30m|1h|2h|4h)$)/, '');

/** A series that a broker gives itself, unless it was made of minutes. */
export type NativeSource = JournalSource & { fromMinutes?: boolean };

export interface OptionalUnitReaders {
  sourceFor(key: string): JournalSource | undefined;
  nativeSourceFor?(key: string): NativeSource | undefined;
  readUnit(key: string, source: CausalSource): JournalRow | undefined;
  /** Reads the closed bars of 100 trades. */
  readTicks(key: string, closed: readonly Bar[]): JournalRow | undefined;
  now: number;
  /** Whether the forming bar may be read. */
  live: boolean;
  replay: boolean;
}

function optionalDirection(frame: Frame, readers: OptionalUnitReaders): number | undefined {
  const { key } = frame;
  const { sourceFor, nativeSourceFor, readUnit, readTicks, now, live, replay } = readers;
  const isTick = key === 'tick';
  if (!Number.isFinite(now) || (isTick && replay)) return undefined;
  function read(source: JournalSource | undefined): number | undefined {
    const known = causalConsensusSource(source, frame, now, live);
    if (!known) return undefined;
    const direction = (isTick ? readTicks(key, known.closed) : readUnit(key, known))?.direction;
    return direction === 0 || Math.abs(direction!) === 1 ? direction : undefined;
  }
  const direction = read(sourceFor(key));
  if (direction !== undefined) return direction;
  const native = nativeSourceFor?.(key);
  return native?.fromMinutes ? undefined : read(native);
}

/** The units that the trader added and the consensus lacks; one that can't be read has no direction. */
export function optionalJournalConsensusTimeframes(
  chosen: Iterable<string>,
  primary: readonly ConsensusTimeframe[],
  readers: OptionalUnitReaders,
): readonly ConsensusTimeframe[] {
  const wanted = new Set(chosen);
  const shown = new Set(primary.map(({ key }) => fixedConsensusKey(key)));
  return optionalFrames
    .filter(({ key }) => wanted.has(key) && !shown.has(key))
    .map(frame => ({ key: frame.key, label: frame.label, direction: optionalDirection(frame, readers) }));
}

/** The units of the consensus and those that the trader added, read at the same moment. */
export function displayedJournalConsensusTimeframes(
  chosen: Iterable<string>,
  primary: readonly ConsensusTimeframe[],
  readers: OptionalUnitReaders,
): { timeframes: readonly ConsensusTimeframe[]; optionalTimeframes: readonly ConsensusTimeframe[] } {
  return {
    timeframes: primary,
    optionalTimeframes: optionalJournalConsensusTimeframes(chosen, primary, readers),
  };
}
