import { guard } from '../shell/guard';
import type { ChartFacts, ChartInput, ChartLayer, ChartLayout, LayerPlan } from './types';

/** From this planning order on, layers only read facts. */
const firstReader = 50;

/** What the layers ask for in one drawing. A layer whose planning failed is missing. */
export interface Planning {
  plans: ReadonlyMap<ChartLayer, LayerPlan>;
  facts: ChartFacts;
  /** Runs one question to every plan in its own guard and gives the answers. */
  ask<Answer>(question: (plan: LayerPlan) => Answer | undefined): Answer[];
}

/** The layers of a chart, in planning order. */
export interface ChartLayers {
  add(layer: ChartLayer): void;
  plan(input: ChartInput): Planning;
  /** Lets every layer place its HTML; those that failed to plan hide theirs. */
  follow(layout: ChartLayout | undefined, input: ChartInput): void;
}

/** An empty list of layers. */
export function chartLayers(): ChartLayers {
  const layers: ChartLayer[] = [];
  const writers = new Map<keyof ChartFacts, string>();
  let failed = new Set<ChartLayer>();

  return {
    add(layer) {
      const { id, order, writes = [] } = layer;
      if (layers.some(known => known.id === id)) throw new Error(`Chart layer ${id} is there already`);
      if (writes.length ? order >= firstReader : order < firstReader)
        throw new Error(`Chart layer ${id}: who writes facts plans below ${firstReader}, all others from it`);
      for (const fact of writes) {
        if (writers.has(fact))
          throw new Error(`Chart fact ${fact} is written by ${writers.get(fact)} already`);
        writers.set(fact, id);
      }
      layers.push(layer);
      layers.sort((first, second) => first.order - second.order);
    },

    plan(input) {
      const plans = new Map<ChartLayer, LayerPlan>();
      let facts: ChartFacts = {};
      failed = new Set(layers);
      for (const layer of layers)
        guard(`chart layer ${layer.id}`, () => {
          // Facts of a layer that fails half-way must not silence the others.
          const written = { ...facts };
          const plan = layer.plan(input, written);
          facts = written;
          failed.delete(layer);
          if (plan) plans.set(layer, plan);
        });
      return {
        plans,
        facts,
        ask: question =>
          Array.from(plans, ([{ id }, plan]) => guard(`chart layer ${id}`, () => question(plan))).filter(
            answer => answer !== undefined,
          ),
      };
    },

    follow(layout, input) {
      for (const layer of layers)
        guard(`chart layer ${layer.id}`, () => layer.after?.(failed.has(layer) ? undefined : layout, input));
    },
  };
}
