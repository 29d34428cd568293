import { setupOrderJournal } from '../../brokers/order-journal/journal';
import { contractNameOf } from '../../feeds/contracts/contract-name';
import type { Panel } from '../panel';

/** Gives the order journal the accounts of all brokers. */
export function wireOrderJournal(panel: Panel): void {
  if (panel.mode.detached) return;
  const journal = setupOrderJournal(panel.local, () => {
    const ibkr = panel.ibkr?.accounts.summary();
    return {
      token: panel.token,
      zirivez: panel.zirivezAccounts,
      ibkr: ibkr?.connected ? ibkr.accounts : [],
      pollIbkr: () => panel.ibkr?.accounts.pollNow(),
      rithmic: panel.rithmic?.accounts() ?? [],
      rithmicOrders: (...asked) => panel.rithmicTrading!.readRithmicOrders(...asked),
      contractName: id => contractNameOf(id, panel.contracts),
    };
  });
  panel.followBrokers?.(() => {
    journal.capture(panel.ibkr?.accounts.snapshot());
    journal.draw();
  });
  // No event tells the open dialog that VevozudU's accounts have come.
  panel.ticks.add(1000, 60, 'order journal', journal.draw);
}
