import type { LiveMarketState, MarketState } from '../../feeds/types';
import type { StrategyScope } from '../accounts/types';
import type { ChartStrategy } from './definition';
import { createExecution, type ExecutionNeeds } from './execution';
import { createMarks } from './marks';
import { createSignalReader } from './signals';
import type { ObserveOptions, StrategyMark } from './types';

/** What a strategy needs to run. */
export interface RunnerNeeds extends ExecutionNeeds {
  redraw(): void;
}

interface Running {
  strategy: ChartStrategy;
  read: ReturnType<typeof createSignalReader>;
  marks: ReturnType<typeof createMarks>;
}

/** Watches the shown market for one strategy, marks its signals and hands them to the execution. */
export function createStrategyRunner(needs: RunnerNeeds) {
  const { getScope, readBias, say, redraw } = needs;
  const execution = createExecution(needs);
  let running: Running | undefined;
  let observedAt = 0;

  function sync(): StrategyScope | undefined {
    const scope = getScope();
    execution.follow(scope);
    return scope;
  }

  function observe(state: MarketState, now: number, options: ObserveOptions = {}): void {
    if (!running) return;
    const { strategy, read, marks } = running;
    const { prime, rebuilding } = options;
    if (state.replayTime !== undefined && !prime && !rebuilding) marks.playFrom(state, now);
    const lookedAt = observedAt;
    observedAt = now;
    const found = read(state, now, options);
    // The account is only read for a signal: this runs at every trade.
    const scope = found && sync();
    if (!found || scope?.state !== state) return;
    // Nothing is at stake in an unknown position while nothing is sent.
    const position = execution.position(scope) ?? (execution.armed ? undefined : 0);
    const { conditions, bias, biasFor } = found;
    // A rebuild knows the position of its end only, not that of each bar.
    const mayOpen = strategy.biasEntryEnabled && (!position || rebuilding === true);
    const opensOnly = mayOpen && (position !== undefined || !conditions.length);
    const signals = opensOnly ? bias : conditions;
    if (opensOnly && !rebuilding) execution.passFlat(scope, conditions);
    if (!signals.length) return;
    marks.add(state, signals);
    redraw();
    if (!rebuilding) execution.act(strategy, scope, signals, { biasFor, lookedAt, opensOnly });
  }

  return {
    get enabled() {
      return running !== undefined;
    },
    get armed() {
      return execution.armed !== undefined;
    },
    /** Where it sends orders by itself; nothing while it isn't armed. */
    armedOn: () => execution.armed,
    /** Runs this strategy from now on, or none; disarmed and without marks. */
    run(strategy: ChartStrategy | undefined): void {
      running = strategy && { strategy, read: createSignalReader(strategy, readBias), marks: createMarks() };
      execution.disarm();
      const scope = getScope();
      if (scope) observe(scope.state, scope.now, { prime: true });
      redraw();
    },
    /** What is true already sends nothing. */
    arm(): void {
      const scope = sync();
      if (!running || !scope?.permitted) return;
      // On half a history, what is true already can't be told from a signal.
      const { refreshingAlertHistory, historyLoaded } = scope.state as Partial<LiveMarketState>;
      if (refreshingAlertHistory && !historyLoaded) {
        say('Historique en cours de chargement · réessaie dans un instant.');
        return;
      }
      observe(scope.state, scope.now, { prime: true });
      execution.arm(scope);
      say(`Ordres automatiques actifs · ${scope.label}.`);
    },
    disarm: execution.disarm,
    leave: execution.leave,
    stop: execution.stop,
    /** Disarms when the chart has left what was armed. */
    sync,
    observe,
    marks: (state: MarketState | undefined): readonly StrategyMark[] =>
      (state && running?.marks.of(state)) ?? [],
  };
}
