import { newYorkDate } from '../../market-time/time/clock';

/** The market of which the tabs speak. */
export interface TabContext {
  /** The replay's clock during a replay. */
  now: number;
  /** The name of the shown contract, "Nasdaq-100" without one. */
  scope: string;
  replay: boolean;
  /** The shown contract, when it is a stock. */
  symbol?: string;
}

/** Live, or the day that is replayed: what was loaded for one doesn't hold for another. */
export const periodOf = ({ replay, now }: TabContext): string => (replay ? String(newYorkDate(now)) : 'live');

/** Whether two contexts tell of the same instrument in the same period. */
export const isSameSubject = (a: TabContext, b: TabContext): boolean =>
  a.scope === b.scope && periodOf(a) === periodOf(b);
