import { minute } from '../../market-time/time/clock';
import { allowedFrames } from '../search/frame';
import { dayMinutes, fewestCandles, gridPhase, mostCandles } from '../search/shape';
import type { RecognitionSnapshot } from '../search/types';
import type { RecognitionFileReading } from './collector';
import { normalizeRecognitionRecord } from './record';
import type { RecognitionZone } from './stamps';

/** What is stored of a read file: never the file itself. */
export interface RecognitionFileReference extends RecognitionFileReading {
  schema: 1;
  name: string;
  /** In bytes. */
  size: number;
  zone: RecognitionZone;
}

/** A stored reference, checked again: nothing when it doesn't hold together, a failure for a bad candle. */
export function restoreRecognitionFileReference(saved: unknown): RecognitionFileReference | undefined {
  const stored = saved as RecognitionFileReference | undefined;
  if (stored?.schema !== 1 || typeof stored.name !== 'string') return undefined;
  if (!allowedFrames.includes(stored.minutes) || !Array.isArray(stored.bars)) return undefined;
  if (stored.bars.length < fewestCandles || stored.bars.length > mostCandles) return undefined;
  const bars = stored.bars.map((bar, index) => normalizeRecognitionRecord({ ...bar }, index));
  const { totalBars, start, end } = stored;
  const holdsTogether =
    bars.every(({ time }, index) => !index || time > bars[index - 1].time) &&
    Number.isSafeInteger(totalBars) &&
    totalBars >= bars.length &&
    Number.isFinite(start) &&
    start <= bars[0].time &&
    end === bars[bars.length - 1].time;
  return holdsTogether ? { ...stored, bars } : undefined;
}

/** The shape of a file's last candles, all of them complete; a length of 0 takes all that were kept. */
export function importedRecognitionSnapshot(
  imported: Pick<RecognitionFileReference, 'bars' | 'minutes'>,
  minutes = imported.minutes,
  length = 0,
): RecognitionSnapshot {
  const pattern = imported.bars.slice(-(length || mostCandles));
  if (pattern.length < fewestCandles) throw new Error('Au moins 12 bougies requises.');
  return {
    pattern,
    minutes,
    frameKey: minutes === dayMinutes ? '1d' : `${minutes}m`,
    partialMinutes: 0,
    asOf: pattern[pattern.length - 1].time + minutes * minute,
    phase: gridPhase(pattern[0].time, minutes),
  };
}
