import { nasdaqIndexChoices } from '../../feeds/contracts/contract-choice';
import { createLiveTargetPlan, type LiveTargetPlan, targetPlanKeys } from '../../trading/targets/live-plan';
import { setupTargetPlan } from '../../trading/targets/target-dialog';
import type { TargetPlanStore } from '../../trading/targets/types';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The reference trade of the live chart. */
    targetPlan?: LiveTargetPlan;
  }
}

/** Connects the chart's reference trade and its alerts. Gives the way to name a replay's own plan. */
export function wireTargets(panel: Panel, averageEntry: () => number | undefined) {
  const live = createLiveTargetPlan(() => panel.market?.contract, panel.settings.save);
  let replay: TargetPlanStore | undefined;
  panel.targetPlan = live;
  panel.targetAlertsEnabled = inReplay => (inReplay ? replay : live)?.alerts() ?? false;
  panel.chart!.layer(
    setupTargetPlan({
      market: panel.displayMarket,
      store: () => (panel.replayMarket ? replay : live),
      averageEntry,
      warn: text => panel.status(text, 'warn'),
      requestChart: panel.scheduleChartRender,
    }),
  );
  panel.settings.add({
    name: 'target plan',
    keys: targetPlanKeys,
    follow(stored) {
      live.adopt(stored);
      panel.scheduleChartRender();
    },
    restore(stored) {
      live.adopt(stored);
      // The market may have loaded while trading was being built.
      const contract = panel.market?.contract;
      if (contract && nasdaqIndexChoices.some(({ id }) => id === panel.preferredContract))
        live.bindTargetPlan(contract);
      panel.scheduleChartRender();
    },
  });
  return function keepReplayTargetsIn(store: TargetPlanStore): void {
    replay = store;
  };
}
