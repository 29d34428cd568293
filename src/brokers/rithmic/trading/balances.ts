import { decimal, missing } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { color, paint, paintHidden } from '../../../shell/paint';
import type { RithmicAccount } from '../connection';
import type { RithmicSnapshot } from './state';

const formats = new Map<string, ReturnType<typeof decimal>>();

function money(amount: number | undefined, currency = ''): string {
  if (!/^[A-Z]{3}$/.test(currency)) return missing;
  if (!formats.has(currency))
    formats.set(currency, decimal({ style: 'currency', currency, currencyDisplay: 'code' }));
  return formats.get(currency)!(amount);
}

/** Shows the money of the chart's Rithmic account; without one, nothing. */
export function renderRithmicBalances(
  account: RithmicAccount | undefined,
  snapshot: RithmicSnapshot | undefined,
): void {
  paintHidden($('rithmic-pnl')!, !account);
  if (!account) return;
  for (const field of ['balance', 'daily', 'open', 'minimum'] as const) {
    const amount = snapshot?.error ? undefined : snapshot?.balances?.[field];
    const isResult = field === 'daily' || field === 'open';
    paint($(`rithmic-${field}`)!, money(amount, account.currency), isResult ? color(amount) : '');
  }
}
