/*
 * Lets the trader pick accounts, weekdays, months and years, and shows the matching executions
 * page by page. Ticking a box changes the chosen filters and marks them as edited, but reads
 * nothing: `apply` hands them to the query when the form is submitted, and also when the dialog
 * opens. The query calls `draw` when it has news, and `draw` takes its data afresh from
 * `context()` and `query.found()`. Outside calls of `sync` bring in new accounts, a new token and
 * new session trades while the dialog is open.
 */
import { html, nothing, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { newYorkDate } from '../../market-time/time/clock';
import { missing, moment, number, pnlUSD, quoteDateTime } from '../../shell/formats';
import { counted } from '../../shell/french';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { color, paintText } from '../../shell/paint';
import { clamp } from '../../shell/values/clamp';
import { zirivezTradeNet } from '../../trading/open-pnl';
import { createExecutionQuery, type ExecutionFilters, type Found } from './query';
import type { ExecutionAccount, ExecutionContext, ExecutionRow } from './types';

const firstYear = 2024;
const monthName = moment({ month: 'short', timeZone: 'UTC' });
const months = Array.from({ length: 12 }, (_, month) => month);
const weekdayNames = ['Dim.', 'Lun.', 'Mar.', 'Mer.', 'Jeu.', 'Ven.', 'Sam.'];

const today = () => new Date(newYorkDate(Date.now()));
const keysOf = (accounts: ExecutionAccount[]) => accounts.map(({ key }) => key);

/** The boxes of the dialog "Transactions"; `edited` hears of each change by the trader. */
function createFilterForm(edited: () => void) {
  const everyAccount = $<HTMLInputElement>('zirivez-trades-all-accounts')!;
  let chosen: ExecutionFilters = {
    accounts: [],
    weekdays: [],
    months: [today().getUTCMonth()],
    years: [today().getUTCFullYear()],
  };
  /** Nothing until accounts have appeared. */
  let offered: ExecutionAccount[] | undefined;
  let shown = '';

  function choose(change: Partial<ExecutionFilters>): void {
    // Makes a new object instead of changing the old one: a running query still holds the former
    // filters, so its rows stay as they were until the next `apply`.
    chosen = { ...chosen, ...change };
    draw();
    edited();
  }

  function boxes<Value>(
    id: string,
    filter: keyof ExecutionFilters,
    values: Value[],
    label: (value: Value) => unknown,
  ) {
    const ticked = chosen[filter] as Value[];
    // Flips one value and keeps the order of `values`: with 8 ticked, toggling 9 gives [8, 9], and
    // toggling 8 gives [].
    const toggle = (value: Value) =>
      choose({ [filter]: values.filter(one => ticked.includes(one) !== (one === value)) });
    const box = (value: Value) =>
      html`<label><input type="checkbox" value=${value} .checked=${live(ticked.includes(value))}
        @change=${() => toggle(value)}> ${label(value)}</label>`;
    render(values.map(box), $(`zirivez-trades-${id}`)!);
  }

  function draw(): void {
    const keys = keysOf(offered ?? []);
    const nameOf = (key: string) => offered![keys.indexOf(key)].name;
    const year = today().getUTCFullYear();
    const years = Array.from({ length: Math.max(1, year - firstYear + 1) }, (_, back) => year - back);
    boxes('accounts', 'accounts', keys, nameOf);
    boxes('days', 'weekdays', [1, 2, 3, 4, 5, 6, 0], day => weekdayNames[day]);
    boxes('months', 'months', months, month => monthName(Date.UTC(year, month)));
    boxes('years', 'years', years, String);
    everyAccount.disabled = !keys.length;
    everyAccount.checked = keys.length > 0 && chosen.accounts.length === keys.length;
    everyAccount.indeterminate = chosen.accounts.length > 0 && !everyAccount.checked;
  }

  everyAccount.addEventListener('change', () =>
    choose({ accounts: everyAccount.checked ? keysOf(offered!) : [] }),
  );
  $('zirivez-trades-all-months')!.addEventListener('click', () => choose({ months }));

  return {
    chosen: () => chosen,
    /** The next accounts are taken as the first ones. */
    forgetAccounts(): void {
      // Both resets are needed: with `shown` left as it was, the same accounts would meet the
      // early return in `offer`.
      offered = undefined;
      shown = '';
    },
    /** Follows the connected accounts and the year. Tells whether accounts came for the first time, or changed. */
    offer({ accounts, chartAccount }: ExecutionContext): 'first' | 'changed' | undefined {
      // Compares contents, so an equal list in a new array changes nothing, while a renamed
      // account or a new year redraws the boxes.
      const signature = JSON.stringify([accounts, today().getUTCFullYear()]);
      if (signature === shown) return undefined;
      shown = signature;
      const keys = keysOf(accounts);
      const isFirst = !offered && keys.length > 0;
      // The first time, the account of the chart is ticked, or else the first one. Later the
      // ticked accounts stay, and a new one joins them if the box for all was ticked: with A and B
      // both ticked, C comes ticked too; with A alone, it doesn't. That box has to be read here,
      // before `draw` sets it anew.
      const ticked = isFirst
        ? [keys.find(key => key === chartAccount) ?? keys[0]]
        : keys.filter(key => everyAccount.checked || chosen.accounts.includes(key));
      chosen = { ...chosen, accounts: ticked };
      // An empty list before the first account leaves this undefined, so that the accounts that
      // follow still count as the first.
      if (offered || isFirst) offered = accounts;
      draw();
      return isFirst ? 'first' : 'changed';
    },
  };
}

const sides = new Map<unknown, string>([
  ...[0, 'BOT', 'BUY'].map(code => [code, 'Achat'] as const),
  ...[1, 'SLD', 'SELL'].map(code => [code, 'Vente'] as const),
]);

/**
 * An amount without its currency is shown as missing rather than as a bare number.
 */
const money = (amount: number | undefined, currency: string | undefined) =>
  Number.isFinite(amount) && currency ? `${number(amount)} ${currency}` : missing;

function cellsOf(row: ExecutionRow, contractName: (id: string) => string) {
  if ('zirivez' in row) {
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

function executionLine(row: ExecutionRow, contractName: (id: string) => string, account = missing) {
  const { name, size, amounts, commission, net, result } = cellsOf(row, contractName);
  // `nothing` removes the attribute, so the rows of other brokers have no title at all.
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

const loading = 'Chargement de l’historique…';

function countText(rows: ExecutionRow[]): string {
  const count = `${counted(rows.length, 'ligne')} d’exécution`;
  // Rows of other brokers add no element. The sum is left out when the list is empty, where
  // `reduce` without a start value would throw.
  const nets = rows.flatMap(row => ('zirivez' in row ? zirivezTradeNet(row) : []));
  return nets.length ? `${count} · Net VevozudU ${pnlUSD(nets.reduce((sum, net) => sum + net))}` : count;
}

/** What the status line says of a query, a sentence each. */
export function statusParts(
  { accounts, brokers, rows, pending, errors }: Found,
  connected: boolean,
): string[] {
  if (!connected) return ['Connecte un compte VevozudU, IBKR ou Rithmic pour consulter les transactions.'];
  if (!accounts) return ['Coche au moins un compte, puis clique sur Afficher.'];
  // No broker means no range: the ticked months haven't begun, no month or year is ticked, or the
  // accounts are gone.
  if (!brokers.size) return ['Coche un mois et une année qui couvrent une période écoulée.'];
  const parts = rows.length ? [countText(rows)] : [];
  if (pending) parts.push(loading);
  parts.push(...errors);
  // Said only when there are no rows, no read under way and no errors. The notes on brokers are
  // added after this check, since they would otherwise keep the sentence from appearing.
  if (!parts.length) parts.push('Aucune exécution pour ces filtres.');
  if (brokers.has('ibkr'))
    parts.push(
      'IBKR · PnL réalisé fourni par TWS, coûts inclus. Le PnL brut par exécution reste indisponible.',
    );
  if (brokers.has('rithmic'))
    parts.push('Rithmic · exécutions fournies par le relais. Frais et PnL par exécution indisponibles.');
  return parts;
}

const pageSize = 100;

/** The dialog "Transactions": the executions of all connected accounts. */
export function setupTransactions(context: () => ExecutionContext, storage: StorageArea) {
  const dialog = $<HTMLDialogElement>('zirivez-trades-dialog')!;
  const previous = $<HTMLButtonElement>('zirivez-trades-previous')!;
  const next = $<HTMLButtonElement>('zirivez-trades-next')!;
  const query = createExecutionQuery(context, storage, draw);
  const form = createFilterForm(() => {
    isEdited = true;
    draw();
  });
  let token: string | undefined;
  // The list of session trades that was painted last; `sync` compares it by identity.
  let drawnSession: unknown;
  let isEdited = false;
  let page = 0;

  function draw(): void {
    if (!dialog.open) return;
    const { accounts, session, contractName } = context();
    drawnSession = session?.trades;
    const found = query.found();
    const parts = statusParts(found, accounts.length > 0);
    if (isEdited) parts.push('Filtres modifiés · Clique sur Afficher.');
    paintText($('zirivez-trades-status')!, parts.join(' | '));

    // No rows still make one page, and 250 rows make three, with `page` from 0 to 2.
    const pages = Math.max(1, Math.ceil(found.rows.length / pageSize));
    // The rows may have become fewer since the last drawing, and `turn` adds to the page without a
    // check.
    page = clamp(page, 0, pages - 1);
    $('zirivez-trades-pages')!.hidden = pages === 1;
    previous.disabled = page === 0;
    next.disabled = page === pages - 1;
    paintText($('zirivez-trades-page')!, `${page + 1} / ${pages}`);
    const names = new Map(accounts.map(({ key, name }) => [key, name]));
    const shown = found.rows.slice(page * pageSize, (page + 1) * pageSize);
    render(
      shown.map(row => executionLine(row, contractName, names.get(row.accountKey))),
      $('zirivez-trades-rows')!,
    );
  }

  /** True when the offered accounts have changed. */
  function syncOptions(): boolean {
    const now = context();
    // Rows read under another token are dropped, and the accounts are picked again as if for the
    // first time.
    if (now.token !== token) {
      token = now.token;
      query.forget();
      form.forgetAccounts();
      isEdited = false;
    }
    const change = form.offer(now);
    // With the run forgotten, `sync` can start one for the account just ticked.
    if (change === 'first') query.forget();
    return change !== undefined;
  }

  function apply(): void {
    // The accounts come first, because `form.chosen()` has to name the connected ones. The run
    // must start before `draw`, which shows its state.
    syncOptions();
    isEdited = false;
    page = 0;
    query.start(form.chosen());
    draw();
  }

  function turn(pages: number): void {
    page += pages;
    draw();
    dialog.querySelector('.table-scroll')!.scrollTop = 0;
  }

  $('zirivez-trades-filters')!.addEventListener('submit', event => {
    event.preventDefault();
    apply();
  });
  previous.addEventListener('click', () => turn(-1));
  next.addEventListener('click', () => turn(1));
  // The event comes late: the dialog may be open again.
  dialog.addEventListener('close', () => dialog.open || query.stop());

  return {
    open(): void {
      if (!context().accounts.length) return;
      // A dialog that is already open keeps its filters and page. `apply` has to follow
      // `showModal`, since `draw` does nothing in a closed dialog.
      if (!dialog.open) {
        dialog.showModal();
        apply();
      }
      dialog.ownerDocument.defaultView?.focus();
    },
    /** Follows the accounts and the executions of the running session. */
    sync(): void {
      if (!dialog.open) return;
      // Has to come before `hasRun`, as it may forget the query.
      const hasChanged = syncOptions();
      const { accounts, session } = context();
      // A query starts by itself only while the trader hasn't touched the filters; otherwise it
      // waits for the submit.
      if (!query.hasRun() && accounts.length && !isEdited) apply();
      else if (hasChanged || session?.trades !== drawnSession) draw();
    },
  };
}
