import { roundToTick } from '../../market-time/levels/price-grid';
import type { Bar } from '../../market-time/types';
import { number } from '../../shell/formats';
import { journalPercent } from '../formats';
import { candleFrameWindow } from '../unit-window';
import { historicalSignal } from './historical-signal';
import type { ComparedBias } from './reversal-potential';
import type { StatisticalSignal } from './types';

/** From this share of reversals on, a tired bias speaks for the other side. */
const contraryFrequency = 0.55;
const shortestLife = 1000;

/** What a signal is made from. */
export interface SignalMoment {
  /** Direction of the plan, and whether it is weak or ran too far. */
  direction: number;
  tired: boolean;
  history: readonly Bar[];
  price: number;
  tickSize: number;
  now: number;
}

/** The side that past bars like the last one speak for; nothing when the unit doesn't bear out the plan. */
function sideOf(compared: ComparedBias, { direction, tired, history }: SignalMoment): number | undefined {
  const last = history[history.length - 1];
  const isTurning = compared.turn === -direction || (last.c - last.o) * direction < 0;
  const turnsOften = compared.frequency !== undefined && compared.frequency >= contraryFrequency;
  if (tired && compared.direction === direction && turnsOften && isTurning) return -direction;
  return compared.direction === direction || compared.turn === direction ? direction : undefined;
}

/**
 * A BUY or a SELL at the last close with the stop and the target that held up after comparable bars. It lasts for one
 * bar and ends early when the price reaches one of them.
 */
export function statisticalSignal(
  compared: ComparedBias,
  moment: SignalMoment,
): StatisticalSignal | undefined {
  const { history, price, tickSize, now } = moment;
  const last = history[history.length - 1];
  if (compared.pending || !compared.direction || !last) return undefined;
  const side = sideOf(compared, moment);
  const levels = side && historicalSignal(compared.cases, side, tickSize);
  if (!levels) return undefined;

  const entry = roundToTick(last.c, tickSize);
  const target = roundToTick(entry + side * levels.target, tickSize);
  const stop = roundToTick(entry - side * levels.stop, tickSize);
  if (!((price - stop) * side > 0 && (target - price) * side > 0)) return undefined;

  const { endFor, intervalMs } = candleFrameWindow(compared.key, history);
  const end = endFor(last);
  if (!(end <= now && now < end + Math.max(shortestLife, intervalMs))) return undefined;
  const { wins, sampleSize } = levels;
  return {
    side: side > 0 ? 'buy' : 'sell',
    time: end - 1,
    entry,
    stop,
    target,
    statsDetails: [
      `Référence ${number(entry)}`,
      `TP ${number(target)}`,
      `SL ${number(stop)}`,
      `TP avant SL ${journalPercent(wins / sampleSize)} (${wins}/${sampleSize} en validation, avant frais)`,
    ].join(' · '),
  };
}
