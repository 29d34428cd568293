import { setupIbkrHistoryDialog } from '../../brokers/history/dialog';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

/** Lets the chart's deepest history open the whole archive of IBKR, where this window reaches the relay. */
export function wireIbkrHistory({ ibkr, relayHistory }: Panel): void {
  if (!ibkr || !relayHistory) return;
  const open = setupIbkrHistoryDialog($<HTMLDialogElement>('ibkr-history-dialog'), {
    microTransport: ibkr.microTransport,
    updateIbkrRelay: ibkr.update,
    startIbkrRelay: () => ibkr.ensure(),
  });
  if (!open) return;
  relayHistory.open = ({ contract, feedProvider }, frame) => {
    if (contract && feedProvider === 'ibkr')
      open({ symbol: contract.name, frame, tickSize: contract.tickSize, source: 'chart' });
  };
}
