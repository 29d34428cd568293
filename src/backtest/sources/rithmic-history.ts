/*
 * Builds the minute history of one contract month in two steps. The connection is read first,
 * block by block, into columns; these then go with the user's files to a merge that fills what
 * they lack. A missing connection or a failed block becomes a notice instead of an error, so the
 * files can still supply the history. An abort does end the load.
 */
import { calendarDay } from '../../market-time/time/clock';
import { backtestThread } from '../thread/client';
import type { SourceBar } from '../types';
import { SourceColumns } from './columns';
import type { ExpiryFiles, MergedExpiry } from './expiry-merge';
import type { Expiry } from './rithmic-expiry';

/** What a test needs of the Rithmic connection. */
export interface MinuteConnection {
  connected: boolean;
  bars(symbol: string, start: number, end: number, signal: AbortSignal): Promise<readonly SourceBar[]>;
}

/** Which history is wanted, and from where. */
export interface RithmicRequest extends Omit<ExpiryFiles, 'contract'> {
  connection?: MinuteConnection;
  expiry: Expiry;
  signal: AbortSignal;
  progress(text: string): void;
}

/** The history of a contract month, which may have no bar at all. */
export interface RithmicHistory extends MergedExpiry {
  instrument: Expiry['root'];
  contract: string;
}

const blockLength = 5 * calendarDay;

async function readRelay({ connection, expiry, start, end, signal, progress }: RithmicRequest) {
  const bars = SourceColumns.empty('bars');
  if (!connection?.connected) return { bars, notices: ['Relais Rithmic déconnecté.'] };
  // Rounded up, so ten days and 40 minutes make three blocks, the last one cut to 40 minutes by
  // the `Math.min` below.
  const total = Math.ceil((end - start) / blockLength);
  let failures = 0;
  for (let block = 0; block < total; block++) {
    signal.throwIfAborted();
    progress(`Rithmic 1 min · bloc ${block + 1}/${total}`);
    const from = start + block * blockLength;
    // A failed request yields undefined, which counts as a failure below, unless the signal was
    // aborted: then the catch throws and the whole load stops. An empty answer is no failure.
    const minutes = await connection
      .bars(expiry.symbol, from, Math.min(end, from + blockLength), signal)
      .catch(() => signal.throwIfAborted());
    if (!minutes) failures++;
    else for (const { time, o, h, l, c, v } of minutes) bars.add(time, o, h, l, c, v);
  }
  return { bars, notices: failures ? [`Rithmic indisponible pour ${failures} bloc(s).`] : [] };
}

/** The minutes of one contract month: those of Rithmic, completed from the trader's files in a thread. */
export async function loadRithmicBacktest(
  request: RithmicRequest,
  merge = backtestThread.mergeExpiry,
): Promise<RithmicHistory> {
  const { expiry, start, end, reportStart, firstRate, ticks, zone, signal, progress } = request;
  const { contract, root } = expiry;
  const relay = await readRelay(request);
  const files = { contract, start, end, reportStart, firstRate, ticks: [...ticks], zone };
  const merged = await merge(relay.bars, files, signal, progress);
  // Must follow the spread, which would otherwise replace the joined notices with those of the
  // merge alone.
  return { ...merged, notices: [...relay.notices, ...merged.notices], instrument: root, contract };
}
