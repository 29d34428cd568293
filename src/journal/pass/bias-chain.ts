import { guard } from '../../shell/guard';
import { applyMarketIndexBias } from '../adjustments/market-indices';
import { applyNewsBias } from '../adjustments/news-tilt';
import type { MarketIndexReading, NewsBias } from '../adjustments/types';
import { applyOpeningTests } from '../session/opening-tests';
import type { JournalPlan } from '../types';
import type { PassMarket, PassSession } from './record';

/** The moment at which a bias is adjusted. */
export interface BiasMoment {
  readonly market: PassMarket;
  readonly session: PassSession;
  readonly horizon: string;
  /** Length of the horizon's main unit, 30 for the general one; or that of a trade. */
  readonly minutes: number;
  /** The bias is that of a trade idea, not the journal's own. */
  readonly forIdea?: true;
  readonly news?: NewsBias;
  readonly indices?: MarketIndexReading;
}

/** Adjusts a bias: gives a new plan, or the same one when it has nothing to say. */
export type BiasStep = (plan: JournalPlan, moment: BiasMoment) => JournalPlan;

/** Places of the steps that adjust the technical bias, ten apart so that a newcomer can stand between two. */
export const biasOrder = {
  news: 20,
  confirmation: 30,
  openings: 40,
  options: 50,
  indices: 60,
  gap: 70,
  study: 80,
} as const;

/** The steps that adjust a bias, in their order. */
export interface BiasChain {
  add(order: number, name: string, step: BiasStep): void;
  /** Runs the steps over a technical plan. One that fails leaves the plan as it was. */
  apply(plan: JournalPlan, moment: BiasMoment): JournalPlan;
}

/** A chain without steps. */
function createBiasChain(): BiasChain {
  const steps: { order: number; name: string; step: BiasStep }[] = [];
  return {
    add(order, name, step) {
      steps.push({ order, name: `journal bias, ${name}`, step });
      steps.sort((a, b) => a.order - b.order);
    },
    apply: (technical, moment) =>
      steps.reduce((plan, { name, step }) => guard(name, () => step(plan, moment)) ?? plan, technical),
  };
}

/** While the opening gap is being filled, the price runs through ranges: they no longer hold. */
export const gapStep: BiasStep = (plan, { session: { gap } }) => {
  if (!gap?.inProgress) return plan;
  const { range, ...open } = { ...plan, openingGap: gap };
  if (plan.direction !== 0) return open;
  const mixed = { ...open, label: 'Biais mixte' };
  if (!range) return mixed;
  const { context, tp, sl, ...rest } = mixed;
  return rest;
};

/** The steps that the journal brings itself. */
export function journalBiasChain(): BiasChain {
  const chain = createBiasChain();
  chain.add(biasOrder.news, 'news', (plan, { news }) => applyNewsBias(plan, news));
  chain.add(biasOrder.openings, 'openings', (plan, { session }) =>
    applyOpeningTests(plan, session.openingTests),
  );
  chain.add(biasOrder.indices, 'market indices', (plan, { indices }) => applyMarketIndexBias(plan, indices));
  chain.add(biasOrder.gap, 'opening gap', gapStep);
  return chain;
}
