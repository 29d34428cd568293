import { failureOf, RelayError } from '../../feeds/relays/relay-error';
import { askForLoopback, isLoopbackAllowed } from '../../feeds/relays/relay-http';
import type { StorageArea } from '../../shell/host';
import { messageOf } from '../../shell/net/failures';
import type { ConnectorMessage, ConnectorReply } from '../connector';
import type { ProviderHealth } from '../provider-health';
import type { RelayForm } from './form';
import { type RelayProvider, type RelaySession, validateRelaySession } from './relay-session';
import { createSavedProfile, type StoredProfile } from './saved-profile';

/** What the automatic start of a relay needs of the window. */
export interface RelayWindow {
  local: StorageArea;
  message(body: ConnectorMessage): Promise<ConnectorReply>;
  health: Pick<ProviderHealth, 'read'>;
}

/** Asks the connector for a relay of the broker. */
export type AskForRelay = (body: ConnectorMessage) => Promise<RelaySession>;

/** What the automatic start of one broker's relay needs. */
export interface AutomaticRelayContext<Identity extends object> extends RelayWindow {
  provider: RelayProvider;
  page: Pick<RelayForm, 'field' | 'say' | 'setBusy' | 'isTouched'>;
  /** Where the local area keeps the choices of the form. */
  key: string;
  /** Fills in what was stored. */
  show(stored: StoredProfile): void;
  /** For whom the relay runs: what now stands in the form. */
  identity(): Identity;
  /** The form names someone; without it, it always does. */
  isComplete?(): boolean;
  /** What a start sends beside the identity. */
  credentials?(manual: boolean): object;
  /** A start by hand, too, takes a relay that already runs for this identity. */
  takesRunning?(): boolean;
  /** Finds any running relay, whoever it runs for. */
  discover?(ask: AskForRelay): Promise<RelaySession>;
  /** Links the relay; `discovered` tells that it may run for somebody else than the form says. */
  link(session: RelaySession, identity: Identity, discovered: boolean): Promise<void>;
}

const firstWait = 30_000;
const longestWait = 300_000;
const signatureOf = ({ port, code }: RelaySession) => `${port}:${code}`;

/**
 * Starts one broker's relay through the desktop connector and links it, one start at a time. What it gets for one
 * identity is never linked for another. The choices of its form are remembered.
 */
export function createAutomaticRelay<Identity extends object>(context: AutomaticRelayContext<Identity>) {
  const { provider, page } = context;
  const reconnect = page.field('reconnect');
  const saved = createSavedProfile(context.local, context.key, take);
  /** The trader, or a relay that was found, has settled whom to connect. */
  let configured = false;
  /** For whom automatic work is allowed; nobody while it is off. */
  let authorized: string | undefined;
  /** A start in flight of an older generation has been called off. */
  let generation = 0;
  let starting: Promise<boolean> | undefined;
  let failures = 0;
  let retryAfter = 0;
  /** The connector has to be installed first. */
  let blocked = false;
  let linked: string | undefined;
  let checking = false;

  const identityText = () => JSON.stringify(context.identity());
  const isAuthorized = () => reconnect.checked && authorized === identityText();

  const ask: AskForRelay = async body => validateRelaySession(await context.message(body), provider);
  const running = (identity: Identity) => ask({ action: 'relay-session', provider, ...identity });

  async function obtain(manual: boolean, identity: Identity): Promise<RelaySession> {
    const credentials = context.credentials?.(manual);
    if (!manual || context.takesRunning?.()) {
      try {
        return await running(identity);
      } catch (error) {
        if (failureOf(error).setupRequired) throw error;
      }
    }
    return ask({ action: 'connect', provider, ...identity, ...credentials });
  }

  /** Notes a failure, after which no start is due for a while. */
  function postpone(error: unknown, wait = firstWait): void {
    blocked ||= Boolean(failureOf(error).setupRequired);
    retryAfter = Date.now() + wait;
    page.say(messageOf(error, 'Connexion automatique indisponible.'));
  }

  async function run(manual: boolean, discovers: boolean): Promise<boolean> {
    const started = generation;
    const identity = context.identity();
    const text = identityText();
    const isSame = () => started === generation && text === identityText();
    page.setBusy(true);
    page.say('Démarrage du relais et récupération du code…');
    try {
      if (!(await (manual ? askForLoopback() : isLoopbackAllowed())))
        throw new RelayError(
          'Clique sur Connexion automatique pour autoriser l’accès au relais local dans Chrome.',
        );
      if (!isSame()) return false;
      // TWS may still be opening: the choice must outlive a first start that fails.
      if (manual && provider === 'ibkr' && reconnect.checked) save();
      const session = discovers ? await context.discover!(ask) : await obtain(manual, identity);
      blocked = false;
      if (!isSame())
        throw new RelayError(
          'Le profil ou la connexion a changé pendant le démarrage. Le relais reçu n’a pas été relié à un autre compte.',
        );
      await context.link(session, identity, discovers);
      linked = signatureOf(session);
      failures = retryAfter = 0;
      return true;
    } catch (error) {
      postpone(error, Math.min(longestWait, firstWait * 2 ** Math.min(failures, 4)));
      failures++;
      return false;
    } finally {
      page.setBusy(false);
    }
  }

  /** True when a relay was linked. A second start joins the one in flight. */
  function start({ manual = false, discovers = false } = {}): Promise<boolean> {
    starting ??= run(manual, discovers).finally(() => {
      starting = undefined;
    });
    return starting;
  }

  /** Allows automatic work for the identity in the form, or ends it. */
  function enable(value: boolean): void {
    if (authorized !== undefined && !value) generation++;
    authorized = value ? identityText() : undefined;
  }

  function save(value = reconnect.checked): void {
    configured = true;
    saved.save({ enabled: value, ...context.identity() });
    enable(value);
  }

  /** What the trader fills in here stays, but a connection that he has switched off in any window is off. */
  function take(stored: StoredProfile): StoredProfile {
    const isOn = stored.enabled === true;
    if (isOn && page.isTouched()) return {};
    configured = true;
    reconnect.checked = isOn;
    if (!page.isTouched()) context.show(stored);
    enable(isOn);
    return page.isTouched() ? { enabled: false } : stored;
  }

  const isDue = () => !starting && !blocked && Date.now() >= retryAfter && context.isComplete?.() !== false;

  /** Links the relay that now runs when its code or port has changed, or starts it again. */
  async function resync(force = false): Promise<void> {
    if (checking || !isDue() || !isAuthorized() || context.health.read(provider).state === 'stable') return;
    checking = true;
    const isActive = () => !starting && isAuthorized();
    try {
      if (!(await isLoopbackAllowed()))
        throw new RelayError('Autorise l’accès au relais local avec Connexion automatique.');
      const identity = context.identity();
      const session = await running(identity);
      if (!isActive() || (!force && signatureOf(session) === linked)) return;
      await context.link(session, identity, false);
      if (isActive()) linked = signatureOf(session);
    } catch (error) {
      if (failureOf(error).setupRequired) blocked = true;
      if (!blocked && isAuthorized()) void start();
      else page.say(messageOf(error, 'Connexion automatique indisponible.'));
    } finally {
      checking = false;
    }
  }

  return {
    start,
    save,
    enable,
    resync,
    stored: saved.read,
    isConfigured: () => configured,
    /** The trader has left the relay: calls off what is under way, and nothing happens by itself any more. */
    turnOff(): void {
      reconnect.checked = false;
      generation++;
      save(false);
      page.say('');
    },
    starting: () => starting,
    /** The time for an automatic start has come. */
    isRetryDue: () => Date.now() >= retryAfter,
    isDue,
    isAuthorized,
    hasFailed: () => failures > 0,
    unblock(): void {
      blocked = false;
    },
    postpone,
  };
}
