import { number, replayBalanceUSD, replaySessionDate } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { paint, paintHidden, paintText } from '../../../shell/paint';
import { moneyColor } from '../../../trading/desk/money';
import { renderRiskStatus } from '../../../trading/risk/status-line';
import { replayNetPnl } from '../../../trading/simulated/ledger';
import { replayRisk } from '../account-risk';
import { positionName } from '../messages';
import { resultText } from '../tickets';
import type { AccountHost } from '../types';

/** The balance, the results and the risk of the simulated account. Gives what draws them. */
export function createAccountBlock(host: AccountHost): () => void {
  const [block, position, status] = ['pnl', 'position', 'risk-status'].map(name => $(`replay-${name}`)!);
  const [start, equity, session, open, daily] = [
    'starting-balance',
    'equity',
    'session',
    'unrealized',
    'daily',
  ].map(name => $(`replay-pnl-${name}`)!);

  return function renderReplayPnl() {
    const state = host.running();
    paintHidden(block, !state);
    if (!state) return;
    const pnl = replayNetPnl(state);
    const { quantity, average, usd } = pnl;
    renderRiskStatus(status, replayRisk(host, state, pnl).risk);
    paintText(start, `Départ ${replayBalanceUSD(state.startingBalance)}`);
    paint(equity, replayBalanceUSD(pnl.equity), moneyColor(pnl.equity! - state.startingBalance));
    paintText(position, positionName(quantity) + (quantity ? ` @ ${number(average)}` : ''));
    paintText(session, `Séance du ${replaySessionDate(state.pnlSession.end)} · NY`);
    paint(open, resultText(pnl.openNet, usd), moneyColor(pnl.openNet));
    paint(daily, resultText(pnl.daily, usd), moneyColor(pnl.daily));
  };
}
