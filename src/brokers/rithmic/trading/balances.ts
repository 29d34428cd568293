/*
 * Paints four amounts of the chart's account into their elements, or hides the whole block without
 * an account.
 */
import { $ } from '../../../shell/lookup';
import { color, paint, paintHidden } from '../../../shell/paint';
import { accountMoney } from '../../lane/account-money';
import type { RithmicAccount } from '../connection';
import type { RithmicSnapshot } from './state';

/** Shows the money of the chart's Rithmic account; without one, nothing. */
export function renderRithmicBalances(
  account: RithmicAccount | undefined,
  snapshot: RithmicSnapshot | undefined,
): void {
  paintHidden($('rithmic-pnl')!, !account);
  if (!account) return;
  for (const field of ['balance', 'daily', 'open', 'minimum'] as const) {
    // An error drops amounts that the snapshot may still hold, so old money isn't shown as
    // current. Only the two results are coloured.
    const amount = snapshot?.error ? undefined : snapshot?.balances?.[field];
    const isResult = field === 'daily' || field === 'open';
    paint($(`rithmic-${field}`)!, accountMoney(amount, account.currency), isResult ? color(amount) : '');
  }
}
