import type { Contract } from '../../feeds/types';
import type { ReplayCosts } from '../../trading/simulated/types';
import { openAccount } from '../account/open-account';
import { actionTime } from '../data/jumps';
import type { ReplayData } from '../data/types';
import type { ReplayState, SavedReplay } from '../types';
import { type AdvanceContext, advanceReplay, alertedSpan, longJumpBars, observeRules } from './advance';
import { type Checkpoint, checkpointFor, restoreCheckpoint } from './checkpoints';
import { createReplayMarket } from './market-state';

const usualBalance = 50_000;

/** What a run needs besides those who take part in its advances. */
export interface RunContext extends AdvanceContext {
  costsOf(contract: Contract): ReplayCosts;
}

/** How a state begins; without anything it is a fresh run. */
export interface StartOptions {
  /** The run goes on with what the trader did up to this time. */
  rewindTo?: number;
  /** The run to go on with is `previousState`, not the one on screen. */
  switchInstrument?: boolean;
  previousState?: SavedReplay;
}

/** The states of a replay, one after the other. It knows no page and no clock. */
export function createReplayRun(context: RunContext) {
  let state: ReplayState | undefined;
  let checkpoints: Checkpoint[] = [];
  /** The state that a jump back has left, until the rebuild has taken its candles. */
  let left: ReplayState | undefined;

  function start(
    data: ReplayData,
    { rewindTo, switchInstrument, previousState }: StartOptions = {},
  ): ReplayState {
    const replaced = state;
    const goesOn = rewindTo !== undefined;
    const book = goesOn ? (switchInstrument ? previousState : replaced) : undefined;
    const { contract, startingBalance = usualBalance } = data;
    state = {
      ...createReplayMarket(data, book),
      ...openAccount({
        start: actionTime(data, 0, data.start - 1) + 1,
        startingBalance,
        costs: context.costsOf(contract),
        restored: goesOn && book ? { history: book, rewindTo } : undefined,
        bracketSettings: replaced?.contract.id === contract.id ? replaced.bracketSettings : undefined,
      }),
      rebuildingAlerts: goesOn,
    };
    replaced?.historyAbort.abort();
    left = goesOn && replaced?.replayData === data ? replaced : undefined;
    if (!left) checkpoints = [];
    return state;
  }

  /** Takes a new state as near to `count` bars as the checkpoints allow. Gives the end of the bars to pass fast. */
  function skipAhead(shown: ReplayState, count: number, now: number): number | undefined {
    const alertsFrom = count > longJumpBars ? now - alertedSpan : -Infinity;
    const checkpoint = left && checkpointFor(checkpoints, { count, now }, alertsFrom);
    checkpoints = checkpoint ? checkpoints.slice(0, checkpoints.indexOf(checkpoint) + 1) : [];
    if (left && checkpoint) {
      restoreCheckpoint(shown, left, checkpoint);
      observeRules(context.observers, shown, checkpoint.clock, { prime: true });
    }
    left = undefined;
    return checkpoint?.memory && checkpoint.time > alertsFrom ? undefined : alertsFrom;
  }

  return {
    start,
    state: () => state,
    /** Reveals the bars up to `count` and sets the clock; false when nothing changed that could be seen. */
    advance(count: number, now: number, rebuilding = false): boolean {
      if (!state) return false;
      const forward = count - state.revealed > longJumpBars ? now - alertedSpan : undefined;
      const fastUntil = rebuilding ? skipAhead(state, count, now) : forward;
      return advanceReplay(context, state, checkpoints, { count, now, rebuilding, fastUntil });
    },
    /** Older days have changed the forming week and month. */
    forgetCheckpoints(): void {
      checkpoints = [];
    },
    stop(): void {
      state?.historyAbort.abort();
      state = left = undefined;
      checkpoints = [];
    },
  };
}
