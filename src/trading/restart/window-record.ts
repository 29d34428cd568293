import { fieldsOf, isRecord, readFields } from '../../shell/values/records';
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

const isText = (stored: unknown) => stored === undefined || typeof stored === 'string';
const isPart = (stored: unknown) => stored === undefined || isRecord(stored);

const isWatch = (stored: unknown): stored is Watch =>
  isRecord(stored) &&
  typeof stored.key === 'string' &&
  typeof stored.text === 'string' &&
  isText(stored.account) &&
  isPart(stored.position) &&
  isPart(stored.level) &&
  isPart(fieldsOf(stored.level).position);

/** The records in a stored value, without what is damaged. `past` takes the moments at which their windows ran. */
export const recordsIn = (stored: unknown, past: (moment: number) => number): Records =>
  readFields(stored, record => {
    if (!isRecord(record) || typeof record.at !== 'number' || !Array.isArray(record.watches))
      return undefined;
    const account = typeof record.account === 'string' ? record.account : undefined;
    return { at: past(record.at), account, watches: record.watches.filter(isWatch) };
  });
