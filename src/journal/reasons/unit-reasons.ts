/*
 * Looks up one unit in the consensus of a pass and has its arguments made from its row alone, with
 * the row itself as the metrics of the ranking.
 */
import { orderConsensusTimeframes } from '../panel/consensus-units';
import type { JournalPass } from '../pass/record';
import { frameName } from '../units';
import { journalDirectionalReasons } from './directional';
import type { ConsensusUnitEntry } from './types';

/** The arguments of one unit of the consensus; without a recent pass only its name. */
export function consensusUnitReasons(key: string, pass: JournalPass | undefined): ConsensusUnitEntry {
  const units = pass?.context.consensus.units ?? [];
  // Without a pass, or for a key outside the consensus, the empty object leaves `row` undefined
  // and the label falls back to the name of the unit.
  const { label = frameName(key), direction, row } = units.find(unit => unit.key === key) ?? {};
  const { now: time, settings } = pass?.market ?? {};
  const keys = orderConsensusTimeframes(units).map(unit => unit.key);
  if (!row || !settings || time === undefined) return { key, label, keys, direction, time, reasons: [] };
  const ranking = { technical: settings.technical, metrics: row };
  const { reasons } = journalDirectionalReasons([row], { ranking, asOf: time, scope: key });
  return { key, label, keys, direction, time, reasons };
}
