import { relayVersionText } from '../../feeds/relays/relay-versions';
import { $ } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import { paintMessage } from '../../trading/desk/message-line';
import { sentence } from '../venue/sentence';
import type { IbkrAccounts } from './accounts';
import type { createIbkrRelayUpdater } from './relay-update';
import type { IbkrRelaySnapshot } from './snapshot';

/** What the dialog of the IBKR accounts needs. */
export interface IbkrDialogContext {
  accounts: IbkrAccounts;
  /** The version of this program. */
  version?: string;
  observeUpdate: ReturnType<typeof createIbkrRelayUpdater>['observe'];
  /** The trader has stopped the relay. */
  stopped(): void;
}

/** How the relay and TWS are, in one line. */
function connectionText(snapshot: IbkrRelaySnapshot | undefined, online: boolean): string {
  if (!snapshot) return '';
  const { connected, mode, ordersEnabled, twsReadOnly } = snapshot;
  const tws = connected ? `TWS connecté · ${mode === 'live' ? 'RÉEL' : 'PAPER'}` : 'En attente de TWS';
  const access = twsReadOnly ? 'API TWS en lecture seule' : 'Ordres autorisés par le relais';
  const version = online && relayVersionText(snapshot.relayVersion);
  return sentence(
    online ? tws : 'Relais IBKR indisponible',
    ordersEnabled ? access : 'Relais en lecture seule',
    version && `Relais IBKR ${version}`,
  );
}

/** Connects the two forms that link and stop the IBKR relay. */
export function setupIbkrDialog({ accounts, version, observeUpdate, stopped }: IbkrDialogContext) {
  const dialog = $<HTMLDialogElement>('ibkr-ticket-dialog')!;
  const forms = [$<HTMLFormElement>('ibkr-relay-form')!, $<HTMLFormElement>('offline-ibkr-login')!];
  const codeOf = (form: HTMLFormElement) => form.elements.namedItem('code') as HTMLInputElement;
  const check = $<HTMLButtonElement>('ibkr-relay-check')!;

  /** What the last order operation said. */
  let lastNotice = '';
  let isUpdateRequested = false;
  let opened = () => {};
  let beforeStop = (stop: () => void) => stop();

  const write = (id: string, text: string, hidden = !text) => paintMessage($(id), { text }, hidden);

  function draw(): void {
    const { code, online, linking, stopping, notice, stopNotice } = accounts.status();
    const snapshot = accounts.snapshot();
    const status = notice ?? connectionText(snapshot, online);
    if (linking || stopping) lastNotice = '';
    write('ibkr-relay-status', sentence(status, lastNotice), false);
    write('offline-ibkr-status', status);
    for (const id of ['ibkr-stop-status', 'offline-ibkr-stop-status']) write(id, stopNotice);
    for (const form of forms) {
      form.querySelector<HTMLButtonElement>('[type=submit]')!.disabled = linking;
      (form.elements.namedItem('stop') as HTMLButtonElement).disabled = stopping;
    }

    const relayVersion = online && relayVersionText(snapshot?.relayVersion);
    const own = version && `Quorvantelis ${version}`;
    write('ibkr-relay-version', sentence(own, relayVersion && `Relais IBKR ${relayVersion}`));
    const isBusy = accounts.isBusy();
    const plan = observeUpdate(online ? snapshot : undefined, code, !isBusy);
    paintHidden($('ibkr-relay-update')!, !plan && !isUpdateRequested);
    const advice =
      online && snapshot?.connected
        ? 'Vérifie la version du relais et la synchronisation du compte dans cette fenêtre.'
        : 'Connecte le relais IBKR pour vérifier sa version.';
    write('ibkr-relay-update-status', plan ? `${plan.title} · ${plan.message}` : advice);
    check.disabled = !code || isBusy || plan?.state === 'updating';
  }

  for (const form of forms) {
    form.addEventListener('submit', async event => {
      event.preventDefault();
      const field = codeOf(form);
      try {
        await accounts.connectRelay(field.value);
        field.value = '';
      } catch {
        // The status line says why.
      }
    });
    const stop = async () => {
      stopped();
      if (await accounts.stopRelay(codeOf(form).value)) for (const one of forms) codeOf(one).value = '';
    };
    (form.elements.namedItem('stop') as HTMLButtonElement).addEventListener('click', () => beforeStop(stop));
  }
  check.addEventListener('click', accounts.pollNow);
  dialog.addEventListener('close', accounts.pollNow);

  function show(): void {
    if (!dialog.open) dialog.showModal();
    draw();
    // After the ticket has taken its account and contract.
    queueMicrotask(accounts.pollNow);
  }

  function open(): void {
    show();
    opened();
  }
  const opener = $('open-ibkr-ticket')!;
  opener.hidden = false;
  opener.addEventListener('click', open);
  $('offline-ibkr-automatic')!.addEventListener('click', open);
  return {
    element: dialog,
    draw,
    /** Opens it for no order in particular. */
    open,
    /** Opens it as the ticket has prepared it. */
    show,
    onOpen(listener: () => void): void {
      opened = listener;
    },
    /** Puts a question before the stop of the relay. */
    guardStop(ask: (stop: () => void) => void): void {
      beforeStop = ask;
    },
    /** Adds the words of an order operation to the status line. */
    say(text: string): void {
      lastNotice = text;
      draw();
    },
    /** Brings the box of the relay's update into sight. */
    showUpdate(): void {
      isUpdateRequested = true;
      draw();
      check.focus();
    },
  };
}

/** The dialog of the IBKR accounts. */
export type IbkrDialog = ReturnType<typeof setupIbkrDialog>;
