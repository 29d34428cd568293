import { steadyNow } from '../../shell/steady-clock';
import type { AccountKey } from '../accounts/account-key';
import type { BrokerView } from '../zirivez/types';
import { createLostLines, type LostLinesNeeds } from './lost-lines';
import {
  followPositions,
  judgeLevel,
  judgePosition,
  type PositionNeeds,
  type Verdict,
  type Watch,
} from './watches';
import { createWindowRecords, type WindowRecord, type WindowRecordsNeeds } from './window-records';

/** What a window needs to tell what ended with the one before it. */
interface RestartNeeds
  extends WindowRecordsNeeds,
    Omit<PositionNeeds, 'leave'>,
    Pick<LostLinesNeeds, 'alarm'> {
  /** What VevozudU's lists tell of one of its accounts. */
  view(account: AccountKey): BrokerView | undefined;
  /** The account is on the chart again, or linked to it. */
  isBack(account: AccountKey): boolean;
  /** Linked accounts are traded together. */
  isGrouped(): boolean;
}

/** Notes what this window does for the trader, and names what ended with another one. */
export function createRestart(needs: RestartNeeds) {
  const { view, isBack, isGrouped, holding, alarm } = needs;
  const records = createWindowRecords(needs);
  const positions = followPositions({ ...needs, leave: records.leave });
  /** What had ended before this window began. */
  let taken = new Set<string>();

  function judge({ key, level, position, account = '' }: Watch, since: number): Verdict {
    if (level) return judgeLevel(level, view(account), since);
    // The group of a window that ended beside this one is no concern of its trader's here.
    if (key === 'group') return isGrouped() ? 'over' : taken.has(key) ? 'stands' : 'unseen';
    if (!position) return 'stands';
    const isOver = isBack(account) && !position.undone;
    return isOver ? 'over' : judgePosition(position, holding(account), since, steadyNow());
  }

  const lines = createLostLines({ records, judge, alarm });
  return {
    records,
    positions,
    warnings: lines.warnings,
    /** Gives what the window before this one was doing. Its account is then this window's. */
    async resume(stored: unknown): Promise<WindowRecord | undefined> {
      const record = await records.resume(stored);
      taken = new Set(records.lost().map(({ key }) => key));
      // Every read that begins from now on tells whether what was lost is still needed.
      lines.follow();
      return record;
    },
    /** Notes what this window does now, beside its watch over positions. False when no storage takes it. */
    keep(account: AccountKey | undefined, duties: readonly Watch[]): Promise<boolean> {
      const watches = [...duties, ...positions.watches()];
      const kept = new Set(watches.map(({ key }) => key));
      records.settle(({ key }) => kept.has(key));
      return records.keep({ account, watches });
    },
    /** To be called every second. */
    look: () => void records.look().then(() => lines.follow()),
    /** The accounts that are read to tell whether what was lost on them still matters. */
    followed: (): AccountKey[] =>
      records
        .lost()
        .flatMap(({ level, position, account }) => (account && (level ?? position) ? account : [])),
  };
}
