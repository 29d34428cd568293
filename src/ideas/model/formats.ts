import { replayBalanceUSD } from '../../shell/formats';

/** An amount in US dollars. */
export const usd = replayBalanceUSD;

/** The ending of a French word for a count: none for exactly one. */
export const plural = (count: number): string => (count === 1 ? '' : 's');

/** Joins the parts that there are. */
export const joinParts = (separator: string, parts: readonly (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(separator);
