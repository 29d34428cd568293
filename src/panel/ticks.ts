import { guard } from '../shell/guard';
import { every } from '../shell/worker-clock';

/** Work that the panel repeats. Steps of one period run in their order, each in a guard of its own. */
export interface Ticks {
  add(period: number, order: number, name: string, run: () => void): void;
}

interface Step {
  order: number;
  name: string;
  run: () => void;
}

/** Starts one clock for each period that somebody asks for; it ticks until the window closes. */
export function createTicks(): Ticks {
  const periods = new Map<number, Step[]>();
  return {
    add(period, order, name, run) {
      let steps = periods.get(period);
      if (!steps) {
        const started: Step[] = [];
        steps = started;
        periods.set(period, started);
        every(period, () => {
          for (const step of started) guard(step.name, step.run);
        });
      }
      steps.push({ order, name, run });
      steps.sort((a, b) => a.order - b.order);
    },
  };
}
