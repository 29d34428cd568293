import { hasSecretQuery } from '../../calendar-macro/calendar/links';
import { endpoints, originPatterns, type ServiceName } from '../../shell/endpoints';
import { host } from '../../shell/host';
import { askFor, isAllowed } from '../../shell/net/permission';
import { isRecord } from '../../shell/values/records';

/** The trader's access to a subscribed wire: its settings stay on the device, its secret only for the session. */
export interface KeyedAccess<Settings> {
  /** What a request needs; nothing while the wire is not connected. */
  current(): { settings: Settings; secret: string } | undefined;
  /** The trader has acted: what is still being read from the storage comes too late. */
  touch(): void;
  /** What an earlier page left, unchecked; nothing once the trader has acted. */
  stored(): Promise<{ record?: Record<string, unknown>; secret?: string } | undefined>;
  /** Takes stored settings, and connects when a secret comes with them. */
  restore(settings: Settings, secret?: string): void;
  connect(settings: Settings, secret: string): Promise<void>;
  /** Forgets the secret alone. */
  expire(): Promise<void>;
  /** Forgets the secret, and that the wire was connected. */
  disconnect(): Promise<void>;
  /** Only a click may lead here. */
  askForSite(): Promise<boolean>;
  isSiteAllowed(): Promise<boolean>;
}

/** Makes the access to a service, kept under two storage keys. */
export function createKeyedAccess<Settings extends object>(
  service: ServiceName,
  keys: { settings: string; secret: string },
): KeyedAccess<Settings> {
  const { local, session } = host().storage;
  const site = () => ({ origins: originPatterns(service) });
  let settings: Settings | undefined;
  let secret: string | undefined;
  let isTouched = false;

  function expire(): Promise<void> {
    secret = undefined;
    return session.remove(keys.secret);
  }

  return {
    current: () => (settings && secret ? { settings, secret } : undefined),
    touch() {
      isTouched = true;
    },
    async stored() {
      const [{ [keys.settings]: record }, { [keys.secret]: kept }] = await Promise.all([
        local.get(keys.settings),
        session.get(keys.secret),
      ]);
      if (isTouched) return undefined;
      return {
        record: isRecord(record) ? record : undefined,
        secret: typeof kept === 'string' && kept ? kept : undefined,
      };
    },
    restore(known, kept) {
      if (!isTouched) [settings, secret] = [known, kept];
    },
    async connect(chosen, typed) {
      [settings, secret] = [chosen, typed];
      await Promise.all([
        local.set({ [keys.settings]: { ...chosen, enabled: true } }),
        session.set({ [keys.secret]: typed }),
      ]);
    },
    expire,
    async disconnect() {
      await Promise.all([
        expire(),
        settings && local.set({ [keys.settings]: { ...settings, enabled: false } }),
      ]);
    },
    askForSite: () => askFor(site(), 'refused'),
    isSiteAllowed: () => isAllowed(site(), 'refused'),
  };
}

/** The path of a typed address below a service's own; nothing when it leads elsewhere or holds a secret. */
export function pathAtService(address: URL, service: ServiceName): string | undefined {
  const own = new URL(endpoints[service].url);
  const base = own.pathname.replace(/\/$/, '');
  const { origin, username, password, hash, pathname } = address;
  if (origin !== own.origin || username || password || hash || hasSecretQuery(address)) return undefined;
  return pathname.startsWith(`${base}/`) ? pathname.slice(base.length) : undefined;
}
