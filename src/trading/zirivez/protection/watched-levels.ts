import type { ZirivezPosition } from '../../types';
import type { ProtectionTag } from '../types';
import { type ContractGuard, unprotectedPosition } from './guard';

/** A level that only this page watches. Without a price it is a stop that is missing. */
export interface WatchedLevel {
  contractId: string;
  /** Account and contract, in words. */
  label: string;
  tag: ProtectionTag;
  price?: number;
  /** Absent while the entry that it belongs to has yet to fill. */
  position?: ZirivezPosition;
}

/** What would end, or go unsaid, if this page ended now. */
export function watchedLevels(guards: readonly ContractGuard[]): WatchedLevel[] {
  return guards.flatMap(guard => {
    const { contractId, label, plan, bracket } = guard;
    const { TP1, SL1 } = plan?.levels ?? {};
    const levels: WatchedLevel[] = [];
    if (TP1 !== undefined)
      levels.push({ contractId, label, tag: 'TP1', price: TP1, position: plan!.position });
    if (SL1 !== undefined)
      levels.push({ contractId, label, tag: 'SL1', price: SL1, position: plan!.position });
    const bare = unprotectedPosition(guard);
    if (bare || (bracket && !plan)) levels.push({ contractId, label, tag: 'SL1', position: bare });
    return levels;
  });
}
