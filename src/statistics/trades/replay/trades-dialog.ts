/*
 * Shows the closed trades of the running replay as table rows in a modal dialog. The button opens
 * the dialog and draws it once; after that the caller runs the returned `draw` whenever the replay
 * may have changed. `draw` does nothing while the dialog is closed, and it skips the page when the
 * contract name, trades and costs read the same as at the last painting.
 */
import { html, render } from 'lit-html';
import { missing, number, quoteDateTime } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { color, paintText } from '../../../shell/paint';
import { replayTrades } from '../../../trading/simulated/ledger';
import type { ReplayTrade } from '../../../trading/simulated/types';
import { cellParts } from '../cell-parts';
import { heldClock, usd } from '../figures/formats';
import { replayNet } from '../figures/replay-net';
import type { RecordedReplay } from './types';

function tradeLine(trade: ReplayTrade, { contract, costs }: RecordedReplay) {
  const { id, quantity, entry, exit, gross } = trade;
  // A trade without a dollar value has no net result: its gross shows in points times contracts
  // and its net as missing. Commission and fee are per contract, so 3 contracts at a commission of
  // 0.5 show 1.5.
  const net = trade.usd ? replayNet(trade, costs) : undefined;
  return html`<tr>
    <td>${id}</td><td>${contract.name}</td><td>${quantity}</td>
    <td>${cellParts(quoteDateTime(entry.time))}</td><td>${cellParts(quoteDateTime(exit.time))}</td>
    <td>${heldClock(exit.time - entry.time)}</td><td>${number(entry.price)}</td><td>${number(exit.price)}</td>
    <td class=${color(gross)}>${trade.usd ? usd(gross) : `${number(gross)} pts × contrats`}</td>
    <td>${usd(quantity * costs.commission)}</td><td>${usd(quantity * costs.fee)}</td>
    <td class=${color(net)}>${net === undefined ? missing : usd(net)}</td>
    <td>${trade.direction > 0 ? 'Long' : 'Short'}</td>
  </tr>`;
}

/** The dialog "Transactions simulées". Gives its draw, which closes it once the replay has ended. */
export function setupReplayTrades(running: () => RecordedReplay | undefined): () => void {
  const dialog = $<HTMLDialogElement>('replay-trades-dialog')!;
  const [summary, rows] = [$('replay-trades-summary')!, $('replay-trades-rows')!];
  // What the rows now show. It outlives a closing of the dialog, so reopening on unchanged trades
  // keeps the rows already there.
  let drawn: string | undefined;

  function draw(): void {
    if (!dialog.open) return;
    const state = running();
    if (!state) {
      dialog.close();
      return;
    }
    const trades = replayTrades(state.orders, state.contract, state.last?.time);
    // Taken before the `reverse` below, which turns the array in place.
    const signature = JSON.stringify([state.contract.name, trades, state.costs]);
    if (signature === drawn) return;
    drawn = signature;
    paintText(
      summary,
      trades.length
        ? `${trades.length} clôture(s) simulée(s) · TP/SL rattachés à leur entrée · Sorties manuelles FIFO`
        : 'Aucune transaction clôturée. Les sorties simulées apparaîtront ici.',
    );
    render(
      trades.reverse().map(trade => tradeLine(trade, state)),
      rows,
    );
  }

  $('open-replay-trades')!.addEventListener('click', () => {
    if (!running() || dialog.open) return;
    dialog.showModal();
    dialog.ownerDocument.defaultView?.focus();
    // Has to follow `showModal`, since `draw` returns at once on a closed dialog.
    draw();
  });
  return draw;
}
