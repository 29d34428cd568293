/*
 * Downloads a past range of a contract and turns it into a replay. loadHistoricalReplay walks the
 * candidate contracts in order, resolves each id to a record and stops at the first one with bars
 * in the range. Those bars go along to loadMainReplay, so they aren't fetched twice; it loads the
 * candle histories of the native frames beside them and passes both to finishReplay. An unknown id
 * or an empty range moves the search on, while other failures of these two steps end it.
 */
import { errorStatus } from '../../feeds/history-request';
import type { Contract } from '../../feeds/types';
import { post } from '../../feeds/zirivez/zirivez-rest';
import { firstBarFrom } from '../../market-time/candles/bars';
import { minute } from '../../market-time/time/clock';
import { contextOf, finishReplay } from './contexts';
import { isLongReplay, nativeReplayFrames, replayContextCount, replayGrid } from './frames';
import { PackedReplaySeconds } from './packed-seconds';
import { replayContractChoices } from './replay-contract';
import type { BarList, EmptyReplay, NativeReplayFrame, ReplayContext, ReplayData } from './types';
import {
  blockCount,
  type HistoryAccess,
  loadReplay,
  loadReplayContext,
  pastRange,
  type Retry,
  replayBlocks,
} from './zirivez-history';

/** Which past range is wanted from VevozudU. */
export interface ZirivezReplayRequest {
  contract: Contract;
  start: number;
  minutes: number;
  /** Candles before the start. */
  count: number;
  /** Id of the only contract to try. */
  expiry?: string;
  token: string;
  signal: AbortSignal;
  /** Without a block, the contract of that name is being looked for. */
  progress?(name: string, block?: number, total?: number, retry?: Retry): void;
}

/**
 * The daily frame has to stay last in nativeReplayFrames, because readDailyBefore loads its
 * history through this entry.
 */
const dayFrame = nativeReplayFrames[nativeReplayFrames.length - 1];

/** VevozudU's record of a contract, past ones too; nothing when it knows none of this id. */
export async function lookupReplayContract(
  current: Contract | undefined,
  id: string,
  token: string,
  signal: AbortSignal,
): Promise<Contract | undefined> {
  if (current?.id === id) return current;
  try {
    const reply = await post('/Contract/searchById', { contractId: id }, token, signal);
    const found = reply.contract as Contract | null | undefined;
    return found?.id === id ? found : undefined;
  } catch (error) {
    // These statuses count as an unknown id, so the search can go on with the next contract. An
    // error without a status becomes 0, which isn't listed, and is thrown again.
    if ([200, 400, 404].includes(errorStatus(error) ?? 0)) return undefined;
    throw error;
  }
}

async function executionBars(request: ZirivezReplayRequest): Promise<BarList> {
  const { contract, start, minutes, token, signal } = request;
  const access = { contractId: contract.id, token, signal };
  const progress = (block: number, total: number, retry?: Retry) =>
    request.progress?.(contract.name, block, total, retry);
  const range = pastRange(start, minutes);
  if (!isLongReplay(start, range.end)) return loadReplay(access, start, minutes, progress);
  const seconds = new PackedReplaySeconds();
  // Each block is packed on arrival, so no list of bar records builds up here over a long range.
  for await (const block of replayBlocks(access, range, progress))
    for (const bar of block) seconds.addBar(bar);
  return seconds.finish();
}

/**
 * A frame that fails becomes an empty, marked context, so Promise.all doesn't reject and the other
 * frames survive.
 */
async function loadContexts(access: HistoryAccess, start: number, count: number) {
  const load = (frame: NativeReplayFrame) =>
    loadReplayContext(access, start, frame, replayContextCount(frame, count)).catch(
      (): ReplayContext => ({ ...replayGrid(frame), history: [], error: true }),
    );
  const contexts = new Map(
    await Promise.all(nativeReplayFrames.map(async frame => [frame.key, await load(frame)] as const)),
  );
  // The catch above swallows an abort too, so it has to be raised again before the emptied
  // contexts are used.
  access.signal.throwIfAborted();
  const { history: seconds } = contexts.get('1s')!;
  const { history: closedMinutes, error } = contexts.get('1m')!;
  // The minute in which the replay starts is there in seconds only.
  const thisMinute = firstBarFrom(seconds, Math.floor(start / minute) * minute);
  // With a start at 10:30:20, the closed minutes reach up to 10:29 and the seconds from 10:30:00
  // on fill the rest. If the minutes failed, seconds alone could give a longer candle without its
  // beginning, so none are used.
  const minutes = error ? [] : [...closedMinutes, ...seconds.slice(thisMinute)];
  // The service's own forming candles would hold what was traded after the start.
  for (const { key, unit } of nativeReplayFrames) {
    const context = contexts.get(key)!;
    const parts = unit === 1 ? seconds : minutes;
    // Keeps what belongs to the candle still forming at the start. For a five-minute candle and a
    // start at 10:32:20, that is the minutes 10:30 and 10:31 and the seconds since 10:32:00.
    const begun = parts.slice(firstBarFrom(parts, context.bucketTime(start)));
    context.current = contextOf(begun, context, start).current;
  }
  return contexts;
}

/** The replay of one VevozudU contract. A unit whose history fails is only marked. */
export async function loadMainReplay(
  request: ZirivezReplayRequest,
  loadedBars?: BarList,
): Promise<ReplayData> {
  const { contract, start, minutes, count, token, signal } = request;
  const access = { contractId: contract.id, token, signal };
  const range = pastRange(start, minutes);
  const total = blockCount(range);
  const onRetry = (retry?: Retry) => request.progress?.(contract.name, total, total, retry);
  const [bars, contexts] = await Promise.all([
    loadedBars ?? executionBars(request),
    loadContexts({ ...access, onRetry }, start, count),
  ]);
  return finishReplay({
    bars,
    contexts,
    contract,
    start,
    count,
    local: false,
    long: isLongReplay(start, range.end),
    // The signal is the caller's own and replaces the one of the first load, so a later request
    // for older days can be cancelled by itself.
    async readDailyBefore(before, wanted, signal) {
      return (await loadReplayContext({ ...access, signal }, before, dayFrame, wanted)).history;
    },
  });
}

/** The replay of a past range, from the contract that led then, else from its neighbour. */
export async function loadHistoricalReplay(request: ZirivezReplayRequest): Promise<ReplayData | EmptyReplay> {
  const { start, expiry, token, signal } = request;
  const choices = replayContractChoices(request.contract, start);
  // Only quarterly NQ and MNQ ids have choices. Any other contract is loaded as it stands, and
  // `expiry` plays no part.
  if (!choices.length) return loadMainReplay(request);
  const wanted = choices.filter(({ id }) => !expiry || id === expiry);
  for (const { id, name } of wanted) {
    request.progress?.(name);
    const contract = await lookupReplayContract(request.contract, id, token, signal);
    if (!contract) continue;
    const bars = await executionBars({ ...request, contract });
    if (bars.length) return loadMainReplay({ ...request, contract }, bars);
  }
  // An `expiry` that matches no choice also ends here, with an empty `tried`.
  return { bars: [], tried: wanted.map(({ name }) => name) };
}
