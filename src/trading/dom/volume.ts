import type { VolumeProfile } from '../../feeds/order-flow/dom-session-volume';
import type { MarketState } from '../../feeds/types';
import { globexBounds } from '../../market-time/time/clock';
import { maxAge } from '../freshness';
import type { NativeRows } from './types';

/** What the trader chose for the volume column. */
export interface VolumeChoice {
  /** The opening of the session to show; the current one when absent. */
  opening?: number;
  estimates: boolean;
  native: boolean;
}

/** Where the volume column takes its figures from. */
export interface LadderVolume {
  sessionStart: number;
  /** The market has no VevozudU page to read. */
  nativeImpossible: boolean;
  nativeWanted: boolean;
  nativeShown: boolean;
  nativeBook?: NativeRows;
  profile?: VolumeProfile;
}

/** The volume by price of the session that is open at `now`; nothing for another `opening`. */
export function currentVolumeProfile(
  market: MarketState | undefined,
  now: number,
  opening?: number,
  includeEstimates = false,
): VolumeProfile | undefined {
  const { start, end } = globexBounds(now);
  if (!market || now < start || now >= end || (Number.isFinite(opening) && opening !== start))
    return undefined;
  const found = market.sessionVolume?.lastProfile(now, { includeEstimates });
  if (!found || found.firstTrade < start || found.lastTrade >= end) return undefined;
  // A replay counts its volume in a plain profile.
  return { estimated: false, partial: false, live: false, estimatedAtTick: () => false, ...found };
}

/** Decides between the session's profile and the figures of the VevozudU page. */
export function ladderVolume(
  market: MarketState | undefined,
  now: number,
  choice: VolumeChoice,
): LadderVolume {
  const { start, end } = globexBounds(now);
  const isReplay = market?.replayTime !== undefined;
  const nativeImpossible = isReplay || market?.feedProvider === 'ibkr';
  const nativeWanted = choice.native && !nativeImpossible;
  const sessionStart = choice.opening ?? start;
  const reading = market?.replayTime === undefined ? market?.nativeOrderBook : undefined;
  const nativeBook = reading && now - reading.observedAt < maxAge.pageReading ? reading.rows : undefined;
  const isCurrent = sessionStart === start && now >= start && now < end;
  return {
    sessionStart,
    nativeImpossible,
    nativeWanted,
    nativeShown:
      nativeWanted && isCurrent && [...(nativeBook?.values() ?? [])].some(row => Number.isFinite(row.volume)),
    nativeBook,
    profile: nativeWanted
      ? undefined
      : currentVolumeProfile(market, now, choice.opening, choice.estimates || isReplay),
  };
}
