/*
 * Works out a stop price from the average price and an offset, moves the worse stops to it and
 * gives one to each group that has none. Better stops and all targets stay as they are. Preparing
 * leaves the state untouched; only applying saves the plan.
 */
import { breakEvenStop } from '../../../market-time/levels/price-levels';
import { number } from '../../../shell/formats';
import type { TargetPlan } from '../../../trading/targets/types';
import { positionAt, replayOrderQuote } from '../quote';
import type { AccountHost, TradedReplay } from '../types';
import { currentReplayTargetLevels, planToEdit, saveReplayOrderTarget } from './plan';

/** The protection with every contract stopped at break-even or better, or why there is none. */
export function prepareBreakEven(
  state: TradedReplay,
  offset: number,
): { error: string } | { error?: undefined; price: number; plan: TargetPlan } {
  const quote = replayOrderQuote(state);
  const position = positionAt(state);
  const { quantity, average = Number.NaN } = position;
  const { tickSize } = state.contract;
  const stop = breakEvenStop({ average, quantity, lastPrice: quote.price ?? Number.NaN, tickSize }, offset);
  if (stop.error !== undefined) return { error: stop.error };
  const { price } = stop;
  const stops = currentReplayTargetLevels(state).filter(({ tag }) => tag.startsWith('SL'));
  // The sign of the size makes one test serve both sides. Against a price of 100, a stop at 99 for
  // long 2 and one at 101 for short 2 both give -2, which is worse.
  const worse = stops.filter(level => (level.price - price) * quantity < 0);
  // Contracts whose stop is already good enough. If they cover only 2 of 3, the work goes on for
  // the last one.
  const covered = stops.reduce((sum, level) => (worse.includes(level) ? sum : sum + level.quantity), 0);
  if (covered === Math.abs(quantity))
    return { error: 'Le stop actuel protège déjà ce niveau ou un meilleur prix.' };

  const plan = planToEdit(state, position, quote.time);
  const atPrice = { unit: 'price', value: price } as const;
  // Records are matched by identity, which works because planToEdit hands on the saved level
  // objects themselves.
  const levels = plan.levels.map(level =>
    worse.some(({ record }) => record === level) ? { ...level, ...atPrice } : level,
  );
  const groups = plan.groups.map(group => {
    if (group.sl) return group;
    const { entryOrderId } = group;
    // Groups of the same entry share this key and so a single level, which is why the key is
    // looked up before a level is added.
    const key = `${entryOrderId ?? 'position'}:BE`;
    const entryPrice = state.orders.find(({ id }) => id === entryOrderId)?.fill?.price;
    if (!levels.some(level => level.key === key))
      levels.push({ tag: 'SL1', key, ...atPrice, entryOrderId, entryPrice });
    return { ...group, sl: key };
  });
  return { price, plan: { ...plan, levels, groups } };
}

/** Moves the stops to break-even and says what came of it. */
export function applyReplayBreakEven(host: AccountHost, state: TradedReplay, offset: number): void {
  const planned = prepareBreakEven(state, offset);
  if (planned.error === undefined) {
    host.disarm();
    saveReplayOrderTarget(state, planned.plan, replayOrderQuote(state).time);
    host.refresh();
  }
  host.say(planned.error ?? `Break-even · Stop à ${number(planned.price)}.`, 'ladder', 'chart');
}
