import { fieldsOf, isRecord } from '../../../shell/values/records';
import type { RiskConfig, RiskGuards, RiskLiquidation, RiskLocks } from '../types';
import { defaultRisk, isSoundConfig, sameMaximumBasis } from './limits';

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

/** The locks without all that the maximum loss left in them. */
export function withoutMaximumLock({ maximum: _lock, liquidated, ...locks }: RiskLocks): RiskLocks {
  if (!liquidated) return locks;
  const { maximum: _done, ...others } = liquidated;
  return { ...locks, liquidated: others };
}

/** The record with new settings. Only another maximum loss lifts a lock: the others hold for their day. */
export function withConfig({ config: before, locks }: RiskRecord, config: RiskConfig): RiskRecord {
  return { config, locks: sameMaximumBasis(before, config) ? locks : withoutMaximumLock(locks) };
}

function withoutTradeExit(locks: RiskLocks, positionKey: string | undefined): RiskLocks {
  const { tradeExit, ...others } = locks;
  return tradeExit?.positionKey === positionKey ? others : locks;
}

/** The locks once a liquidation is done. A rule that blocks leaves no mark: it goes on closing what opens. */
export function afterLiquidation(locks: RiskLocks, rule: RiskLiquidation): RiskLocks {
  if (rule.key === 'trade') return withoutTradeExit(locks, rule.positionKey);
  return rule.blocked ? locks : { ...locks, liquidated: { ...locks.liquidated, [rule.key]: rule.session } };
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
    const sameMaximum =
      sameMaximumBasis(before.config, config) || sameMaximumBasis({ ...before.config, reference }, config);
    // A maximum that was replaced meanwhile is judged anew by its own figure.
    const set = keys.filter(key => after[key] !== undefined && (key !== 'maximum' || sameMaximum));
    const gone = keys.includes('tradeExit') ? before.locks.tradeExit : undefined;
    return {
      ...(gone ? withoutTradeExit(locks, gone.positionKey) : locks),
      ...Object.fromEntries(set.map(key => [key, after[key]])),
    };
  };
}
