/*
 * Ties the Rithmic form and the relay connection to the shared automatic relay, which gets the
 * identity, the credentials and the link step from here. The form fields are the shared state: the
 * identity is read from them afresh each time, and the connector's status fills them only while
 * the trader has not typed. On creation a restore runs once, reading the stored profile first and
 * then the status. `ensureRithmic` waits for that restore before it may begin a start of its own.
 */
import { RelayError } from '../../feeds/relays/relay-error';
import { messageOf } from '../../shell/net/failures';
import type { RithmicConnection } from '../rithmic/connection';
import { createAutomaticRelay, type RelayWindow } from './automatic-relay';
import { setupRelayForm } from './form';

/** What the automatic connection of Rithmic needs. */
export interface AutomaticRithmicContext extends RelayWindow {
  form: HTMLFormElement;
  connection: Pick<RithmicConnection, 'connect' | 'connected'>;
}

/**
 * The password is left out here and travels apart, through `credentials`.
 */
interface Identity {
  system: string;
  username: string;
  orders: boolean;
}

/** What the connector remembers and which relay runs. */
interface ConnectorStatus {
  /**
   * `username` and `system` count as remembered only together with `remembered`; the `active`
   * fields tell whom the running relay serves. The reply is cast, not checked, so each field may
   * be absent.
   */
  username?: string;
  system?: string;
  remembered?: boolean;
  active?: boolean;
  activeUsername?: string;
  activeSystem?: string;
  activeOrders?: boolean;
  credentialError?: string;
}

const storageKey = 'rithmicAutomaticConnection';
/**
 * Starts with a space because it is appended directly to `credentialError`.
 */
const askAgain = ' Saisis à nouveau ton mot de passe puis reconnecte Rithmic.';

/** Starts and links the Rithmic relay without a code to type, and keeps it linked. */
export function createAutomaticRithmic(context: AutomaticRithmicContext) {
  const { connection, health, message } = context;
  const page = setupRelayForm(context.form);
  // The names must stand in the order of the variables, since they are matched by position.
  const [username, password, remember, reconnect, orders] = [
    'username',
    'password',
    'remember',
    'reconnect',
    'orders',
  ].map(page.field);
  const system = page.choice('system');
  // Guards each assignment to the list: a select that is given a value without an option loses its
  // selection.
  const knowsSystem = (name: unknown): name is string =>
    [...system.options].some(({ value }) => value === name);
  const identity = (): Identity => ({
    system: system.value,
    username: username.value.trim(),
    orders: orders.checked,
  });

  const relay = createAutomaticRelay<Identity>({
    ...context,
    provider: 'rithmic',
    page,
    key: storageKey,
    show(stored) {
      orders.checked = stored.orders === true;
      if (typeof stored.username === 'string') username.value = stored.username || username.value;
      if (knowsSystem(stored.system)) system.value = stored.system;
    },
    identity,
    isComplete: () => username.value.trim() !== '',
    // Without a password the connector takes the one that it remembers.
    credentials: manual => ({ remember: remember.checked, password: manual ? password.value : '' }),
    takesRunning: () => !password.value,
    // Saves only after `connect` has succeeded, so a failed link leaves the stored profile as it
    // was.
    async link({ port, code }) {
      page.say(`Relais local sur le port ${port} · récupération des comptes Rithmic…`);
      const linked = await connection.connect(port, code);
      relay.save();
      const version = linked.relayVersion ? ` v${linked.relayVersion}` : '';
      page.say(
        `Relais local${version} relié · ${linked.system} · port ${port}. Consulte l’état des comptes ci-dessous.`,
      );
    },
  });

  /** Whether what the connector remembers, or its running relay, belongs to the name in the form. */
  function isKnown(status: ConnectorStatus): boolean {
    // Name and system must both match: a name remembered for one system is not known when the form
    // shows another, unless the running relay has exactly that pair. An empty name is never known.
    const { system: wanted, username: name } = identity();
    const isRemembered = status.remembered && status.username === name && status.system === wanted;
    const isActive = status.active && status.activeUsername === name && status.activeSystem === wanted;
    return name !== '' && Boolean(isRemembered || isActive);
  }

  /** Asks the connector what it knows and fills in what the trader left open. */
  async function readStatus(): Promise<ConnectorStatus> {
    const named = username.value.trim() ? identity() : {};
    const status = (await message({ action: 'status', ...named })) as ConnectorStatus;
    relay.unblock();
    // Checked after the answer, as the trader may have typed meanwhile. Values set by code fire no
    // input event, so filling in the fields does not count as touching them.
    if (!page.isTouched()) {
      username.value ||= status.username || status.activeUsername || '';
      const known = status.remembered ? status.system : status.activeSystem || status.system;
      if (knowsSystem(known)) system.value = known;
      if (!status.remembered && status.active && typeof status.activeOrders === 'boolean')
        orders.checked = status.activeOrders;
    }
    // Read again, because the lines above may have changed the name or the system.
    const { system: wanted, username: name } = identity();
    remember.checked = Boolean(status.remembered && status.username === name && status.system === wanted);
    password.placeholder = remember.checked ? 'Mot de passe mémorisé par Windows' : '';
    return status;
  }

  async function restore(): Promise<void> {
    const stored = await relay.stored();
    try {
      const status = await readStatus();
      // A stored profile decides alone: with `enabled: false` nothing is restored, even if the
      // connector remembers a login. Without a profile, a remembered login or a running relay is
      // enough.
      const isWanted = stored ? stored.enabled === true : Boolean(status.remembered || status.active);
      if (page.isTouched() || !isWanted) return;
      relay.enable(true);
      if (isKnown(status)) await relay.start();
      else
        page.say(
          status.credentialError
            ? status.credentialError + askAgain
            : 'Reconnexion automatique en attente : saisis les identifiants puis coche Mémoriser pour les prochains démarrages.',
        );
    } catch (error) {
      relay.postpone(error);
    }
  }
  // Never rejects, so `ensureRithmic` can wait for it without handling a failure of the restore.
  const restored = restore().catch(() => {});

  context.form.addEventListener('submit', async event => {
    event.preventDefault();
    await relay.start({ manual: true });
    // Cleared only after the start has ended, because `credentials` reads the field for a manual
    // start.
    password.value = '';
  });
  reconnect.addEventListener('change', () => relay.save());
  context.form.querySelector('[data-forget]')!.addEventListener('click', async () => {
    try {
      // Comes first: if the connector fails to forget, the form and the stored profile stay
      // unchanged.
      await message({ action: 'forget-rithmic' });
      remember.checked = reconnect.checked = false;
      password.value = password.placeholder = '';
      relay.save(false);
      page.say('Identifiants mémorisés effacés. Le relais actuellement connecté reste actif.');
    } catch (error) {
      page.say(messageOf(error));
    }
  });

  return {
    resync: () => relay.resync(!connection.connected),
    turnOff: relay.turnOff,
    /** The trader looks at the dialog: says what the connector knows, or links the relay at once. */
    async opened(): Promise<void> {
      try {
        const status = await readStatus();
        if (relay.starting()) return;
        const isStable = health.read('rithmic').state === 'stable';
        if (isKnown(status) && relay.isAuthorized() && !isStable) {
          await relay.start();
          return;
        }
        // Leaves the message of a failed start in place instead of covering it with a hint.
        if (relay.hasFailed() || connection.connected) return;
        if (status.credentialError) page.say(status.credentialError + askAgain);
        else
          page.say(
            status.remembered
              ? 'Identifiants mémorisés · clique sur Connexion automatique Rithmic.'
              : 'Composant local prêt. Entre tes identifiants Rithmic.',
          );
      } catch (error) {
        page.say(messageOf(error));
      }
    },
    /** Ends when a relay is linked; fails with what the trader can do. `force` asks for a new link. */
    async ensureRithmic({ force = false } = {}): Promise<void> {
      // With `force` this is never true, so an existing link does not end the call. It is asked
      // twice because the restore may have linked the relay during the wait.
      const isDone = () => !force && connection.connected;
      if (isDone()) return;
      await restored;
      if (isDone()) return;
      // Runs only if no start is under way; a start in progress is awaited instead of doubled.
      const begin = () => relay.isDue() && relay.isAuthorized() && relay.start();
      if (await (relay.starting() ?? begin())) return;
      throw new RelayError(`Connecte le relais dans Comptes Rithmic. ${page.told()}`.trim());
    },
  };
}
