import { hour, minute } from '../../market-time/time/clock';
import { guard } from '../../shell/guard';
import { secondFrame } from '../data/frames';
import type { AccountRun, ReplayObserver, ReplayState, RulesLook } from '../types';
import { activeUnits, closeReplayCandle, warmReplayIndicators } from './candles';
import { type Checkpoint, isCheckpointDue, keepCheckpoint } from './checkpoints';
import { type PriceRoad, passBar, showBar } from './market-bar';

/** A jump over more bars raises the indicators' alerts of its last half hour only. */
export const longJumpBars = 7200;
export const alertedSpan = 30 * minute;
/** Older bars are in no volume profile any more. */
const volumeSpan = 25 * hour;

/** Who takes part in an advance. */
export interface AdvanceContext extends PriceRoad {
  /** The simulated account's share. A rebuild hands it no bar: it already holds all that happened. */
  beginAdvance(state: ReplayState): AccountRun;
  observers: readonly ReplayObserver[];
  /** The composite rules, whose latest alerts a jump back keeps. */
  ruleIds(): Iterable<string>;
}

/** How far an advance goes. */
export interface Advance {
  /** Number of bars revealed at its end. */
  count: number;
  now: number;
  /** The past is run again: the account sees no bar. */
  rebuilding?: boolean;
  /** Until this time the bars make candles, and ahead of the trader's own rules no more. */
  fastUntil?: number;
}

const allLooks = ['rules', 'signals'] as const;

/** Lets the rules and the signals of every observer look at the state, or one of the two. */
export function observeRules(
  observers: readonly ReplayObserver[],
  state: ReplayState,
  time: number,
  options: RulesLook,
  looks: readonly (typeof allLooks)[number][] = allLooks,
): void {
  for (const observer of observers)
    for (const name of looks) guard(`replay ${name}`, () => observer[name]?.(state, time, options));
}

/**
 * Runs the next bars, each through the account and then through the market, and sets the clock. False when nothing
 * changed that could be seen. Only a failure of the account or of the candles comes out.
 */
export function advanceReplay(
  context: AdvanceContext,
  state: ReplayState,
  checkpoints: Checkpoint[],
  { count, now, rebuilding = false, fastUntil = -Infinity }: Advance,
): boolean {
  const { alerts, observers } = context;
  const bars = state.replayData.bars;
  const hasBars = count > state.revealed;
  if (!hasBars && !rebuilding && Math.floor(now / 1000) === Math.floor(state.replayTime / 1000)) return false;

  const account = context.beginAdvance(state);
  if (hasBars) state.replayHasData = true;
  const units = activeUnits(state);
  const watchers = observers.flatMap(({ bar }) => bar ?? []);
  const mayPass = () =>
    rebuilding || !(account.needsIndicators?.() || observers.some(one => one.needsIndicators?.(state)));
  let fast = false;

  /** What was left out is no news to those who haven't seen it. */
  function catchUp(time: number): void {
    fast = false;
    warmReplayIndicators(state);
    state.fibTrade = state.rollingAlertSamples = undefined;
    observeRules(observers, state, time, { prime: true }, rebuilding ? undefined : ['signals']);
  }

  while (state.revealed < count) {
    const bar = bars.at(state.revealed)!;
    const { time } = bar;
    if (time < fastUntil && mayPass()) fast = true;
    else if (fast) catchUp(time);
    if (isCheckpointDue(checkpoints, time, fast))
      keepCheckpoint(checkpoints, state, units, time, fast ? undefined : context.ruleIds());

    const filled = !rebuilding && account.bar(bar);
    for (const watch of watchers) guard('replay observer', () => watch(state, bar, filled));
    const closed = units.filter(unit => closeReplayCandle(state, unit, time, fast ? undefined : alerts));
    if (!fast) observeRules(observers, state, time, { rebuilding });
    // No rule reads the candles of one second.
    else if (!rebuilding && closed.some(({ frame }) => frame !== secondFrame))
      observeRules(observers, state, time, {}, ['rules']);
    if (!fast || !rebuilding || time >= now - volumeSpan) state.sessionVolume.add(bar.c, bar.v ?? 0, time);
    if (fast) passBar(state, units, bar);
    else showBar(context, state, units, bar);
    state.revealed++;
  }
  if (fast) catchUp(now);

  state.replayTime = now;
  for (const unit of units) closeReplayCandle(state, unit, now, alerts);
  observeRules(observers, state, now, { rebuilding });
  state.rebuildingAlerts = false;
  guard('replay account', () => account.end(now));
  return true;
}
