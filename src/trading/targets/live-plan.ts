import type { TargetPlanAlerts } from '../../feeds/price-alerts';
import type { Contract } from '../../feeds/types';
import type { StoredSettings } from '../../shell/settings';
import { sameJson } from '../../shell/values/same-json';
import type { TargetPlan, TargetPlanStore } from './types';

/** The stored keys of the live plan. */
export const targetPlanKeys = ['targetPlan', 'chartTargets', 'targetAlertsEnabled'];

/** The live chart's reference trade. */
export interface LiveTargetPlan extends TargetPlanStore {
  /** What the road of a trade reads. */
  readonly watched: TargetPlanAlerts;
  restore(stored: StoredSettings): void;
  /** Gives a plan that names no contract this one. */
  bindTargetPlan(contract: Contract): void;
}

function storedPlan(value: unknown): TargetPlan | undefined {
  const plan = value as TargetPlan | undefined;
  return Array.isArray(plan?.levels) && plan.levels.every(Boolean) ? plan : undefined;
}

/** One plan for the live chart, tied to the contract for which it was made. */
export function createLiveTargetPlan(
  contract: () => Contract | undefined,
  store: (values: StoredSettings) => void,
): LiveTargetPlan {
  const triggeredTargets = new Set<string>();
  const watched = { plan: undefined as TargetPlan | undefined, enabled: false, reached: triggeredTargets };
  let visible = false;

  return {
    watched,
    plan: () =>
      watched.plan?.contractId && watched.plan.contractId === contract()?.id ? watched.plan : undefined,
    alerts: () => watched.enabled,
    defaults: () => ({ side: 'long', contracts: 1 }),
    visible: () => visible,

    setVisible(shown) {
      visible = shown;
      store({ chartTargets: shown });
    },

    save(targetPlan, alerts, from) {
      if (from !== 'dialog' || !sameJson(targetPlan, watched.plan)) triggeredTargets.clear();
      watched.plan = targetPlan;
      if (from !== 'dialog') return store({ targetPlan });
      watched.enabled = alerts;
      visible = true;
      store({ targetPlan, chartTargets: true, targetAlertsEnabled: alerts });
    },

    restore({ targetPlan, chartTargets, targetAlertsEnabled }) {
      watched.plan = storedPlan(targetPlan);
      watched.enabled = targetAlertsEnabled === true;
      visible = chartTargets === true;
    },

    bindTargetPlan({ id }) {
      if (!watched.plan || watched.plan.contractId) return;
      watched.plan = { ...watched.plan, contractId: id };
      store({ targetPlan: watched.plan });
    },
  };
}
