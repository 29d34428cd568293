import { keepNewest } from '../archive/bounded-map';
import type { ArchiveSnapshot } from '../archive/snapshot';
import { type RecognitionFrame, recognitionFrame } from './frame';

const keptFrames = 2;

/** The frame of a unit and phase, for searches and audits alike. A build isn't shared: its caller may cancel it. */
export async function cachedFrame(
  { data, recognitionFrames }: Pick<ArchiveSnapshot, 'data' | 'recognitionFrames'>,
  minutes: number,
  phase: number,
  pause: (fraction: number) => Promise<void>,
): Promise<RecognitionFrame> {
  const key = `${minutes}/${phase}`;
  const known = recognitionFrames.get(key);
  if (known) return known;
  const frame = await recognitionFrame(data, minutes, phase, pause);
  keepNewest(recognitionFrames, key, frame, keptFrames);
  return frame;
}
