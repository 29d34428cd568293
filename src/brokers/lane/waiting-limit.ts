import type { AccountKey } from '../../trading/accounts/account-key';
import type { Dangers } from '../../trading/dangers/dangers';
import { closedMarketLimit } from '../../trading/market-hours';
import type { RiskLiquidation } from '../../trading/risk/types';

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
  watch({ account, name: 'closed market', text, stands, whileBusy: true, keepsTime: true }, 0);
}
