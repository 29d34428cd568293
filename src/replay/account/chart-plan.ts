/*
 * Keeps the versions of the chart's reference trade in the replay state and alerts when a bar
 * reaches one of its levels. Saving appends a version with its time; the store's reads and the
 * alert check both use the newest. Hits are kept in the same state, which is how a level stays
 * silent after its first alert.
 */
import { targetStopLevels } from '../../market-time/levels/price-levels';
import type { ExecutionBar } from '../../trading/simulated/orders';
import { replayTargetExit } from '../../trading/simulated/target-exit';
import type { TargetPlanStore } from '../../trading/targets/types';
import { positionAt, replayOrderQuote } from './quote';
import type { AccountHost, TradedReplay } from './types';

/** Tells once of each level of the chart's reference trade that a bar reaches. */
export function checkReplayChartTargetAlerts(
  host: AccountHost,
  state: TradedReplay,
  bar: ExecutionBar,
): void {
  const version = state.chartTargetChanges.at(-1);
  // A bar must be later than the save, so the bar of that same instant cannot set off an alert.
  if (!version?.alerts || version.time >= bar.time) return;
  for (const { label: tag, price } of targetStopLevels(version.plan, state.contract)) {
    // Hits from before the newest version do not count, so saving the same plan again lets its
    // levels alert once more.
    const told = state.targetHits.some(hit => hit.tag === tag && hit.time > version.time);
    if (told || !replayTargetExit([{ tag, price }], version.plan.side, bar)) continue;
    state.targetHits.push({ tag, time: bar.time });
    host.alert(`${tag} atteint`, price, bar.time, 'TP/SL');
  }
}

/** Keeps the chart's reference trade in the running replay, apart from the live one. */
export function createReplayChartPlan(
  running: AccountHost['running'],
  typedQuantity: () => number,
): TargetPlanStore {
  const version = () => running()?.chartTargetChanges.at(-1);
  return {
    plan: () => version()?.plan,
    alerts: () => version()?.alerts ?? false,
    visible: () => running()?.targetsVisible ?? false,
    defaults() {
      const state = running();
      const held = state ? positionAt(state).quantity : 0;
      // Short 2 gives a short of 2 contracts; flat gives a long of the typed size, or of 1 when
      // that is 0.
      return { side: held < 0 ? 'short' : 'long', contracts: Math.abs(held) || typedQuantity() || 1 };
    },
    save(plan, alerts, from) {
      const state = running();
      if (!state) return;
      state.chartTargetChanges.push({ plan, alerts, time: replayOrderQuote(state).time });
      // A reset leaves the visibility as it was.
      if (from !== 'reset') state.targetsVisible = true;
    },
    setVisible(visible) {
      const state = running();
      if (state) state.targetsVisible = visible;
    },
  };
}
