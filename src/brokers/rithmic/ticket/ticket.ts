import { render } from 'lit-html';
import { $ } from '../../../shell/lookup';
import { type OfferedChoice, offerChoices } from '../../../shell/offer-choices';
import { paintDisabled, paintHidden, paintText } from '../../../shell/paint';
import { type AccountKey, rithmicKey } from '../../../trading/accounts/account-key';
import { resultMessage } from '../../../trading/desk/message-line';
import type { RithmicConnection } from '../connection';
import { type RithmicAccountRow, type RithmicRelay, takesOrders } from '../relay';
import { type RithmicOrderRequest, rithmicSymbol } from '../rows';
import type { RithmicState } from '../trading/state';
import { createOrderForm } from './form';
import { orderLines, positionLines } from './lists';
import type { TicketRoutes } from './routes';

const accountText = ({ id, name, currency }: RithmicAccountRow) =>
  [name, name !== id && id, currency].filter(Boolean).join(' · ');

/** The account that the ticket shows: the first until one is chosen; none when the chosen one has left the list. */
function settleChoice(relay: RithmicRelay): string {
  const isListed = relay.accounts.some(({ id }) => id === relay.account);
  if (relay.account === undefined) relay.account = relay.accounts[0]?.id;
  else if (!isListed && !relay.accountError) relay.account = '';
  return relay.account ?? '';
}

/** Connects the account choice, the order form and the lists of the Rithmic dialog. */
export function setupRithmicTicket(
  connection: RithmicConnection & { open(): void },
  state: RithmicState,
  routes: TicketRoutes,
) {
  const dialog = $<HTMLDialogElement>('rithmic-dialog')!;
  const choice = $<HTMLSelectElement>('rithmic-accounts')!;
  const element = $<HTMLFormElement>('rithmic-order')!;
  const form = createOrderForm(element);
  const say = (text: string) => paintText($('rithmic-order-status')!, text);
  let shown: AccountKey | undefined;

  function draw(): void {
    if (!dialog.open) return;
    const relay = connection.selected();
    const id = relay ? settleChoice(relay) : '';
    const key = relay && id ? rithmicKey(relay.system, id) : undefined;
    if (key !== shown) say('');
    shown = key;
    const { busy } = connection.status();
    const trades = relay !== undefined && takesOrders(relay);
    const accounts = relay?.accounts.map((row): OfferedChoice => [accountText(row), row.id]) ?? [];
    offerChoices(choice, id ? accounts : [['Choisir un compte', ''], ...accounts]);
    choice.value = id;
    paintDisabled(choice, busy);
    paintDisabled(element.querySelector('fieldset')!, busy);
    paintHidden(element, !key || !trades);
    paintHidden($('rithmic-account')!, !key);
    paintHidden($('rithmic-order-group')!, !trades || !routes.isGrouped());
    if (!key) return;
    state.watch([key]);
    const snapshot = state.recent(key);
    const cancel = (orderId: string) => void submit(() => routes.cancel(key, orderId));
    render(positionLines(snapshot), $('rithmic-positions')!);
    render(orderLines(snapshot, busy, trades ? cancel : undefined), $('rithmic-orders')!);
  }

  async function submit(send: () => Promise<string>): Promise<void> {
    if (connection.status().busy) return;
    say('Transmission à Rithmic…');
    say(await connection.whileSubmitting(send));
  }

  choice.addEventListener('change', () => connection.select(connection.selected()!.port, choice.value));
  element.addEventListener('submit', event => {
    event.preventDefault();
    const [key, request] = [shown, form.read()];
    if (!request) say('Indique une échéance comme MNQZ6 ou NQZ6.');
    else if (!key) say('La demande Rithmic n’a pas été transmise. Vérifie le compte sélectionné.');
    else void submit(async () => resultMessage(await routes.submitRithmicTicket(key, request)).text);
  });

  return {
    draw,
    /** Opens the dialog on an account of the chart, for its contract or with a whole order. */
    open(key: AccountKey | undefined, symbol: string, draft?: RithmicOrderRequest): void {
      if (!connection.status().busy) {
        const account = state.account(key);
        if (account) connection.select(account.port, account.id);
        if (draft) form.fill(draft);
        else if (rithmicSymbol(symbol)) form.setSymbol(symbol);
      }
      connection.open();
      element.scrollIntoView({ block: 'start' });
      element.querySelector<HTMLElement>('[name="quantity"]')!.focus({ preventScroll: true });
    },
  };
}
