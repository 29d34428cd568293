/*
 * Asks the archive for the past cases of one idea and attaches the close that the question rested
 * on. A daily profile first needs its bias, and returns early while that is pending, failed or
 * unavailable. The bars are then reduced to the closed ones, the last of which gives the reference
 * price and time. Without one, the archive isn't asked.
 */
import type { TradeIdeaSnapshot, TradeProfileAnalysis } from '../../journal/review/types';
import type { TradeIdea } from '../../journal/trade/types';
import { isWholeBar } from '../../market-time/candles/bars';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { ArchiveClient, PotAnswer } from '../../recognition/archive/client';
import { isPrice } from './idea';
import type { TradeAnalysisProfile } from './types';

/** The archive's answer with the close that it was asked for. */
export interface FrameSample extends PotAnswer {
  reference?: { price: number; time: number };
}

/** The archive's cases of an idea. They rest on the last closed candle: a new quote asks nothing new. */
export function fullFrameSample(
  { side, entry, stop, target, durationMs }: TradeIdea,
  { statisticalMinutes: frame, biasResolution }: TradeAnalysisProfile,
  { contract, now }: Pick<TradeIdeaSnapshot, 'contract' | 'now'>,
  bars: readonly Bar[],
  { biasPending, biasError, biasDirection, biasSettings }: Partial<TradeProfileAnalysis>,
  historicalPot: ArchiveClient['historicalPot'],
): FrameSample {
  let daily = {};
  if (biasResolution === '1d') {
    if (biasPending) return { pending: true };
    if (biasError) return { error: biasError };
    // A direction of 0 is a valid bias, so the three values are compared one by one instead of
    // testing for a truthy one.
    if (biasDirection !== -1 && biasDirection !== 0 && biasDirection !== 1)
      return {
        unsupported:
          'Biais 1J indisponible : il faut 80 sessions Globex clôturées; la durée du trade peut rester en minutes.',
      };
    daily = { biasFrame: '1d', biasDirection, biasSettings };
  }
  // A bar without an end gets one from the frame: opened at 10:00 on 5 minutes, it ends at 10:05
  // and counts as closed from that very moment.
  const endOf = (bar: Bar) => bar.endTime ?? bar.time + frame * minute;
  const isClosed = (bar: Bar) =>
    Number.isFinite(bar.time) && isPrice(bar.c) && isWholeBar(bar) && endOf(bar) <= now;
  // The caller's own array is passed on when nothing has to be filtered out.
  const closed = bars.every(isClosed) ? bars : bars.filter(isClosed);
  const last = closed.at(-1);
  if (!last) return { unsupported: 'Bougies clôturées de référence indisponibles pour cette unité.' };
  const reference = { price: last.c, time: endOf(last) };
  // The price and time sent are those of the reference close, not of the live quote.
  const options = { contract, ...reference, bars: closed, frame, ...daily };
  return { ...historicalPot({ side, entry, stop, target, durationMs }, options), reference };
}
