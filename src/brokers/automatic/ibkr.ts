import { failureOf, RelayError } from '../../feeds/relays/relay-error';
import { ibkrAutomaticKey } from '../../feeds/relays/replay-reader';
import type { StorageArea } from '../../shell/host';
import { messageOf } from '../../shell/net/failures';
import type { ConnectorMessage, ConnectorReply } from '../connector';
import type { IbkrAccounts } from '../ibkr/accounts';
import type { TwsMode } from '../ibkr/snapshot';
import type { ProviderHealth } from '../provider-health';
import { createAutomaticRelay } from './automatic-relay';
import { type RelayForm, setupRelayForm } from './form';
import { type RelaySession, validateRelaySession } from './relay-session';
import { createSavedProfile, type StoredProfile } from './saved-profile';

/** What the automatic connection of IBKR needs. */
export interface AutomaticIbkrContext {
  form: HTMLFormElement;
  local: StorageArea;
  message(body: ConnectorMessage): Promise<ConnectorReply>;
  accounts: IbkrAccounts;
  health: Pick<ProviderHealth, 'read'>;
}

interface Identity {
  mode: TwsMode;
  orders: boolean;
}

type SavedIdentity = Identity & { enabled: boolean };

const isMode = (mode: unknown): mode is TwsMode => mode === 'paper' || mode === 'live';

function readIdentity({ choice, field }: RelayForm): Identity {
  return { mode: choice('mode').value as TwsMode, orders: field('orders').checked };
}

/** Finds a running relay of either mode; without one the connector starts a new relay that takes no orders. */
async function discoverRelay(
  message: AutomaticIbkrContext['message'],
  { mode }: Identity,
): Promise<RelaySession> {
  try {
    return validateRelaySession(await message({ action: 'connect-ibkr-chart' }), 'ibkr');
  } catch (error) {
    if (!/action native non autorisée/i.test(messageOf(error))) throw error;
  }
  // An older connector knows its relays only by what they run for.
  const provider = 'ibkr';
  for (const tried of [mode, mode === 'paper' ? 'live' : 'paper'])
    for (const orders of [false, true]) {
      try {
        const reply = await message({ action: 'relay-session', provider, mode: tried, orders });
        return validateRelaySession(reply, provider);
      } catch (error) {
        if (failureOf(error).setupRequired) throw error;
      }
    }
  return validateRelaySession(await message({ action: 'connect', provider, mode, orders: false }), provider);
}

/** Starts and links the IBKR relay without a code to type, and keeps it linked. */
export function createAutomaticIbkr(context: AutomaticIbkrContext) {
  const { accounts, health, message } = context;
  const saved = createSavedProfile<SavedIdentity>(context.local, ibkrAutomaticKey, take);
  const page = setupRelayForm(context.form);
  const reconnect = page.field('reconnect');
  /** The trader, or a relay that was found, has settled whom to connect. */
  let configured = false;

  const relay = createAutomaticRelay<Identity>({
    provider: 'ibkr',
    message,
    identity: () => readIdentity(page),
    isComplete: () => true,
    isWanted: () => reconnect.checked,
    health: () => health.read('ibkr').state,
    credentials: () => ({}),
    discover: () => discoverRelay(message, readIdentity(page)),
    async link({ code }, identity, discovered) {
      page.say('Relais démarré · vérification de TWS et des comptes IBKR…');
      const profile = discovered ? undefined : identity;
      const snapshot = await accounts.connectRelay(code, { automatic: true, profile });
      if (discovered) adopt(snapshot.mode);
      const isStill = JSON.stringify(readIdentity(page)) === JSON.stringify(identity);
      if (discovered ? !snapshot.ordersEnabled : !reconnect.checked || isStill) relay.save();
      const count = snapshot.accounts.length;
      page.say(
        `Connecté · IBKR · ${count} compte(s) vérifié(s) · port 8765 · code du relais relié automatiquement.`,
      );
    },
    store(enabled) {
      configured = true;
      saved.save({ enabled, ...readIdentity(page) });
    },
    say: page.say,
    setBusy: page.setBusy,
  });

  /** A relay that was found may be used, but never gives a later start the right to orders. */
  function adopt(mode: unknown): void {
    if (!isMode(mode)) return;
    page.choice('mode').value = mode;
    page.field('orders').checked = false;
  }

  /** What the trader fills in here stays, but a connection that he has switched off in any window is off. */
  function take(stored: StoredProfile<SavedIdentity>): StoredProfile<SavedIdentity> {
    const { enabled, mode, orders } = stored;
    const isOn = enabled === true;
    if (isOn && page.isTouched()) return {};
    configured = true;
    reconnect.checked = isOn;
    if (!page.isTouched()) {
      page.field('orders').checked = orders === true;
      if (isMode(mode)) page.choice('mode').value = mode;
    }
    relay.enable(isOn);
    return page.isTouched() ? { enabled: false } : stored;
  }

  async function readStored(): Promise<boolean | undefined> {
    const stored = await saved.read();
    return stored && !page.isTouched() ? stored.enabled === true : undefined;
  }

  /** Links the relay again that was in use before: started by the connector, else by the code of this session. */
  async function restore(enabled: boolean | undefined): Promise<void> {
    if (page.isTouched() || (enabled && (await relay.start()))) return;
    if (page.isTouched() || relay.starting()) return;
    try {
      const snapshot = await accounts.restoreRelay(enabled ? readIdentity(page) : undefined);
      if (!snapshot) return;
      if (!page.isTouched() && enabled === undefined && isMode(snapshot.mode) && !snapshot.ordersEnabled) {
        adopt(snapshot.mode);
        relay.save();
      }
      page.say(`Relais IBKR repris · ${snapshot.accounts.length} compte(s) TWS vérifié(s).`);
    } catch (error) {
      page.say(messageOf(error));
    }
  }

  const preference = readStored().catch(() => undefined);
  const restored = preference.then(restore);

  context.form.addEventListener('submit', event => {
    event.preventDefault();
    void relay.start({ manual: true });
  });
  for (const name of ['reconnect', 'mode', 'orders'])
    (page.field(name) as HTMLElement).addEventListener('change', () => relay.save());

  return {
    resync: () => relay.resync(),
    /** The trader has stopped the relay: it isn't started again by itself. */
    turnOff(): void {
      reconnect.checked = false;
      relay.turnOff();
      page.say('');
    },
    /** Ends when a relay is linked; fails with what the trader can do. `force` asks for a new link. */
    async ensureIbkr({ force = false } = {}): Promise<void> {
      await preference;
      if (configured && !reconnect.checked)
        throw new RelayError('La reconnexion IBKR est désactivée. Active-la dans Comptes IBKR.');
      await restored;
      const starting = relay.starting();
      if (!starting && !force && health.read('ibkr').state === 'stable') return;
      if (starting) {
        if (await starting) return;
      } else if (relay.isRetryDue() && (await relay.start({ discovers: !configured }))) return;
      throw new RelayError(page.told() || 'En attente de la connexion TWS.');
    },
  };
}
