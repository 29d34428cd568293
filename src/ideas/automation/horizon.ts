import { closedBiasHistory } from '../../journal/candles/closed-history';
import type { TradeBiasPlan, TradeIdeaSnapshot, UnitWeights } from '../../journal/review/types';
import { positionExitContext } from '../../journal/sizing/position-exit-context';
import { journalTradeFrame, type TradeFrame } from '../../journal/trade/durations';
import type { TradeIdea, TradeSide } from '../../journal/trade/types';
import { firstBarFrom } from '../../market-time/candles/bars';
import { rsiSeries } from '../../market-time/indicators/oscillators';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { entryQuoteIsPassiveOrImmediate, type TradeEntryRequest } from '../model/entry-policy';
import type { Moment } from './types';

/** Entries are proposed only while the RSI lies strictly between these. */
export const rsiLimits = { min: 30, max: 70 };

const historyBars = 2000;

/** The weights of the units that make the bias of a horizon. */
export function biasProfile(minutes: number): UnitWeights {
  if (minutes <= 15) return { '1m': 25, '5m': 40, '15m': 35 };
  if (minutes <= 60) return { '5m': 25, '15m': 35, '30m': 25, '1h': 15 };
  return { '15m': 20, '30m': 20, '1h': 30, '2h': 20, '4h': 10 };
}

/** The journal's bias for a trade of so many minutes. */
export const horizonPlan = (snapshot: TradeIdeaSnapshot, minutes: number): TradeBiasPlan =>
  snapshot.biasFor(biasProfile(minutes), minutes * minute);

/** The newest bars of a unit that had closed at a time: a replay holds later ones too. */
export function closedBars(snapshot: TradeIdeaSnapshot, { key, minutes }: TradeFrame, now: number): Bar[] {
  const source = snapshot.sourceFor(key);
  const bars = source ? closedBiasHistory(source) : [];
  const end = firstBarFrom(bars, now - minutes * minute + 1);
  return bars.slice(Math.max(0, end - historyBars), end);
}

/** The closed minutes at a moment. */
export const minuteBars = ({ snapshot, now }: Moment): Bar[] =>
  closedBars(snapshot, { key: '1m', minutes: 1 }, now);

/** The RSI of some bars while it allows an entry. */
export function neutralRsi(bars: readonly Bar[]): number | undefined {
  const rsi = rsiSeries(bars).at(-1) ?? Number.NaN;
  return rsi > rsiLimits.min && rsi < rsiLimits.max ? rsi : undefined;
}

/** What decides the entry of a horizon: the same for its proposal, for its currency and just before its order leaves. */
export function entryRequest(
  snapshot: TradeIdeaSnapshot,
  { side, minutes }: { side: TradeSide; minutes: number },
  asOf: number,
  price = snapshot.price,
): TradeEntryRequest & { side: TradeSide } {
  const unit = journalTradeFrame(minutes);
  const plan = horizonPlan(snapshot, minutes);
  return {
    side,
    price,
    tickSize: snapshot.contract.tickSize,
    asOf,
    horizonMs: minutes * minute,
    frameMs: unit.minutes * minute,
    bars: closedBars(snapshot, unit, asOf),
    plan,
    forecast: snapshot.forecast ?? plan.forecast,
    confirmation: snapshot.entryConfirmation,
  };
}

/** Whether the last price still suits an idea: a limit hasn't been reached, a market entry hasn't run away. */
export function quoteSuits(idea: TradeIdea, { price, contract }: TradeIdeaSnapshot): boolean {
  if (!entryQuoteIsPassiveOrImmediate(idea, price, contract.tickSize)) return false;
  return idea.orderType !== 'market' || Math.abs(price! - idea.entry) <= Math.abs(idea.entry - idea.stop) / 4;
}

/** Whether the price structure allows to close the position that a bias of this side opposes. */
export function exitAgainst(side: TradeSide, moment: Moment): { allowed: boolean; message: string } {
  const { snapshot, now, position } = moment;
  return positionExitContext({
    positionSide: side > 0 ? -1 : 1,
    price: snapshot.price ?? Number.NaN,
    bars: minuteBars(moment),
    now,
    tickSize: snapshot.contract.tickSize,
    average: position.average,
    stop: position.stop,
  });
}

/** Changes when the forecast or the confirmation would decide an entry otherwise. */
export function entryContextKey({
  forecast,
  confirmation,
}: Pick<TradeEntryRequest, 'forecast' | 'confirmation'>): string {
  const scenarios = forecast?.scenarios?.map(({ key, direction, frequency }) => [key, direction, frequency]);
  const { confirmed, side, requiresImmediate, triggerPrice, time } = confirmation ?? {};
  return [
    [forecast?.direction, forecast?.horizonMs, forecast?.sampleSize, scenarios],
    [confirmed, side, requiresImmediate, triggerPrice, time],
  ].join('/');
}
