/** A job that someone waits for, beside the least that it could take and what it should. */
export interface Job {
  job: string;
  anchor: string;
  now: string;
  aim: string;
}

/** How the jobs are measured. */
export interface Measuring {
  /** The folder of the built pages. */
  pages: string;
  /** Only to see that a measurement works: on a small input, once. */
  isSmall: boolean;
}

/** Seconds as the table shows them. */
export const seconds = (ms: number): string => `${(ms / 1000).toFixed(ms < 10_000 ? 2 : 1)} s`;

/** The middle one of some values. */
export const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[values.length >> 1];

/** How long some work takes, in ms. */
export async function timed(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}
