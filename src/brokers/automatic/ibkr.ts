import { failureOf, RelayError } from '../../feeds/relays/relay-error';
import { ibkrAutomaticKey } from '../../feeds/relays/replay-reader';
import { messageOf } from '../../shell/net/failures';
import type { IbkrAccounts } from '../ibkr/accounts';
import { isTwsMode, type TwsMode } from '../ibkr/snapshot';
import type { IbkrProfile } from '../ibkr/transport';
import { type AskForRelay, createAutomaticRelay, type RelayWindow } from './automatic-relay';
import { type RelayForm, setupRelayForm } from './form';
import type { RelaySession } from './relay-session';

/** What the automatic connection of IBKR needs. */
export interface AutomaticIbkrContext extends RelayWindow {
  form: HTMLFormElement;
  accounts: IbkrAccounts;
}

function readIdentity({ choice, field }: RelayForm): IbkrProfile {
  return { mode: choice('mode').value as TwsMode, orders: field('orders').checked };
}

/** Finds a running relay of either mode; without one the connector starts a new relay that takes no orders. */
async function discoverRelay(ask: AskForRelay, { mode }: IbkrProfile): Promise<RelaySession> {
  try {
    return await ask({ action: 'connect-ibkr-chart' });
  } catch (error) {
    if (!/action native non autorisée/i.test(messageOf(error))) throw error;
  }
  // An older connector knows its relays only by what they run for.
  const provider = 'ibkr';
  for (const tried of [mode, mode === 'paper' ? 'live' : 'paper'])
    for (const orders of [false, true]) {
      try {
        return await ask({ action: 'relay-session', provider, mode: tried, orders });
      } catch (error) {
        if (failureOf(error).setupRequired) throw error;
      }
    }
  return ask({ action: 'connect', provider, mode, orders: false });
}

/** Starts and links the IBKR relay without a code to type, and keeps it linked. */
export function createAutomaticIbkr(context: AutomaticIbkrContext) {
  const { accounts, health } = context;
  const page = setupRelayForm(context.form);
  const reconnect = page.field('reconnect');

  const relay = createAutomaticRelay<IbkrProfile>({
    ...context,
    provider: 'ibkr',
    page,
    key: ibkrAutomaticKey,
    show({ mode, orders }) {
      page.field('orders').checked = orders === true;
      if (isTwsMode(mode)) page.choice('mode').value = mode;
    },
    identity: () => readIdentity(page),
    discover: ask => discoverRelay(ask, readIdentity(page)),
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
  });

  /** A relay that was found may be used, but never gives a later start the right to orders. */
  function adopt(mode: unknown): void {
    if (!isTwsMode(mode)) return;
    page.choice('mode').value = mode;
    page.field('orders').checked = false;
  }

  /** Links the relay again that was in use before: started by the connector, else by the code of this session. */
  async function restore(enabled: boolean | undefined): Promise<void> {
    if (page.isTouched() || (enabled && (await relay.start()))) return;
    if (page.isTouched() || relay.starting()) return;
    try {
      const snapshot = await accounts.restoreRelay(enabled ? readIdentity(page) : undefined);
      if (!snapshot) return;
      if (!page.isTouched() && enabled === undefined && isTwsMode(snapshot.mode) && !snapshot.ordersEnabled) {
        adopt(snapshot.mode);
        relay.save();
      }
      page.say(`Relais IBKR repris · ${snapshot.accounts.length} compte(s) TWS vérifié(s).`);
    } catch (error) {
      page.say(messageOf(error));
    }
  }

  const preference = relay
    .stored()
    .then(stored => (stored && !page.isTouched() ? stored.enabled === true : undefined))
    .catch(() => undefined);
  const restored = preference.then(restore);

  context.form.addEventListener('submit', event => {
    event.preventDefault();
    void relay.start({ manual: true });
  });
  for (const name of ['reconnect', 'mode', 'orders'])
    (page.field(name) as HTMLElement).addEventListener('change', () => relay.save());

  return {
    resync: () => relay.resync(),
    turnOff: relay.turnOff,
    /** Ends when a relay is linked; fails with what the trader can do. `force` asks for a new link. */
    async ensureIbkr({ force = false } = {}): Promise<void> {
      await preference;
      if (relay.isConfigured() && !reconnect.checked)
        throw new RelayError('La reconnexion IBKR est désactivée. Active-la dans Comptes IBKR.');
      await restored;
      const starting = relay.starting();
      if (!starting && !force && health.read('ibkr').state === 'stable') return;
      const begin = () => relay.isRetryDue() && relay.start({ discovers: !relay.isConfigured() });
      if (await (starting ?? begin())) return;
      throw new RelayError(page.told() || 'En attente de la connexion TWS.');
    },
  };
}
