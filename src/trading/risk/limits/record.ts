import { fieldsOf, isRecord } from '../../../shell/values/records';
import type { AccountRuleKey, RiskConfig, RiskGuards, RiskLiquidation, RiskLocks } from '../types';
import { defaultRisk, isSoundConfig, riskLiquidationAction, sameMaximumBasis } from './limits';

/** What is stored of an account beside its guards. */
export interface RiskRecord {
  config: RiskConfig;
  locks: RiskLocks;
  /** Something is stored that makes no sense. What the trader had set isn't known, so it isn't off. */
  damaged?: true;
}

/** A change of the locks alone. It is laid over whatever is stored by then, so it never brings old settings back. */
export type LockChange = (record: RiskRecord) => RiskLocks;

const hasFields = (value: unknown) => value === undefined || value === null || isRecord(value);

/** The record in a stored value; what it lacks is off. */
export function readRecord(stored: unknown): RiskRecord {
  const { config: given, locks } = fieldsOf(stored) as Partial<RiskRecord>;
  const set = Object.entries(fieldsOf(given)).filter(([, value]) => value !== undefined && value !== null);
  const config: RiskConfig = { ...defaultRisk, ...Object.fromEntries(set) };
  if (![stored, given, locks].every(hasFields) || !isSoundConfig(config))
    return { config: defaultRisk, locks: {}, damaged: true };
  return { config, locks: { ...fieldsOf(locks) } };
}

/** The guards in a stored value. */
export const readGuards = (stored: unknown): RiskGuards => ({ ...fieldsOf(stored) });

/** The record after some changes of its locks. */
export const withChanges = (record: RiskRecord, changes: readonly LockChange[]): RiskRecord =>
  changes.reduce((before, change) => ({ config: before.config, locks: change(before) }), record);

/** The locks without all that a limit on the account left in them. */
function withoutLimit(key: AccountRuleKey, { [key]: _lock, liquidated, ...locks }: RiskLocks): RiskLocks {
  if (!liquidated) return locks;
  const { [key]: _done, ...others } = liquidated;
  return { ...locks, liquidated: others };
}

/** Whether what a limit has left in the locks counts under other settings, too. */
function outlives(key: AccountRuleKey, { config: before, locks }: RiskRecord, after: RiskConfig): boolean {
  if (key === 'maximum') return sameMaximumBasis(before, after);
  // The day stays blocked, whatever is set. A limit that had only closed doesn't block before it is judged again.
  const hasBlocked = locks[key] === locks[`${key}Block`];
  const hasClosed = locks[key] === locks.liquidated?.[key];
  const blocks = !hasClosed && riskLiquidationAction(before[`${key}Action`]) === 'liquidate-block';
  return (
    hasBlocked || blocks || (before[key].value === after[key].value && before[key].unit === after[key].unit)
  );
}

/** What is left of a record's locks under other settings: a limit with another figure is yet to be judged. */
export const locksUnder = (config: RiskConfig, record: RiskRecord): RiskLocks =>
  (['daily', 'gain', 'maximum'] as const)
    .filter(key => !outlives(key, record, config))
    .reduce((locks, key) => withoutLimit(key, locks), record.locks);

/** The record with new settings. */
export const withConfig = (record: RiskRecord, config: RiskConfig): RiskRecord => ({
  config,
  locks: locksUnder(config, record),
});

function withoutTradeExit(locks: RiskLocks, positionKey: string | undefined): RiskLocks {
  const { tradeExit, ...others } = locks;
  return tradeExit?.positionKey === positionKey ? others : locks;
}

/** The locks once a liquidation is done. A rule that blocks leaves no mark: it goes on closing what opens. */
export function afterLiquidation(locks: RiskLocks, rule: RiskLiquidation): RiskLocks {
  if (rule.key === 'trade') return withoutTradeExit(locks, rule.positionKey);
  // New settings that were saved meanwhile may have lifted the lock.
  if (rule.blocked || locks[rule.key] !== rule.session) return locks;
  return { ...locks, liquidated: { ...locks.liquidated, [rule.key]: rule.session } };
}

/** What an evaluation of `before` against a reference balance changed in the locks; nothing when they are the same. */
export function lockChange(
  before: RiskRecord,
  after: RiskLocks,
  reference: number | undefined,
): LockChange | undefined {
  const keys = (
    ['daily', 'gain', 'dailyBlock', 'gainBlock', 'maximum', 'trade', 'tradeExit'] as const
  ).filter(key => after[key] !== before.locks[key]);
  if (!keys.length) return undefined;
  return ({ config, locks }) => {
    // The reference may have been fixed meanwhile. That alone makes no other limit.
    const judged = config.reference === reference ? { ...before.config, reference } : before.config;
    const standing = locksUnder(config, { config: judged, locks: after });
    const set = keys.filter(key => standing[key] !== undefined);
    const gone = keys.includes('tradeExit') ? before.locks.tradeExit : undefined;
    return {
      ...(gone ? withoutTradeExit(locks, gone.positionKey) : locks),
      ...Object.fromEntries(set.map(key => [key, after[key]])),
    };
  };
}
