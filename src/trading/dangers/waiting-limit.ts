import type { AccountKey } from '../accounts/account-key';
import { closedMarketLimit } from '../market-hours';
import type { RiskLiquidation } from '../risk/types';
import type { Dangers } from './dangers';

/** Has a limit told that is reached while nothing can be sold. `waiting` gives its rule for as long as that lasts. */
export function tellWaitingLimit(
  { watch }: Pick<Dangers, 'watch'>,
  account: AccountKey,
  about: string,
  waiting: () => RiskLiquidation | undefined,
): void {
  const rule = waiting();
  if (!rule) return;
  const text = `${about} · ${rule.label}, ${closedMarketLimit}`;
  const stands = () => waiting() !== undefined;
  watch({ account, name: 'closed market', text, stands, keepsTime: true }, 0);
}
