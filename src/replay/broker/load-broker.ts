/*
 * Loads one replay from a broker's history. The request is checked and turned into a short list of
 * contracts, which are read in turn until one gives bars; that contract then gets the history
 * before its start, and all of it goes into one replay record. The execution bars come first
 * because they decide which contract is used. The minutes, seconds and days before the start
 * follow one after another, and a failure there becomes a notice instead of ending the load. When
 * seconds are streamed, only the opening bars are read here and a buffer fetches the rest later.
 */
import type { Contract } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import { historyLimit } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { messageOf } from '../../shell/net/failures';
import { finishReplay } from '../data/contexts';
import { isLongReplay, secondReplayLimit } from '../data/frames';
import type { EmptyReplay, ReplayBroker, ReplayData } from '../data/types';
import { brokerContexts, cashReplayCalendar } from './contexts';
import { brokerReplayNames, replayBrokerChoices, replayBrokerInstrument } from './instruments';
import { type LookbackReading, minutesBefore, secondsBefore } from './lookback';
import { ReplayBuffer } from './replay-buffer';
import type { BrokerReaders, HistoryFrame } from './types';
import { createWindowReader, historyFrames, isUnknownContract, type WindowReader } from './windows';

/** Which range is wanted from a broker. */
export interface BrokerReplayRequest extends BrokerReaders {
  source: ReplayBroker;
  instrument: string;
  start: number;
  minutes: number;
  /** Candles before the start. */
  count: number;
  /** Id of the only contract to try. */
  expiry?: string;
  /** Key of the unit that will be shown. */
  frame: string;
  resolution: HistoryFrame;
  /** A replay of seconds starts after its first bars, and reads the rest through its buffer. */
  progressive?: boolean;
  /** Leaves the days to be read when somebody looks at them. */
  deferDaily?: boolean;
  signal: AbortSignal;
  progress?(text: string): void;
}

/** One contract being read. */
interface Attempt {
  request: BrokerReplayRequest;
  contract: Contract;
  reader: WindowReader;
  /**
   * True only for seconds asked with `progressive`: the first block that has bars then ends the
   * reading.
   */
  streaming: boolean;
  /**
   * Lies on a period boundary and no later than the present.
   */
  end: number;
  say(step: string): void;
}

/**
 * A short first block lets a streamed replay begin early; the blocks after it take the full
 * window.
 */
const firstStreamedBlock = 5 * minute;

/**
 * Lists the contracts in the order in which they are tried. An `expiry` that matches neither
 * nearby contract leaves the list empty, so the load ends without a read and with nothing in
 * `tried`.
 */
function candidates({
  source,
  instrument,
  start,
  minutes,
  resolution,
  expiry,
}: BrokerReplayRequest): Contract[] {
  // The check looks at own keys only, so an inherited name such as "toString" is refused too.
  if (!Object.hasOwn(brokerReplayNames, source)) throw new Error('Source de Replay inconnue.');
  if (resolution === '1s' && source !== 'ibkr')
    throw new Error('La résolution de 1 s est réservée au Replay IBKR pour cette connexion.');
  if (resolution === '1s' && minutes > secondReplayLimit)
    throw new Error('Choisis une plage de 24 h ou moins pour le Replay IBKR en 1 s.');
  const record = replayBrokerInstrument(source, instrument);
  if (!record)
    throw new Error(`${instrument} · Instrument indisponible pour le Replay ${brokerReplayNames[source]}.`);
  // A stock has no expiry, so a requested one is ignored.
  if (record.secType === 'STK') return [record];
  // Each choice carries a wire symbol, which replaces the record's general name and is what the
  // relay is asked for.
  return replayBrokerChoices(source, instrument, start)
    .filter(({ id }) => !expiry || id === expiry)
    .map(({ id, wireSymbol }) => ({ ...record, id, name: wireSymbol! }));
}

/** The execution bars, and the time up to which they were read. */
async function readBlocks({ request, reader, streaming, end, say }: Attempt) {
  const { start, resolution, signal } = request;
  const { period, window, label } = historyFrames[resolution];
  const firstBlock = streaming ? firstStreamedBlock : window;
  // The bar in which the replay starts closes after it, and no history before the start has it.
  let cursor = Math.floor(start / period) * period;
  // Counts the first block, then the windows needed for what remains: 2.5 windows left over give 1
  // + 3 = 4 blocks.
  const total = 1 + Math.ceil(Math.max(0, end - cursor - firstBlock) / window);
  let bars: Bar[] = [];
  // A streamed reading passes over empty blocks, as when the market is closed at the start, and
  // stops at the first bars.
  for (let block = 1; cursor < end && !(streaming && bars.length); block++) {
    say(`Données de ${label} · Bloc ${block}/${total}…`);
    const to = Math.min(end, cursor + (block === 1 ? firstBlock : window));
    bars = bars.concat((await reader.readWindow(cursor, to, resolution, signal)).bars);
    cursor = to;
  }
  // The cursor tells the buffer where to go on, so no time between the two is skipped.
  return { bars, cursor };
}

/**
 * Adds the history before the start to execution bars that are known not to be empty.
 */
async function completeReplay(attempt: Attempt, bars: Bar[], cursor: number): Promise<ReplayData> {
  const { request, contract, reader, streaming, end, say } = attempt;
  const { source, start, count, frame, resolution, signal } = request;
  const equity = contract.secType === 'STK';
  const notices: string[] = [];
  const partly: LookbackReading['partly'] = (title, read) =>
    read().catch(error => {
      // A cancelled load must end here; without this line it would go on with a notice about the
      // cancellation.
      signal.throwIfAborted();
      notices.push(`${title} · ${messageOf(error)}`);
    });
  // Kept in the replay for later reads, so it takes the signal of each caller and not that of the
  // load.
  const readDailyBefore: ReplayData['readDailyBefore'] = (before, wanted, signal) =>
    request.readDaily({ source, symbol: contract.name, before, equity, wanted, signal });

  const reading = { reader, start, streaming, signal, say, partly };
  const minutes = await minutesBefore(reading);
  const seconds = resolution === '1s' ? await secondsBefore(reading, count, frame) : undefined;
  // A streamed replay leaves its days for later even when the request doesn't ask for that.
  const lazyCalendar = streaming || request.deferDaily === true;
  let days: readonly Bar[] = [];
  // Rithmic's days are made of minutes, which takes long: they are read only for a chart that shows them.
  if (!lazyCalendar && (source === 'ibkr' || ['1d', '1w', '1mo'].includes(frame)))
    await partly('Historique Daily partiel', async () => {
      say('Bougies journalières avant le départ…');
      // IBKR is asked for at least `historyLimit` days, whatever the count of candles.
      days = await readDailyBefore(start, source === 'ibkr' ? Math.max(count, historyLimit) : count, signal);
    });

  const regularHours = equity ? reader.regularHours : undefined;
  // The buffer reads through the same window reader as the load, and always in seconds.
  const readRest = async (from: number, to: number, signal: AbortSignal) =>
    (await reader.readWindow(from, to, '1s', signal)).bars;
  return finishReplay(
    {
      bars,
      contexts: brokerContexts({ minutes, seconds, days }, start, count, regularHours),
      contract,
      start,
      count,
      local: false,
      long: isLongReplay(start, end),
      provider: source,
      executionPeriod: historyFrames[resolution].period,
      plannedEnd: end,
      notices,
      readDailyBefore,
      lazyCalendar,
      regularHours,
      buffer: streaming ? new ReplayBuffer(bars, { start: cursor, end }, readRest) : undefined,
    },
    regularHours && ((key, time) => cashReplayCalendar(key, time, regularHours)),
  );
}

/** The replay of a range from a broker's relay: of the contract that led then, else of its neighbour. */
export async function loadBrokerReplay(request: BrokerReplayRequest): Promise<ReplayData | EmptyReplay> {
  const { source, start, minutes, resolution, expiry, signal } = request;
  const contracts = candidates(request);
  const { period } = historyFrames[resolution];
  // Rounding down leaves out a bar that is still forming: at 10:15:40, an hour of minutes from
  // 09:47 ends at 10:15.
  const end = Math.floor(Math.min(Date.now(), start + minutes * minute) / period) * period;
  const streaming = resolution === '1s' && request.progressive === true;
  let refusal: unknown;
  // A contract without bars gives way to the next one, and the first with bars ends the search.
  for (const contract of contracts) {
    const isStock = contract.secType === 'STK';
    const reader = createWindowReader(request.read, source, contract.name, isStock);
    const say = (step: string) =>
      request.progress?.(`${brokerReplayNames[source]} · ${contract.name} · ${step}`);
    const attempt = { request, contract, reader, streaming, end, say };
    const read = await readBlocks(attempt).catch(error => {
      signal.throwIfAborted();
      // Only an unknown IBKR future that the trader didn't choose may be passed over. Other
      // failures would meet the next contract as well, or hide that the chosen one was refused.
      if (source !== 'ibkr' || isStock || expiry || !isUnknownContract(error)) throw error;
      // The first refusal is kept, since it concerns the leading contract.
      refusal ??= error;
    });
    if (read?.bars.length) return completeReplay(attempt, read.bars, read.cursor);
  }
  // A refusal counts for more than an empty answer: if one contract was refused and the other had
  // no bars, the load fails.
  if (refusal) throw refusal;
  return { bars: [], tried: contracts.map(({ name }) => name) };
}
