import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { isIbkrEquity } from '../../../feeds/relays/ibkr-equities';
import { $ } from '../../../shell/lookup';
import { paintAttribute, paintDisabled, paintHidden, paintText } from '../../../shell/paint';
import { ibkrKey } from '../../../trading/accounts/account-key';
import { type ActionResult, refused, unsent } from '../../../trading/action-result';
import { paintMessage } from '../../../trading/desk/message-line';
import type { GroupOrder } from '../../../trading/groups/types';
import { holdingsOf } from '../account/holdings';
import type { IbkrDialog } from '../dialog';
import { contextChanged } from '../orders/body';
import { printable } from '../orders/post';
import { type IbkrRelaySnapshot, type RelayOrder, relayFuture } from '../snapshot';
import type { IbkrCore, OrderBody, PlainOrder } from '../types';
import { type TicketSubject, ticketContracts, ticketForm } from './form';
import {
  cancelListed,
  groupOrderOf,
  type Preview,
  previewOf,
  previewState,
  requestPreview,
  sendPreviewed,
} from './manual-order';

const balances = {
  NetLiquidation: 'Valeur nette',
  AvailableFunds: 'Fonds disponibles',
  InitMarginReq: 'Marge initiale',
  MaintMarginReq: 'Marge de maintien',
};

const pastCancelling = ['Filled', 'Cancelled', 'PendingCancel', 'ApiCancelled'];

/** Writes an account's balances, positions and orders. Without `mayCancel` the buttons are disabled. */
function renderAccountLists(
  snapshot: IbkrRelaySnapshot | undefined,
  account: string,
  mayCancel: boolean,
  cancel: (order: RelayOrder) => void,
): void {
  const summary = snapshot?.summary?.[account] ?? {};
  const amounts = Object.entries(balances)
    .filter(([tag]) => summary[tag])
    .map(([tag, name]) => `${name} ${printable(summary[tag].value)} ${summary[tag].currency}`);
  paintText($('ibkr-ticket-balance')!, amounts.join(' · '));

  const positions = holdingsOf(snapshot, account).positions.map(
    ({ symbol, quantity, average }) =>
      html`<li>${symbol} · ${quantity} · coût moyen ${printable(average)}</li>`,
  );
  render(positions, $('ibkr-ticket-positions')!);

  function orderRow(order: RelayOrder) {
    const { id, symbol, side, quantity, status, owned } = order;
    const button = html`<button type="button" ?disabled=${!mayCancel} @click=${() => cancel(order)}>Annuler</button>`;
    return html`<li><span>#${id} · ${symbol} · ${side} ${quantity} · ${status}</span>${
      owned && !pastCancelling.includes(status) ? button : nothing
    }</li>`;
  }
  const orders = snapshot?.orders?.filter(row => row.account === account && !row.preview).reverse() ?? [];
  render(
    repeat(orders, ({ id }) => id, orderRow),
    $('ibkr-ticket-orders')!,
  );
}

/** What the ticket hands to the rest of the panel. */
export interface TicketRoutes {
  /** The trader has chosen another account in the ticket. */
  onSelection(account: string): void;
  /** Cancels the grouped entry of an order; false when it belongs to none. */
  onCancel(order: RelayOrder): boolean;
  groupInForce(): boolean;
  placeGroupedOrder(order: GroupOrder): Promise<ActionResult>;
  /** Takes an order that adds to a protected position; false when it is none. */
  onProtectedAdd(body: OrderBody): boolean;
  /** Tells on the chart what came of an order: it may stand though nobody knows of it, or have begun there. */
  tellOnChart(result: ActionResult): void;
}

interface TicketState extends TicketSubject {
  preview?: Preview;
  /** The relay and its mode, for which the preview holds. */
  link?: string;
  /** It was opened for an order from the chart or the ladder, and goes once that has left. */
  isForOrder?: boolean;
  /** A request of the ticket is under way, its question to the trader included. */
  waiting: boolean;
}

const otherContract = 'Affiche sur le graphique le contrat de cet ordre pour l’envoyer aux comptes liés.';

/** The order ticket in the dialog of the IBKR accounts: an order is typed, previewed, then transmitted as previewed. */
export function setupIbkrTicket(core: IbkrCore, dialog: IbkrDialog, routes: TicketRoutes) {
  const { accounts, services } = core;
  const form = ticketForm();
  const state: TicketState = { account: '', choice: '', waiting: false };

  function chartAsset(): string | undefined {
    const contract = services.market()?.contract;
    return isIbkrEquity(contract) ? contract.name : undefined;
  }
  const contracts = () => ticketContracts(accounts.snapshot(), state, chartAsset());
  const isIdle = () => !state.waiting && !core.lanes.busy(ibkrKey(state.account));
  const mayAct = () => isIdle() && accounts.canTrade(state.account);

  function mayOrder(): boolean {
    const { instrument, isOutdated } = contracts();
    return mayAct() && !isOutdated && (!state.chartSymbol || instrument !== undefined);
  }

  function draw(): void {
    const snapshot = accounts.snapshot();
    const { online, code } = accounts.status();
    const link = online ? `${code} ${snapshot?.mode}` : undefined;
    if (link !== state.link) Object.assign(state, { link, preview: undefined });
    if (!dialog.element.open) return;
    paintHidden($('ibkr-ticket-account')!, !snapshot?.accounts.length);
    paintMessage($('ibkr-ticket-access'), { text: snapshot ? accounts.tradeMessage(state.account) : '' });
    const offered = contracts();
    form.sync(snapshot?.accounts ?? [], offered, state);
    if (state.preview && previewOf(form.read(offered), state.preview).ticket !== state.preview.ticket)
      state.preview = undefined;
    paintHidden($('ibkr-ticket-group')!, !routes.groupInForce() || form.read(offered).symbol !== undefined);
    const margin = previewState(snapshot, state.preview, state.waiting);
    paintText($('ibkr-ticket-margin')!, margin.text);
    const [ask, transmit] = ['ibkr-ticket-preview', 'ibkr-ticket-send'].map(id => $<HTMLButtonElement>(id)!);
    paintDisabled(ask, !mayOrder());
    paintDisabled(transmit, !mayOrder() || margin.wait !== '');
    paintAttribute(transmit, 'title', margin.wait);
    // The bright button is the next step.
    ask.classList.toggle('primary', margin.wait !== '');
    transmit.classList.toggle('primary', !margin.wait);
    const connect = $('native-ibkr-form')!.querySelector('button')!;
    connect.classList.toggle('primary', !snapshot?.accounts.length);
    renderAccountLists(snapshot, state.account, mayAct(), cancel);
  }

  function change(next: Partial<TicketState>): void {
    Object.assign(state, next, { preview: undefined });
    draw();
  }

  /** Runs one request of the ticket and says what came of it. */
  async function act(progress: string, work: () => Promise<ActionResult>): Promise<ActionResult> {
    const mayStart = mayAct();
    state.waiting = true;
    dialog.say(progress);
    draw();
    const refusal = accounts.tradeMessage(state.account) || 'Relais IBKR ou compte indisponible.';
    const result = mayStart ? await work() : unsent(refusal);
    state.waiting = false;
    dialog.say([result.text, result.timing].filter(Boolean).join(' · '));
    draw();
    return result;
  }

  function cancel(order: RelayOrder): void {
    if (order.secType === 'STK' || !routes.onCancel(order))
      void act('', () => cancelListed(core, order.account, order.id));
  }

  const stands = (preview: Preview) => () => state.preview === preview && !contracts().isOutdated;

  async function askMargin(): Promise<void> {
    const preview = previewOf(form.read(contracts()), state.preview);
    state.preview = preview;
    const result = await act('', () => requestPreview(core, preview, state.chartSymbol, stands(preview)));
    // TWS prices it a moment after the relay's answer, and long before the next poll.
    if (result.outcome === 'accepted') setTimeout(accounts.pollNow, 250);
  }

  async function sendToGroup(body: OrderBody): Promise<ActionResult> {
    const market = services.market();
    if (relayFuture(accounts.snapshot(), market?.contract?.name ?? '')?.conId !== body.conId)
      return refused(otherContract);
    return routes.placeGroupedOrder(groupOrderOf(body, market?.last?.price));
  }

  async function send(): Promise<void> {
    const { preview } = state;
    if (!preview || previewState(accounts.snapshot(), preview).wait) {
      dialog.say(contextChanged);
      return draw();
    }
    const isIndexFuture = preview.body.symbol === undefined;
    const isGrouped = isIndexFuture && routes.groupInForce();
    if (isIndexFuture && !isGrouped && routes.onProtectedAdd(preview.body)) return change({});
    const result = await act('Vérification et envoi de l’ordre IBKR…', () =>
      isGrouped
        ? sendToGroup(preview.body)
        : sendPreviewed(core, preview, state.chartSymbol, stands(preview)),
    );
    if (result.outcome !== 'accepted' && result.outcome !== 'unknown') return;
    if (!isGrouped && (state.isForOrder || result.outcome === 'unknown')) routes.tellOnChart(result);
    if (isGrouped || state.isForOrder) dialog.element.close();
    change({});
  }

  function prepare(account?: string, order?: PlainOrder, chartSymbol = chartAsset()): void {
    if (order || chartSymbol !== state.chartSymbol || (account && account !== state.account))
      state.preview = undefined;
    state.account = account ?? (state.account || services.chartAccount()) ?? '';
    state.chartSymbol = chartSymbol;
    state.isForOrder = order !== undefined;
    if (chartSymbol) state.choice = '';
    if (order) form.fill(order);
  }

  form.element.addEventListener('input', ({ target }) => {
    if (target !== form.accountField) return change({});
    change({ account: form.accountField.value });
    routes.onSelection(state.account);
    accounts.pollNow();
  });
  form.picker.addEventListener('change', () => change({ choice: form.picker.value }));
  form.element.addEventListener('submit', event => {
    event.preventDefault();
    if (!state.waiting) void askMargin();
  });
  $('ibkr-ticket-send')!.addEventListener('click', () => void send());
  dialog.element.addEventListener('close', () => contracts().stock && change({}));
  dialog.onOpen(() => {
    prepare();
    draw();
  });

  return {
    draw,
    /** Opens the ticket on an account, filled with an order for a contract of the chart. */
    open(account?: string, order?: PlainOrder, chartSymbol?: string): void {
      prepare(account, order, chartSymbol);
      dialog.show();
      draw();
    },
    /** Goes back to the account on which the trader stays. */
    select: (account: string) => change({ account }),
    /** Drops the preview of an account that the chart has left. */
    clearSelection(account: string): void {
      if (account === state.account) change({});
    },
    /** What the reads of the relay are to detail while the ticket is open. */
    subject: () => ({ account: state.account || undefined, instrument: state.chartSymbol }),
  };
}
