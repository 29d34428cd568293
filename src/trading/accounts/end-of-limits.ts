import type { RiskState } from '../risk/types';
import type { AccountKey } from './account-key';
import type { Departure } from './types';

/** An account whose limits act for as long as this page looks after it. */
export interface LimitedAccount {
  /** The account in words. */
  name: string;
  /** What its limits say now. */
  risk: RiskState;
  /** They can see a position. */
  isOpen: boolean;
  /** An order works that may open one, or an entry has left since the last read. */
  mayOpen: boolean;
}

/** Whether these limits close anything: a pause alone doesn't. */
export const hasLimits = (risk: RiskState): boolean =>
  risk.active && (risk.ready !== undefined || risk.pauseUntil === undefined);

/** What the trader must know of an order that he leaves behind on an account with limits. */
export const orderWithoutLimits = (name: string): string =>
  `${name} : les limites de risque ne liquideront pas la position qu’un ordre peut encore ouvrir.`;

/** What the trader must know before the watch over an account's limits ends. */
export function endOfLimits(departure: Departure, { name, risk, isOpen, mayOpen }: LimitedAccount): string[] {
  if (!hasLimits(risk)) return [];
  if (isOpen) return [`${name} : les limites de risque ne liquideront plus la position ouverte.`];
  // An order may be left overnight: closing the window would ask about it each time.
  if (!mayOpen || departure === 'window') return [];
  return [orderWithoutLimits(name)];
}

/** The accounts at a relay whose limits end with a departure: they act whatever contract or feed the chart shows. */
export const leftAtRelay = (
  departure: Departure,
  watched: readonly AccountKey[],
  kept: readonly AccountKey[],
): AccountKey[] =>
  ['contract', 'feed', 'disconnect'].includes(departure) ? [] : watched.filter(key => !kept.includes(key));
