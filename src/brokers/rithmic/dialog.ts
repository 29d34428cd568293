import { askForLoopback } from '../../feeds/relays/relay-http';
import { $, focusedDocument } from '../../shell/lookup';
import { offerChoices } from '../../shell/offer-choices';
import { paintHidden, paintText } from '../../shell/paint';
import { createDialogPlace } from '../../shell/windows/dialog-place';
import type { RithmicConnection } from './connection';
import { pendingNotice, type RithmicRelay, takesOrders } from './relay';

/** How a relay and its accounts are, in one line. */
function relayText(relay: RithmicRelay | undefined): string {
  if (!relay) return 'Connecte un relais pour accéder aux comptes Rithmic.';
  const { system, accounts, accountError, ordersEnabled } = relay;
  const problem = accountError ?? pendingNotice(relay);
  if (problem) return problem;
  if (!accounts.length)
    return `Relais ${system} connecté · Aucun compte reçu. Clique sur Actualiser pour relire les comptes.`;
  const tickets = takesOrders(relay)
    ? 'Ticket d’ordres activé'
    : 'Relance le relais fourni avec cette version pour les ordres';
  const access = ordersEnabled ? tickets : 'Lecture seule';
  return `Connecté · ${system} · ${accounts.length} compte(s) · ${access}`;
}

/** What trading adds to the dialog once it is loaded. */
export interface DialogTrading {
  draw(): void;
  /** Whether the relay at a port may be left; the trader is asked when that ends a watch. */
  mayLeave(port: number): Promise<boolean>;
}

/** Connects the dialog in which the trader links and leaves Rithmic relays. Gives what redraws it. */
export function setupRithmicDialog(
  connection: RithmicConnection,
  { opened, left }: { opened(): void; left(): void },
) {
  const dialog = $<HTMLDialogElement>('rithmic-dialog')!;
  const form = $<HTMLFormElement>('rithmic-connect')!;
  const port = form.elements.namedItem('port') as HTMLInputElement;
  const code = form.elements.namedItem('code') as HTMLInputElement;
  const profiles = $<HTMLSelectElement>('rithmic-profiles')!;
  const refresh = $<HTMLButtonElement>('rithmic-refresh')!;
  const leave = $<HTMLButtonElement>('rithmic-disconnect')!;
  const opener = $('open-rithmic')!;
  const place = createDialogPlace(dialog);
  let shownRelay: RithmicRelay | undefined;
  let trading: DialogTrading | undefined;

  function draw(): void {
    const { busy, notice } = connection.status();
    const relays = connection.relays();
    const relay = connection.selected();
    paintText($('rithmic-status')!, notice ?? relayText(relay));
    paintHidden($('rithmic-connected')!, !relay);
    offerChoices(
      profiles,
      relays.map(({ system, port }) => [`${system} · port ${port}`, String(port)]),
    );
    if (relay) profiles.value = String(relay.port);
    if (relay !== shownRelay) {
      // Each link makes a new record, whether its code was typed or came from the connector.
      shownRelay = relay;
      if (relay) port.value = String(relay.port);
      code.value = '';
      code.placeholder = relay ? 'Code pris en charge · relais connecté' : '';
    }
    for (const control of [profiles, refresh, leave, form.querySelector('button')!]) control.disabled = busy;
    const hasAccounts = relays.some(({ accounts }) => accounts.length);
    paintText(opener, hasAccounts ? 'Comptes Rithmic ✓' : 'Comptes Rithmic');
    trading?.draw();
  }

  form.addEventListener('submit', async event => {
    event.preventDefault();
    if (connection.status().busy) return;
    try {
      // The browser asks the trader only within the click.
      await connection.connect(Number(port.value), code.value, askForLoopback());
    } catch {
      // The status line says why.
    }
  });
  profiles.addEventListener('change', () => connection.select(Number(profiles.value)));
  refresh.addEventListener('click', async () => {
    paintText($('rithmic-status')!, 'Actualisation des comptes Rithmic…');
    await connection.checkAccounts();
    draw();
  });
  leave.addEventListener('click', async () => {
    const relay = connection.selected();
    if (!relay || (trading && !(await trading.mayLeave(relay.port)))) return;
    left();
    // Another may be the chosen one by now.
    connection.disconnect(relay.port);
  });

  function open(): void {
    // A ticket that the floating ladder asks for opens there: the panel may lie behind other windows.
    if (!dialog.open) place.open(focusedDocument());
    draw();
    opened();
  }
  opener.hidden = false;
  opener.addEventListener('click', open);
  function addTrading(added: DialogTrading): void {
    trading = added;
    draw();
  }
  return { draw, open, addTrading };
}
