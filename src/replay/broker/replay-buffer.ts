/*
 * Extends a running replay of seconds by reading one window per call of `next` and appending it to
 * the array of bars it was given. `end` marks how far the reading has come, and a single flight at
 * a time keeps blocks in order and free of overlap.
 */
import type { Bar, Span } from '../../market-time/types';
import type { ReplayStream } from '../data/types';
import { historyFrames } from './windows';

type ReadBlock = (from: number, to: number, signal: AbortSignal) => Promise<readonly Bar[]>;

/** Reads the rest of a replay of seconds into its bars, one block at a time. */
export class ReplayBuffer implements ReplayStream {
  end: number;
  error?: unknown;
  private readonly bars: Bar[];
  private readonly plannedEnd: number;
  private readonly read: ReadBlock;
  private flight?: { signal: AbortSignal; added: Promise<boolean> };

  constructor(bars: Bar[], rest: Span, read: ReadBlock) {
    this.bars = bars;
    this.end = rest.start;
    this.plannedEnd = rest.end;
    this.read = read;
  }

  get done(): boolean {
    return this.end >= this.plannedEnd;
  }

  get loading(): boolean {
    return this.flight !== undefined;
  }

  /** Callers share the read in flight, unless its own caller gave it up. */
  async next(signal: AbortSignal): Promise<boolean> {
    signal.throwIfAborted();
    // A read cancelled by its own caller would reject for everyone, so a later caller waits until
    // it has ended and then starts again under its own signal.
    if (this.flight?.signal.aborted) {
      await this.flight.added.catch(() => {});
      return this.next(signal);
    }
    if (this.done) return false;
    this.flight ??= {
      signal,
      added: this.append(signal).finally(() => {
        this.flight = undefined;
      }),
    };
    return this.flight.added;
  }

  private async append(signal: AbortSignal): Promise<boolean> {
    this.error = undefined;
    const to = Math.min(this.plannedEnd, this.end + historyFrames['1s'].window);
    try {
      const block = await this.read(this.end, to, signal);
      const held = this.bars.at(-1)?.time ?? -Infinity;
      // Only bars newer than the last one held are added, which keeps times rising without
      // duplicates.
      const later = block.filter(({ time }) => time > held);
      this.bars.push(...later);
      // Moves only after a successful read, so a failed block is asked for again by the next call.
      this.end = to;
      // False can also mean an empty block; `done` tells whether the range is over.
      return later.length > 0;
    } catch (error) {
      if (!signal.aborted) this.error = error;
      throw error;
    }
  }
}
