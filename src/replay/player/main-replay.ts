import { guard } from '../../shell/guard';
import { accountHistory } from '../account/open-account';
import type { ReplayData } from '../data/types';
import type { ReplayState, SavedReplay } from '../types';
import { observeRules } from './advance';
import { createChartStage, type StageContext } from './chart-stage';
import { type ChartWish, refreshMainReplayHistory } from './daily-depth';
import { createReplayRun, type RunContext, type StartOptions } from './run';

/** What the replay needs of the panel. */
export interface MainReplayContext {
  run: RunContext;
  stage: StageContext;
  /** Makes a state the market on screen; without one it is the live market. */
  setShown(state?: ReplayState): void;
  chartWish(): ChartWish;
  requestChart(): void;
  requestPanel(): void;
  drawPanel(): void;
  /** The clock has moved. */
  advanced(): void;
}

/** What is kept of an instrument that is left: none of its candles. */
export function savedReplay(state: ReplayState): SavedReplay {
  const { statsId, statsCreated, statsStart } = state;
  return { ...accountHistory(state), statsId, statsCreated, statsStart };
}

/** Puts a replay on the panel, moves it, and gives the panel back to the live market. */
export function createMainReplay(context: MainReplayContext) {
  const { observers } = context.run;
  const run = createReplayRun(context.run);
  const stage = createChartStage(context.stage);

  function refreshHistory(): void {
    const state = run.state();
    const daysCame = () => {
      run.forgetCheckpoints();
      context.requestPanel();
    };
    if (state)
      void guard('replay days', () =>
        refreshMainReplayHistory(state, context.chartWish, { daysCame, requestChart: context.requestChart }),
      );
  }

  return {
    state: run.state,
    refreshHistory,
    startMainReplay(data: ReplayData, key: string, options: StartOptions = {}): void {
      const replaced = run.state();
      const goesOn = options.rewindTo !== undefined;
      const state = run.start(data, options);
      // A step back does not ask again for days that could not be had.
      if (goesOn && replaced?.replayData === data && !replaced.dailyDepth?.pending)
        state.dailyDepth = replaced.dailyDepth;
      context.setShown(state);
      guard('replay chart', () => stage.show(state, key, goesOn));
      const change = {
        entering: !replaced,
        restored: goesOn && (!options.switchInstrument || !!options.previousState),
      };
      for (const observer of observers) guard('replay start', () => observer.enter?.(state, change));
      observeRules(observers, state, data.start, { prime: true });
      refreshHistory();
      // A rebuild follows at once, and draws.
      if (!goesOn) context.drawPanel();
    },
    advanceMainReplay(count: number, now: number, rebuilding = false): void {
      if (!run.advance(count, now, rebuilding)) return;
      guard('replay clock', context.advanced);
      context.requestChart();
      context.requestPanel();
    },
    stopMainReplay(): void {
      const state = run.state();
      if (!state) return;
      run.stop();
      context.setShown();
      guard('replay chart', stage.giveBack);
      for (const observer of observers) guard('replay end', () => observer.leave?.(state));
      context.drawPanel();
    },
  };
}
