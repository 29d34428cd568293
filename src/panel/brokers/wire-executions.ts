/*
 * Builds a context of accounts and readers from the panel whenever it is asked for, and hides the
 * button that opens the executions dialog while that context holds no account. The pass, broker
 * news, a timer and one first call refresh the button, and the dialog too once it exists.
 */
import { executionAccounts } from '../../brokers/executions/accounts';
import type { setupTransactions } from '../../brokers/executions/dialog';
import type { ExecutionContext } from '../../brokers/executions/types';
import { contractNameOf } from '../../feeds/contracts/contract-name';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import { passOrder } from '../../tables-alerts/panel-pass';
import { needed } from '../needed';
import type { Panel } from '../panel';

function contextOf(panel: Panel): ExecutionContext {
  // A replay drops the token here and empties the account list below, so the button hides even
  // while brokers stay connected.
  const token = panel.replayMarket ? undefined : panel.token;
  const ibkr = panel.ibkrTrading && panel.ibkr?.accounts.summary();
  const view = panel.trading?.zirivez.view();
  return {
    token,
    accounts: panel.replayMarket
      ? []
      : executionAccounts(token ? panel.zirivezAccounts : [], ibkr, panel.rithmic?.accounts() ?? []),
    contractName: id => contractNameOf(id, panel.contracts),
    chartAccount: panel.trading?.accounts.chartAccount(),
    session: view && { accountKey: String(view.account.id), trades: view.stats?.trades },
    mode: ibkr?.mode,
    // Looked up when called, not when the context is built. IBKR trading is optional on the panel,
    // so this may be asked only where it was wired.
    executions: () => panel.ibkrTrading!.executions(),
    rithmicFills: (...asked) => panel.rithmic!.fills(...asked),
  };
}

/** Offers the executions of all brokers while an account is connected. The dialog's code is loaded at its first use. */
export function wireExecutions(panel: Panel): void {
  if (panel.mode.detached) return;
  needed(panel.trading, 'trading');
  const opener = $('open-zirivez-trades')!;
  let dialog: ReturnType<typeof setupTransactions> | undefined;

  function syncTransactionAccess(): void {
    paintHidden(opener, !contextOf(panel).accounts.length);
    dialog?.sync();
  }

  opener.addEventListener('click', () =>
    guard('transactions', async () => {
      const code = await import('../../brokers/executions/dialog');
      // Two clicks during the first load both get here; `??=` lets the second reuse the first
      // one's dialog. The dialog receives a function, so it can ask for the panel's state of that
      // moment.
      dialog ??= code.setupTransactions(() => contextOf(panel), panel.local);
      dialog.open();
    }),
  );
  panel.pass?.add(passOrder.dialogs, 'transactions', syncTransactionAccess);
  panel.followBrokers?.(syncTransactionAccess);
  // A tick too: a closed market brings no pass.
  panel.ticks.add(1000, 60, 'transactions', syncTransactionAccess);
  syncTransactionAccess();
  if (!panel.mode.android) makeToolDetachable($<HTMLDialogElement>('zirivez-trades-dialog')!, [opener.id]);
}
