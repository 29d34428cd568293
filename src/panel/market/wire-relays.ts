import { setupAccountsMenu } from '../../brokers/accounts-menu';
import { createAutomaticIbkr } from '../../brokers/automatic/ibkr';
import { createAutomaticRithmic } from '../../brokers/automatic/rithmic';
import { nativeRelayMessage } from '../../brokers/connector';
import { readSnapshot } from '../../brokers/ibkr/account/reads';
import { createIbkrAccounts, type IbkrAccounts } from '../../brokers/ibkr/accounts';
import { type IbkrDialog, setupIbkrDialog } from '../../brokers/ibkr/dialog';
import { createIbkrRelayUpdater } from '../../brokers/ibkr/relay-update';
import { createProviderHealth, type ProviderHealth } from '../../brokers/provider-health';
import { createRithmicConnection, type RithmicConnection } from '../../brokers/rithmic/connection';
import { type DialogTrading, setupRithmicDialog } from '../../brokers/rithmic/dialog';
import { createMicroChartTransport, type MicroChartTransport } from '../../feeds/relays/micro-transport';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/** The IBKR relay as the other features of a window reach it. */
export interface PanelIbkr {
  accounts: IbkrAccounts;
  dialog: IbkrDialog;
  /** Opens the dialog in which the trader links the relay. */
  open(): void;
  /** Has the relay started and linked; fails with what the trader can do. */
  ensure(options?: { force?: boolean }): Promise<void>;
  /** Brings an old relay up to date when nothing hangs on it. */
  update(code: string): Promise<void>;
  microTransport: MicroChartTransport;
}

declare module '../panel' {
  interface Panel {
    /** Absent where no relay can be reached. */
    ibkr?: PanelIbkr;
    rithmic?: RithmicConnection & {
      addTrading(trading: DialogTrading): void;
      open(): void;
      ensure(options?: { force?: boolean }): Promise<void>;
    };
    /** Runs something each time the brokers' accounts, or how they can be reached, have changed. */
    followBrokers?(run: () => void): void;
  }
}

const resyncEvery = 10_000;

/** Connects the relays of the brokers: their dialogs, their automatic start and the health of all providers. */
export function wireRelays(panel: Panel): void {
  const health = createProviderHealth();
  panel.providerHealth = health;
  panel.pass?.add(passOrder.settings, 'provider health', () => health.render());
  if (!panel.mode.showProviderLogins) return;
  setupAccountsMenu();
  const followers: (() => void)[] = [];
  panel.followBrokers = run => void followers.push(run);
  const changed = () => followers.forEach(run => void guard('broker accounts', run));
  panel.ibkr = wireIbkr(panel, health, changed);
  panel.rithmic = wireRithmic(panel, health, changed);
}

function wireIbkr(panel: Panel, health: ProviderHealth, changed: () => void): PanelIbkr {
  const dialog = $<HTMLDialogElement>('ibkr-ticket-dialog')!;
  const accounts = createIbkrAccounts({
    session: panel.session,
    health,
    isOpen: () => dialog.open,
    changed() {
      view.draw();
      changed();
    },
  });
  const updater = createIbkrRelayUpdater({
    session: panel.session,
    message: nativeRelayMessage,
    snapshot: accounts.snapshot,
    read: readSnapshot,
    isBusy: accounts.isBusy,
    changed: () => view.draw(),
  });
  const view = setupIbkrDialog({
    accounts,
    version: panel.mode.version,
    observeUpdate: updater.observe,
    stopped: () => automatic.turnOff(),
  });
  const automatic = createAutomaticIbkr({
    form: $<HTMLFormElement>('native-ibkr-form')!,
    local: panel.local,
    message: nativeRelayMessage,
    accounts,
    health,
  });
  panel.ticks.add(resyncEvery, 10, 'IBKR relay', () => void automatic.resync());
  return {
    accounts,
    dialog: view,
    open: view.open,
    ensure: automatic.ensureIbkr,
    update: updater.update,
    microTransport: createMicroChartTransport(message => nativeRelayMessage(message as { action: string })),
  };
}

function wireRithmic(
  panel: Panel,
  health: ProviderHealth,
  accountsChanged: () => void,
): NonNullable<Panel['rithmic']> {
  const connection = createRithmicConnection({
    session: panel.session,
    health,
    changed: () => view.draw(),
    accountsChanged,
    ensureRelay: options => automatic.ensureRithmic(options),
  });
  const view = setupRithmicDialog(connection, {
    opened: () => void automatic.opened(),
    left: () => automatic.turnOff(),
  });
  const automatic = createAutomaticRithmic({
    form: $<HTMLFormElement>('native-rithmic-form')!,
    local: panel.local,
    message: nativeRelayMessage,
    connection,
    health,
  });
  panel.ticks.add(resyncEvery, 11, 'Rithmic relay', () => void automatic.resync());
  panel.onPageHide('Rithmic accounts', connection.dispose);
  // Its getters must stay live, so the connection itself gets these entries.
  return Object.assign(connection, {
    open: view.open,
    addTrading: view.addTrading,
    ensure: automatic.ensureRithmic,
  });
}
