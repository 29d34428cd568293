import { guard } from '../shell/guard';
import { nextTask } from '../shell/next-task';
import type { Panel } from './panel';

/** Feature areas by name, in the order in which they are built; undefined where a window lacks one. */
export type Wires = Record<string, ((panel: Panel) => void) | undefined>;

/** Longest work in ms before the page may draw and answer. */
const longestWork = 40;

/** Lets the page draw and answer. Where the browser can tell them apart, all other work waits for the building. */
const yieldToTrader = (): Promise<void> => globalThis.scheduler?.yield?.() ?? nextTask();

/**
 * Builds the features of a window. One that fails stops no other; `failed` hears its name. Who builds what waits for
 * answers from outside gives a `pause` in which they come in.
 */
export async function build(
  panel: Panel,
  features: Wires,
  failed?: (name: string) => void,
  pause = yieldToTrader,
): Promise<void> {
  let begin = performance.now();
  for (const [name, wire] of Object.entries(features)) {
    const isBuilt = guard(name, () => {
      wire?.(panel);
      return true;
    });
    if (!isBuilt) failed?.(name);
    if (performance.now() - begin < longestWork) continue;
    await pause();
    begin = performance.now();
  }
}
