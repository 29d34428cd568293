/*
 * Turns an execution of one of three brokers into a table row. `cellsOf` brings their differing
 * fields to one shape, and `executionLine` lays that shape out in the same columns, with a
 * placeholder where a broker gives no value.
 */
import { html, nothing } from 'lit-html';
import { missing, number, quoteDateTime } from '../../shell/formats';
import { color } from '../../shell/paint';
import { zirivezTradeNet } from '../../trading/open-pnl';
import type { ExecutionRow } from './types';

/**
 * Keys are matched without conversion: the number 0 is found, the text '0' isn't.
 */
const sides = new Map<unknown, string>([
  ...[0, 'BOT', 'BUY'].map(code => [code, 'Achat'] as const),
  ...[1, 'SLD', 'SELL'].map(code => [code, 'Vente'] as const),
]);

const money = (amount: number | undefined, currency: string | undefined) =>
  Number.isFinite(amount) && currency ? `${number(amount)} ${currency}` : missing;

function cellsOf(row: ExecutionRow, contractName: (id: string) => string) {
  if ('zirivez' in row) {
    // Kept as a number beside its formatted text, because the colour of the cell is chosen from
    // the number.
    const net = zirivezTradeNet(row);
    const amounts = [row.price, row.profitAndLoss, row.fees].map(number);
    return {
      name: contractName(row.contractId),
      size: row.size,
      amounts,
      commission: number(row.commissions),
      net,
      result: number(net),
    };
  }
  // The three amounts stand for price, gross PnL and fees; the last two stay missing for these
  // brokers, so that the columns still line up.
  const isIbkr = 'ibkr' in row;
  return {
    name: row.symbol,
    size: row.quantity,
    amounts: [isIbkr ? money(row.price, row.currency) : number(row.price), missing, missing],
    commission: money(row.commission, row.pnlCurrency),
    net: row.realized,
    result: isIbkr ? number(row.realized) : money(row.realized, row.pnlCurrency),
  };
}

/** One execution as a row of the table. */
export function executionLine(row: ExecutionRow, contractName: (id: string) => string, account = missing) {
  const { name, size, amounts, commission, net, result } = cellsOf(row, contractName);
  const hint = (text: string) => ('ibkr' in row ? text : nothing);
  return html`<tr title=${hint(`Exécution ${row.id}`)}>
    <td>${account}</td><td>${quoteDateTime(row.time)}</td><td>${name ?? missing}</td>
    <td>${sides.get(row.side) ?? missing}</td><td>${size ?? missing}</td>
    ${amounts.map(amount => html`<td>${amount}</td>`)}
    <td title=${hint('Frais et commissions rapportés par TWS.')}>${commission}</td>
    <td class=${color(net)}
      title=${hint('PnL réalisé fourni par TWS. La devise des commissions est indiquée séparément.')}>${result}</td>
  </tr>`;
}
