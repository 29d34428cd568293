import type { Span } from '../../../market-time/types';
import type { ThreadReply } from '../../../shell/run-in-thread';
import { findTradeRange, inspectTickFile } from './scans';
import { readReplayTicks, tickReplayOf } from './tick-bars';
import { indexBuffers } from './tick-index';
import type { TickProgress, TickSource, TickZone } from './types';

/** A reading of tick files that a thread of its own does. */
export type TickJob = { zone: TickZone } & (
  | { type: 'inspect'; file: File; range?: Span }
  | { type: 'range'; sources: TickSource[]; range: Span }
  | { type: 'replay'; sources: TickSource[]; range: Span; count: number }
);

/** What the thread answers: how far it is, then the result or a French text. */
export type TickReply = ThreadReply<unknown, Parameters<TickProgress>>;

/** Does a job and tells `post` of it. */
export async function answerTickJob(
  job: TickJob,
  post: (reply: TickReply, transfer?: Transferable[]) => void,
): Promise<void> {
  const progress: TickProgress = (...step) => post({ progress: step });
  const reading = { zone: job.zone, progress };
  try {
    if (job.type === 'inspect') {
      const result = await inspectTickFile(job.file, reading, job.range);
      return post({ result }, indexBuffers(result.index));
    }
    if (job.type === 'range') return post({ result: await findTradeRange(job.sources, job.range, reading) });
    const bars = await readReplayTicks(job.sources, job.range, reading);
    const result = tickReplayOf(bars, job.range.start, job.count);
    const { hours, offsets } = result.packed;
    const buffers = [...hours.values()].flatMap(({ prices, fractions }) => [prices.buffer, fractions.buffer]);
    post({ result }, [offsets.buffer, ...buffers]);
  } catch (error) {
    post({ failure: failureText(error) });
  }
}

/** The reader's own failures are plain errors in French; those of the browser speak English. */
export function failureText(error: unknown): string {
  if (error instanceof Error && error.name === 'Error') return error.message;
  return error instanceof RangeError
    ? 'Mémoire insuffisante pour cette plage. Choisis une durée plus courte.'
    : 'Le fichier ne peut plus être lu. Importe-le de nouveau.';
}
