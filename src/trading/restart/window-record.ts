import { fieldsOf, isRecord } from '../../shell/values/records';
import type { AccountKey } from '../accounts/account-key';
import type { Watch } from './watches';

/** What one window is doing, as the next start finds it. */
export interface WindowRecord {
  /** When it was last known to run. */
  at: number;
  /** The account that its chart trades on. */
  account?: AccountKey;
  watches: readonly Watch[];
}

/** The records of windows, by their ids. */
export type Records = Readonly<Record<string, WindowRecord>>;

/** The records in a stored value; a damaged one counts as none. */
export function recordsIn(stored: unknown): Records {
  const sound = Object.entries(fieldsOf(stored)).filter(
    ([, record]) => isRecord(record) && Number.isFinite(record.at) && Array.isArray(record.watches),
  );
  return Object.fromEntries(sound) as Records;
}
