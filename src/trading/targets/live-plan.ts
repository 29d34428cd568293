import type { TargetPlanAlerts } from '../../feeds/price-alerts';
import type { Contract } from '../../feeds/types';
import type { Settings, StoredSettings } from '../../shell/settings';
import { sameJson } from '../../shell/values/same-json';
import type { TargetPlan, TargetPlanStore } from './types';

/** The stored keys of the live plan. */
export const targetPlanKeys = ['targetPlan', 'chartTargets', 'targetAlertsEnabled'];

/** The live chart's reference trade. */
export interface LiveTargetPlan extends TargetPlanStore {
  /** What the road of a trade reads. */
  readonly watched: TargetPlanAlerts;
  /** Takes over what is stored: at the start, and when another window has changed it. */
  adopt(stored: StoredSettings): void;
  /** Gives a plan that names no contract this one. */
  bindTargetPlan(contract: Contract): void;
}

function storedPlan(value: unknown): TargetPlan | undefined {
  const plan = value as TargetPlan | undefined;
  return Array.isArray(plan?.levels) && plan.levels.every(Boolean) ? plan : undefined;
}

/**
 * What the trader has changed in a plan, over the one that is stored by then. The levels count as one thing: those of two
 * windows are never mixed.
 */
function changePlan(before: TargetPlan, after: TargetPlan) {
  const names = (Object.keys(after) as (keyof TargetPlan)[]).filter(
    name => !sameJson(after[name], before[name]),
  );
  const changes = Object.fromEntries(names.map(name => [name, after[name]]));
  return (stored: unknown): TargetPlan => {
    const plan = storedPlan(stored);
    return plan?.contractId === after.contractId ? { ...plan!, ...changes } : after;
  };
}

/** One plan for the live chart, tied to the contract for which it was made. */
export function createLiveTargetPlan(
  contract: () => Contract | undefined,
  store: Settings['save'],
): LiveTargetPlan {
  const triggeredTargets = new Set<string>();
  const watched = { plan: undefined as TargetPlan | undefined, enabled: false, reached: triggeredTargets };
  let visible = false;
  const defaults = () => ({ side: 'long', contracts: 1 }) as const;
  const inForce = () =>
    watched.plan?.contractId && watched.plan.contractId === contract()?.id ? watched.plan : undefined;

  return {
    watched,
    plan: inForce,
    alerts: () => watched.enabled,
    defaults,
    visible: () => visible,

    setVisible(shown) {
      visible = shown;
      store({ chartTargets: shown });
    },

    save(plan, alerts, from) {
      if (from !== 'dialog' || !sameJson(plan, watched.plan)) triggeredTargets.clear();
      const targetPlan = changePlan(inForce() ?? { ...defaults(), entry: Number.NaN, levels: [] }, plan);
      watched.plan = plan;
      if (from !== 'dialog') return void store({ targetPlan });
      const isSwitched = alerts !== watched.enabled;
      watched.enabled = alerts;
      visible = true;
      store({ targetPlan, chartTargets: true, ...(isSwitched && { targetAlertsEnabled: alerts }) });
    },

    adopt({ targetPlan, chartTargets, targetAlertsEnabled }) {
      const plan = storedPlan(targetPlan);
      if (!sameJson(plan, watched.plan)) triggeredTargets.clear();
      watched.plan = plan;
      watched.enabled = targetAlertsEnabled === true;
      visible = chartTargets === true;
    },

    bindTargetPlan({ id }) {
      const bind = (plan: TargetPlan | undefined) => plan && { ...plan, contractId: plan.contractId || id };
      if (!watched.plan || watched.plan.contractId) return;
      watched.plan = bind(watched.plan);
      store({ targetPlan: (stored: unknown) => bind(storedPlan(stored)) });
    },
  };
}
