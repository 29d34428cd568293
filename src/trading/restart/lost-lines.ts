import { steadyNow } from '../../shell/steady-clock';
import { type StayingWarning, understood } from '../dangers/dangers';
import type { Verdict, Watch } from './watches';
import type { WindowRecords } from './window-records';

/** What the lines need of the panel. */
export interface LostLinesNeeds {
  records: Pick<WindowRecords, 'lost' | 'settle'>;
  /** What is known of a watch that was found lost at `since` of the steady clock. */
  judge(watch: Watch, since: number): Verdict;
  alarm(watch: Watch): void;
}

/**
 * For how many ms the account of a lost watch may take to show whether it is still needed: not quite four looks, for the
 * trader must know within five.
 */
const patience = 3900;

/** The staying lines on what ended with its window: each is rung once, and goes when it no longer holds or was read. */
export function createLostLines({ records, judge, alarm }: LostLinesNeeds) {
  /** When each was found lost, and whether it has rung. What the first look finds had ended before this window began. */
  let known: Map<string, { since: number; rung?: boolean }> | undefined;
  const begun = steadyNow();
  let shown: Watch[] = [];

  return {
    /** To be called every second. */
    follow(now = steadyNow()): void {
      const lost = records.lost();
      const found = new Map(lost.map(({ key }) => [key, known?.get(key) ?? { since: known ? now : begun }]));
      known = found;
      const over = new Set<string>();
      shown = lost.filter(watch => {
        const { since } = found.get(watch.key)!;
        const verdict = judge(watch, since);
        if (verdict === 'over') over.add(watch.key);
        return verdict === 'stands' || (verdict === 'unknown' && now - since >= patience);
      });
      for (const watch of shown) {
        const state = found.get(watch.key)!;
        if (!state.rung && !watch.isQuiet) alarm(watch);
        state.rung = true;
      }
      if (over.size) records.settle(({ key }) => over.has(key));
    },
    warnings: (): StayingWarning[] =>
      shown.map(({ key, account = '', text, isQuiet }) => ({
        key: `lost ${key}`,
        accountId: account,
        text,
        urgent: !isQuiet,
        actions: [
          understood(() => {
            shown = shown.filter(watch => watch.key !== key);
            records.settle(watch => watch.key === key);
          }),
        ],
      })),
  };
}
