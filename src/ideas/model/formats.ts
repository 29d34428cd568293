import { replayBalanceUSD } from '../../shell/formats';

/** An amount in US dollars. */
export const usd = replayBalanceUSD;

/** Joins the parts that there are. */
export const joinParts = (separator: string, parts: readonly (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(separator);
