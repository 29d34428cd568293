import { isRecord } from '../../shell/values/records';
import type { AccountKey } from '../accounts/account-key';

/** One contract for each of the leader's, in hundredths. */
export const leaderRatio = 100;

/** A ratio is a whole number of hundredths above 0. */
export const validRatio = (ratio: unknown): ratio is number =>
  Number.isSafeInteger(ratio) && (ratio as number) > 0;

/** An account's share of the leader's quantity, rounded down; nothing below one contract. */
export function scaledGroupQuantity(quantity: number, ratio: number | undefined): number | undefined {
  if (!Number.isSafeInteger(quantity) || !validRatio(ratio)) return undefined;
  const scaled = Number((BigInt(quantity) * BigInt(ratio)) / 100n);
  return Number.isSafeInteger(scaled) && scaled > 0 ? scaled : undefined;
}

/** The valid ratios of a stored record. */
export function storedRatios(stored: unknown): [AccountKey, number][] {
  if (!isRecord(stored)) return [];
  return Object.entries(stored).filter((entry): entry is [string, number] => validRatio(entry[1]));
}
