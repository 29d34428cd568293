import type { ReplayStream } from '../data/types';

/** The loading of a replay's remaining bars while it plays. */
export interface StreamLoad {
  readonly loading: boolean;
  readonly error?: string;
  /** Reads block after block until the end or a failure; after a failure it goes on. */
  load(): Promise<void>;
  expectsMore(): boolean;
  /** Late blocks are then told to nobody. */
  abort(): void;
}

/** `changed` hears of the start, of each block and of the end. */
export function createStreamLoad(buffer: ReplayStream, changed: () => void): StreamLoad {
  const control = new AbortController();
  const { signal } = control;
  const stream = {
    loading: false,
    error: undefined as string | undefined,
    async load(): Promise<void> {
      if (stream.loading || buffer.done) return;
      stream.loading = true;
      stream.error = undefined;
      try {
        while (!buffer.done && !signal.aborted) {
          changed();
          await buffer.next(signal);
        }
      } catch (error) {
        stream.error = error instanceof Error ? error.message : String(error);
      }
      stream.loading = false;
      if (!signal.aborted) changed();
    },
    expectsMore: () => !buffer.done && stream.error === undefined,
    abort: () => control.abort(),
  };
  return stream;
}
