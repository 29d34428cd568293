/*
 * Applies the trader's hand edits to the protection: moving, adding or removing a level, or
 * closing the contracts behind one. Each edit saves a new plan and leaves the earlier ones in the
 * list as they were. A moved level becomes a new object, so a check by identity tells whether a
 * level has changed since it was picked up.
 */
import { roundToTick } from '../../../market-time/levels/price-grid';
import { number } from '../../../shell/formats';
import { placeReplayOrder } from '../../../trading/simulated/orders';
import type { BracketLevel } from '../../../trading/targets/types';
import { positionAt, replayOrderQuote } from '../quote';
import type { AccountHost, TradedReplay } from '../types';
import {
  type ActiveLevel,
  activePlan,
  closingSide,
  currentReplayTargetLevels,
  levelKey,
  planToEdit,
  replayPlanAfterExit,
  saveReplayOrderTarget,
} from './plan';

/**
 * True for the target of a long and the stop of a short. Any tag that doesn't start with TP is
 * taken for a stop.
 */
const belongsAbove = (tag: string, position: number) => tag.startsWith('TP') === position > 0;

/** Whether a level at this price would already be reached. */
export function isCrossed(state: TradedReplay, tag: string, price: number): boolean {
  const last = replayOrderQuote(state).price!;
  // Because the test is negated, an equal price or one that isn't a number counts as crossed. For
  // a long with the last price at 100, a target at 100 is crossed and one at 100.25 isn't.
  return !(belongsAbove(tag, positionAt(state).quantity) ? price > last : price < last);
}

/** Whether a level is still what it was when the trader took it in hand. */
export const replayTargetStillActive = (
  host: AccountHost,
  state: TradedReplay,
  level: ActiveLevel,
): boolean =>
  host.running() === state &&
  currentReplayTargetLevels(state).some(
    ({ record, price, quantity }) =>
      record === level.record && price === level.price && quantity === level.quantity,
  );

function finish(host: AccountHost, text: string): void {
  host.disarm();
  host.say(text, 'chart');
  host.refresh();
}

/** Closes at the market the contracts that a level protects. */
export function closeReplayTarget(host: AccountHost, state: TradedReplay, key: string): void {
  const [plan, quote, held] = [activePlan(state), replayOrderQuote(state), positionAt(state).quantity];
  // A group is closed whole, whichever of its two levels has the key, so its other level loses
  // those contracts too.
  const closing = plan?.groups?.filter(({ tp, sl }) => tp === key || sl === key) ?? [];
  const contracts = closing.reduce((sum, { quantity }) => sum + quantity, 0);
  // More contracts than are held would flip the position, so nothing is done then.
  if (!plan || !contracts || contracts > Math.abs(held) || quote.price === undefined) return;
  // One order for each group instead of one for the sum, so that every exit can name the entry
  // that it closes.
  for (const { quantity, entryOrderId } of closing)
    placeReplayOrder(state.orders, { side: closingSide(held), type: 'market', quantity }, quote).exitEntryId =
      entryOrderId;
  const others = plan.groups!.filter(group => !closing.includes(group));
  // Saved directly, since syncReplayEntryAfterFill would trim from the first group on and not the
  // groups closed here.
  saveReplayOrderTarget(state, replayPlanAfterExit(plan, others), quote.time);
  finish(host, `${contracts} ct fermés au marché à ${number(quote.price)}.`);
}

/** Moves the level with this key, or else all with this tag; where there is none, gives one to what lacks it. */
export function placeReplayTarget(
  host: AccountHost,
  state: TradedReplay,
  tag: string,
  raw: number,
  key?: string,
): void {
  const position = positionAt(state);
  if (!position.quantity) return;
  // Rounded before the test, so that the price checked is the price saved.
  const price = roundToTick(raw, state.contract.tickSize);
  if (isCrossed(state, tag, price)) {
    const where = belongsAbove(tag, position.quantity) ? 'au-dessus' : 'au-dessous';
    host.say(`${tag} doit être ${where} du dernier prix.`, 'chart');
    return;
  }
  const { time } = replayOrderQuote(state);
  // This is a new object, so the assignments below don't reach the plan already in the list.
  const plan = planToEdit(state, position, time);
  const kind = tag.startsWith('TP') ? 'tp' : 'sl';
  // Without a key, the levels of all entries with this tag move to the same price.
  const matches = (level: BracketLevel) => (key ? levelKey(level) === key : level.tag === tag);
  const atPrice = { unit: 'price', value: price } as const;
  if (plan.levels.some(matches))
    plan.levels = plan.levels.map(level => (matches(level) ? { ...level, ...atPrice } : level));
  else if (key || plan.groups.every(group => group[kind])) {
    // A key that is gone isn't created again, and a new level would have no contracts if every
    // group already had one of its kind.
    host.say('Déplace un niveau actif sur le graphique.', 'chart');
    return;
  } else {
    // The new level has no key, so its tag stands in for one, and the groups refer to it by that
    // tag.
    plan.levels = [...plan.levels, { tag, ...atPrice }];
    plan.groups = plan.groups.map(group => (group[kind] ? group : { ...group, [kind]: tag }));
  }
  saveReplayOrderTarget(state, plan, time);
  finish(host, `${tag} actif à ${number(price)}.`);
}

/** Takes one level out of the protection. Its contracts keep their other one. */
export function cancelPendingReplayTarget(host: AccountHost, state: TradedReplay, level: BracketLevel): void {
  const plan = activePlan(state);
  // A level that was moved in the meantime is another object and is left alone.
  if (host.running() !== state || !plan?.levels.includes(level)) return;
  const unlessGone = (key: string | undefined) => (key === levelKey(level) ? undefined : key);
  const levels = plan.levels.filter(other => other !== level);
  // A group stays even when it has lost both levels, so the total still matches the position.
  const groups = plan.groups!.map(group => ({
    ...group,
    tp: unlessGone(group.tp),
    sl: unlessGone(group.sl),
  }));
  saveReplayOrderTarget(state, { ...plan, levels, groups }, replayOrderQuote(state).time);
  host.say(`${level.tag} annulé.`, 'panel');
  finish(host, `${level.tag} annulé.`);
}
