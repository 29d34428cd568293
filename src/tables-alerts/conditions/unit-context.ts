import type { Bar, BarSeries } from '../../market-time/types';

/** Gives the result kept under a name, or has it worked out first. */
export type Study = <Result>(name: string, detect: () => Result) => Result;

const studies = new WeakMap<readonly Bar[], { revision: number; study: Study }>();

/**
 * What detectors found on the closed bars of a unit, until these change. Alerts, filters and rules ask about the same
 * bars many times: who gives the same name must mean the same detector and settings.
 */
export function unitContext({ closed, revision }: Pick<BarSeries, 'closed' | 'revision'>): Study {
  let known = studies.get(closed);
  if (known?.revision !== revision) {
    const results = new Map<string, unknown>();
    known = {
      revision,
      study<Result>(name: string, detect: () => Result) {
        if (!results.has(name)) results.set(name, detect());
        return results.get(name) as Result;
      },
    };
    studies.set(closed, known);
  }
  return known.study;
}
