import type { Contract } from '../../../feeds/types';
import type { Bar } from '../../../market-time/types';
import { closedBiasHistory } from '../../candles/closed-history';
import { minimumRewardRisk } from '../../sizing/reward-risk';
import type { JournalSource } from '../../types';
import { dailyTradeSelection, journalTradeDurationMs, journalTradeFrame } from '../durations';
import { journalUsdPerPoint } from '../targets/targets';
import type { TradeIdea, TradeLevelProjection } from '../types';
import { adaptiveTradeLevels } from './adaptive-levels';
import type { LevelRequest } from './level-request';

/** An entry with the duration that the trader chose, in minutes. Without a time the last bar's end counts. */
export interface ProjectionRequest
  extends Pick<
    LevelRequest,
    | 'entry'
    | 'side'
    | 'tickSize'
    | 'rewardRisk'
    | 'manualTarget'
    | 'invalidationPrice'
    | 'targetLimit'
    | 'enforceRewardRisk'
  > {
  minutes: number;
  asOf?: number;
  contract?: Contract;
  /** A Nasdaq-100 future: its bars are known to stop for the daily break only. */
  nasdaq?: boolean;
}

/** Why a trade of the day can't be taken any more. */
export const globexClosed = 'La séance Globex est fermée ou il reste moins d’une minute avant sa clôture.';

/** Projects the stops and the targets of an entry from the closed bars of the unit that fits its duration. */
export function entryLevelProjection(
  bars: readonly Bar[],
  { minutes, contract, nasdaq, ...request }: ProjectionRequest,
): TradeLevelProjection {
  const { key: frame, minutes: barMinutes } = journalTradeFrame(minutes);
  const frameMs = barMinutes * 60_000;
  const last = bars[bars.length - 1];
  const asOf = request.asOf ?? last?.endTime ?? (last ? last.time + frameMs : Number.NaN);
  const horizonMs = journalTradeDurationMs(minutes, asOf);
  const { side, entry, rewardRisk } = request;
  if (minutes === dailyTradeSelection && !horizonMs)
    return { ready: false, frame, side, entry, reason: globexClosed };
  const levels = adaptiveTradeLevels(bars, {
    ...request,
    usdPerPoint: journalUsdPerPoint(contract),
    horizonMs,
    frameMs,
    asOf,
    globexDaily: frame === '1d',
    globexIntraday: frame !== '1d' && nasdaq,
    rewardRisk: minimumRewardRisk(rewardRisk),
  });
  return { ...levels, frame };
}

/** The levels of an entry on the unit of its duration, with the trade that they make. */
export function sizingProjectionForDuration(
  sourceFor: (key: string) => JournalSource | undefined,
  request: ProjectionRequest,
): TradeLevelProjection {
  const { minutes } = request;
  const { key, minutes: barMinutes } = journalTradeFrame(minutes);
  const source = sourceFor(key);
  const bars = source ? closedBiasHistory(source) : [];
  const projection = entryLevelProjection(bars, request);
  if (!projection.ready) return { ...projection, barMinutes };
  const { side, entry, stop, target, horizonMs } = projection;
  const idea: TradeIdea = { side, entry, stop, target, durationMs: horizonMs };
  if (minutes > dailyTradeSelection) idea.completeGlobexSessions = true;
  return { ...projection, barMinutes, bars, idea };
}
