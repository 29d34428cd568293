/*
 * Reads the bias signals of one range in a thread of its own: a message brings the packed bars,
 * the config and the range, and shares of progress go back, then the signals or a failure text.
 */
import type { ThreadReply } from '../../shell/run-in-thread';
import { readBiasSignals } from '../bias/read-signals';
import type { BarRange } from '../bias/verdicts';
import type { BacktestConfig } from '../run/types';
import { type PackedBars, SourceColumns } from '../sources/columns';

/** The signals that one thread reads. */
export interface SignalJob {
  packed: PackedBars;
  config: BacktestConfig;
  range: BarRange;
}

/**
 * Buffers in the transfer list move instead of being copied and can't be read here afterwards.
 */
const post = (reply: ThreadReply, transfer: Transferable[] = []) => postMessage(reply, { transfer });

addEventListener('message', ({ data: { packed, config, range } }: MessageEvent<SignalJob>) => {
  const progress = (index: number, total: number) => post({ progress: index / total });
  readBiasSignals(new SourceColumns(packed), config, range, { progress }).then(
    result => post({ result }, [result.buffer]),
    // A failure of the browser or of this program isn't in French.
    (error: Error) => post({ failure: error.name === 'Error' ? error.message : '' }),
  );
});
