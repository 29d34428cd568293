/*
 * Runs the Rithmic order dialog: it shows the account choice, positions and working orders, and
 * sends what the form holds. Drawing settles the account, keeps its key in shown and ties the
 * cancel buttons to that key; submitting the form takes shown and the form's values together.
 * Orders and cancels both pass through submit, which sends nothing while the connection is busy,
 * and then through the routes, which pick the group in force or the one account and refuse during
 * a replay. The lists come from the state's recent snapshot, so a change shows only at the next
 * draw.
 */
import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { decimal, missing } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { type OfferedChoice, offerChoices } from '../../../shell/offer-choices';
import { paintDisabled, paintHidden, paintText } from '../../../shell/paint';
import { type AccountKey, rithmicKey } from '../../../trading/accounts/account-key';
import { type ActionResult, refused } from '../../../trading/action-result';
import { resultMessage } from '../../../trading/desk/message-line';
import type { Operation } from '../../../trading/groups/operations';
import type { GroupOrder } from '../../../trading/groups/types';
import type { RithmicConnection } from '../connection';
import { type RithmicAccountRow, type RithmicRelay, takesOrders } from '../relay';
import { type RithmicOrder, type RithmicOrderRequest, rithmicExpiry, rithmicSymbol } from '../rows';
import type { RithmicCore } from '../trading/core';
import { transmitRithmicOrder } from '../trading/entries';
import { isMarketExit } from '../trading/exits';
import { cancelRithmicOrder } from '../trading/management';
import type { RithmicSnapshot } from '../trading/state';

/**
 * The order types that use each level. A key is at once the name of a form field and of a request
 * property, so the two must be renamed together. TRAIL, for example, shows trigger and trailTicks,
 * but neither price nor the bracket ticks.
 */
const levels = {
  price: ['LIMIT', 'STOP_LIMIT'],
  trigger: ['STOP', 'STOP_LIMIT', 'TRAIL'],
  trailTicks: ['TRAIL'],
  targetTicks: ['LIMIT', 'MARKET', 'STOP', 'STOP_LIMIT'],
  stopTicks: ['LIMIT', 'MARKET', 'STOP', 'STOP_LIMIT'],
};
const levelNames = Object.keys(levels) as (keyof typeof levels)[];

/** The order form: it shows the fields of the chosen type, and only those are sent. */
function createOrderForm(form: HTMLFormElement) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;

  function showFields(): void {
    // Disabling does more than grey a field out: read skips disabled fields, so a price typed for
    // LIMIT stays in its hidden input but doesn't leave with a MARKET order.
    for (const name of levelNames) {
      const isUnused = !levels[name].includes(field('type').value);
      field(name).disabled = isUnused;
      field(name).closest('label')!.hidden = isUnused;
    }
  }
  field('type').addEventListener('change', showFields);
  showFields();

  return {
    field,
    fill(draft: RithmicOrderRequest): void {
      // A level that the draft lacks is emptied, so nothing of an earlier order stays behind in
      // the form.
      for (const name of ['symbol', 'side', 'quantity', 'type', ...levelNames] as const)
        field(name).value = String(draft[name] ?? '');
      // Setting a value from code fires no change event, so the fields must be matched to the new
      // type by hand.
      showFields();
    },
    /** Nothing when the expiry is none. */
    read(): RithmicOrderRequest | undefined {
      const symbol = rithmicSymbol(field('symbol').value.trim().toUpperCase());
      if (!symbol) return undefined;
      const request: RithmicOrderRequest = {
        symbol,
        side: field('side').value as RithmicOrderRequest['side'],
        type: field('type').value as RithmicOrderRequest['type'],
        quantity: field('quantity').valueAsNumber,
      };
      // An empty level is left out instead of being sent as NaN. A typed 0 is kept, because the
      // test is on the text "0", which isn't empty.
      for (const name of levelNames)
        if (!field(name).disabled && field(name).value) request[name] = field(name).valueAsNumber;
      return request;
    },
  };
}

/**
 * Both lists are read with the row's number less one: side 1 gives Achat, type 4 gives Stop
 * marché. Their order must not change.
 */
const sides = ['Achat', 'Vente', 'Vente à découvert'];
const types = ['Limite', 'Marché', 'Stop limite', 'Stop marché'];
const twoDecimals = decimal({ maximumFractionDigits: 2 });
/**
 * Zero, a negative number and an absent value all count as no price; the caller then shows a
 * placeholder or leaves the part out.
 */
const price = (value = 0) => (value > 0 ? twoDecimals(value) : undefined);
const line = (text: string) => html`<li>${text}</li>`;

/** The positions of an account; without a snapshot they are being read. */
function positionLines(snapshot: RithmicSnapshot | undefined) {
  // The order of these tests matters: an error or an unread list must be told before the length is
  // looked at, or an account that can't be read would seem to have no position.
  if (!snapshot) return line('Chargement…');
  if (snapshot.error) return line(snapshot.unreachable ? 'Relais Rithmic inaccessible.' : snapshot.error);
  if (!snapshot.positionsReady) return line('Positions indisponibles.');
  if (!snapshot.positions.length) return line('Aucune position ouverte.');
  return snapshot.positions.map(({ symbol, quantity, entryPrice }) =>
    line(
      `${symbol} · ${quantity > 0 ? 'Long' : 'Short'} ${Math.abs(quantity)} · ${price(entryPrice) ?? missing}`,
    ),
  );
}

/**
 * Parts without a value drop out with their separator. A row without a type looks up index -1,
 * which gives undefined and so leaves no gap in the text.
 */
function orderText({ row, displayPrice }: RithmicOrder): string {
  const type = row.trail ? 'Stop suiveur' : types[(row.type ?? 0) - 1];
  const left = row.remaining === undefined ? '' : `${row.remaining} restant(s)`;
  return [row.symbol, sides[row.side - 1], type, left, price(displayPrice)].filter(Boolean).join(' · ');
}

/** The working orders of an account, with a button each where they can be cancelled. */
function orderLines(snapshot: RithmicSnapshot | undefined, busy: boolean, cancel?: (id: string) => void) {
  if (!snapshot) return line('Chargement…');
  if (!snapshot.ordersReady) return line('Ordres indisponibles.');
  if (!snapshot.orders.length) return line('Aucun ordre ouvert.');
  // Without a cancel function this gives undefined, which lit renders as nothing. An order whose
  // cancel is pending keeps its button, but disabled.
  const button = ({ id, status }: RithmicOrder) =>
    cancel &&
    html`<button type="button" ?disabled=${busy || status === 'PendingCancel'} @click=${() => cancel(id)}>Annuler l’ordre</button>`;
  // Keyed by id, so a button stays with its order when another one leaves the list between two
  // draws.
  return repeat(
    snapshot.orders,
    ({ id }) => id,
    order => html`<li><span>${orderText(order)}</span>${button(order)}</li>`,
  );
}

const accountText = ({ id, name, currency }: RithmicAccountRow) =>
  [name, name !== id && id, currency].filter(Boolean).join(' · ');

/** The account that the ticket shows: the first until one is chosen; none when the chosen one has left the list. */
function settleChoice(relay: RithmicRelay): string {
  // The choice is written back to the relay. An undefined account means that none has been chosen
  // yet, and takes the first one, while an empty string means that the chosen one has gone. The
  // latter stays empty, so orders don't move to another account unasked. While the accounts can't
  // be read, a missing row proves nothing and the choice is kept.
  const isListed = relay.accounts.some(({ id }) => id === relay.account);
  if (relay.account === undefined) relay.account = relay.accounts[0]?.id;
  else if (!isListed && !relay.accountError) relay.account = '';
  return relay.account ?? '';
}

/** What decides where an order of the ticket goes. */
interface TicketSurroundings {
  isReplay(): boolean;
  chartSymbol(): string | undefined;
  groups: {
    inForce(): boolean;
    placeGroupedOrder(order: GroupOrder): Promise<ActionResult>;
    cancelGroupedOrder(key: AccountKey, id: string): boolean;
    runBarAction(kind: 'entry' | 'reduction', work: Operation): Promise<ActionResult>;
  };
}

/**
 * Record of the form's types in the words that a group order uses; submitRithmicTicket looks them
 * up by the request's type.
 */
const groupTypes = {
  MARKET: 'market',
  LIMIT: 'limit',
  STOP: 'stop-market',
  STOP_LIMIT: 'stop-limit',
  TRAIL: 'trailing',
} as const;

/** The ways of the ticket's orders and cancels: to the group in force, else to the one account. */
export function createTicketRoutes(core: RithmicCore, { isReplay, chartSymbol, groups }: TicketSurroundings) {
  async function submitRithmicTicket(key: AccountKey, request: RithmicOrderRequest): Promise<ActionResult> {
    if (isReplay()) return refused('Quitte le Replay pour transmettre un ordre Rithmic.');
    // Outside a group the request goes to one account, run as a bar action that is marked as a
    // reduction if isMarketExit says so. The check handed on is called later, so a replay begun in
    // the meantime still stops the order.
    if (!groups.inForce())
      return groups.runBarAction(isMarketExit(core, key, request) ? 'reduction' : 'entry', wanted =>
        transmitRithmicOrder(core, key, request, () => wanted() && !isReplay()),
      );
    const { symbol, side, type, quantity, price, trigger, targetTicks, stopTicks } = request;
    // A grouped order carries neither a symbol nor bracket ticks. The ticket's contract must
    // therefore have the same expiry as the chart's, and a target or stop distance is refused
    // rather than silently dropped.
    if (rithmicExpiry(symbol) !== rithmicExpiry(chartSymbol()) || targetTicks || stopTicks)
      return refused(
        'Pour copier depuis le ticket Rithmic, utilise l’échéance affichée et une entrée sans bracket.',
      );
    // The form has one trigger field for stops and trails, but the group takes them apart: a TRAIL
    // passes it as trail, the other types as stop.
    return groups.placeGroupedOrder({
      side: side === 'BUY' ? 'buy' : 'sell',
      type: groupTypes[type],
      quantity,
      limit: price,
      ...(type === 'TRAIL' ? { trail: trigger } : { stop: trigger }),
    });
  }

  /** Gives the words for the ticket. */
  async function cancel(key: AccountKey, orderId: string): Promise<string> {
    if (isReplay()) return 'Quitte le Replay pour annuler cet ordre Rithmic.';
    // True means that the group has taken the cancel over. Otherwise the order is cancelled on
    // this account alone.
    if (groups.cancelGroupedOrder(key, orderId))
      return 'Annulation demandée pour tous les comptes du groupe.';
    return (await cancelRithmicOrder(core, key, orderId, () => !isReplay())).text;
  }

  return { submitRithmicTicket, cancel };
}

/** Connects the account choice, the order form and the lists of the Rithmic dialog. */
export function setupRithmicTicket(
  core: RithmicCore,
  connection: RithmicConnection & { open(): void },
  surroundings: TicketSurroundings,
) {
  const { state } = core;
  const routes = createTicketRoutes(core, surroundings);
  const dialog = $<HTMLDialogElement>('rithmic-dialog')!;
  const choice = $<HTMLSelectElement>('rithmic-accounts')!;
  const element = $<HTMLFormElement>('rithmic-order')!;
  const form = createOrderForm(element);
  const say = (text: string) => paintText($('rithmic-order-status')!, text);
  // The key of the last draw. The submit handler sends to this one, so an order goes to the
  // account that was on screen.
  let shown: AccountKey | undefined;

  function draw(): void {
    // A closed dialog isn't drawn, and leaves shown as it was.
    if (!dialog.open) return;
    const relay = connection.selected();
    const id = relay ? settleChoice(relay) : '';
    const key = relay && id ? rithmicKey(relay.system, id) : undefined;
    // The status line speaks of the account shown before, so it is emptied when the key changes.
    if (key !== shown) say('');
    shown = key;
    const { busy } = connection.status();
    const trades = relay !== undefined && takesOrders(relay);
    const accounts = relay?.accounts.map((row): OfferedChoice => [accountText(row), row.id]) ?? [];
    // The empty entry is offered only while no account is settled; once one is, the trader can't
    // go back to none.
    offerChoices(choice, id ? accounts : [['Choisir un compte', ''], ...accounts]);
    // This must follow the offer, because a select can only take a value that is among its
    // options.
    choice.value = id;
    paintDisabled(choice, busy);
    paintDisabled(element.querySelector('fieldset')!, busy);
    paintHidden(element, !key || !trades);
    paintHidden($('rithmic-account')!, !key);
    paintHidden($('rithmic-order-group')!, !trades || !surroundings.groups.inForce());
    // Without a key the parts are hidden above and there is nothing to watch or list.
    if (!key) return;
    state.watch([key]);
    const snapshot = state.recent(key);
    // The key is that of this draw, so a click cancels on the account whose list held the button,
    // even if shown has changed since.
    const cancel = (orderId: string) => void submit(() => routes.cancel(key, orderId));
    render(positionLines(snapshot), $('rithmic-positions')!);
    render(orderLines(snapshot, busy, trades ? cancel : undefined), $('rithmic-orders')!);
  }

  async function submit(send: () => Promise<string>): Promise<void> {
    // The buttons are disabled only by a draw, so a second click may come before it; this test
    // stops that one.
    if (connection.status().busy) return;
    say('Transmission à Rithmic…');
    say(await connection.whileSubmitting(send));
  }

  choice.addEventListener('change', () => connection.select(connection.selected()!.port, choice.value));
  element.addEventListener('submit', event => {
    event.preventDefault();
    // Both are read before anything is awaited, so a later draw or edit can't change what is sent.
    const [key, request] = [shown, form.read()];
    if (!request) say('Indique une échéance comme MNQZ6 ou NQZ6.');
    else if (!key) say('La demande Rithmic n’a pas été transmise. Vérifie le compte sélectionné.');
    else void submit(async () => resultMessage(await routes.submitRithmicTicket(key, request)).text);
  });

  return {
    draw,
    /** Opens the dialog on an account of the chart, for its contract or with a whole order. */
    open(key: AccountKey | undefined, symbol: string, draft?: RithmicOrderRequest): void {
      // While a request is under way, the account and the form stay as they are, and the dialog
      // just opens. A draft fills the whole form; without one only the symbol changes, and only if
      // rithmicSymbol accepts it.
      if (!connection.status().busy) {
        const account = state.account(key);
        if (account) connection.select(account.port, account.id);
        if (draft) form.fill(draft);
        else if (rithmicSymbol(symbol)) form.field('symbol').value = symbol;
      }
      // Opening comes first, since an element that isn't displayed can't be scrolled to or
      // focused.
      connection.open();
      element.scrollIntoView({ block: 'start' });
      form.field('quantity').focus({ preventScroll: true });
    },
  };
}
