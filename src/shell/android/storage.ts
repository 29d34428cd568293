import { guard } from '../guard';
import type { ExtensionHost, HostEvent, StorageArea, StorageChanges } from '../host';
import { answerRequest, storedCopy } from '../storage/storage-request';
import { isRecord } from '../values/records';
import type { AndroidBridge } from './bridge';

type AreaName = 'local' | 'session';

/** What the native part keeps of the remembered sign-ins, by workspace profile. */
interface SavedLoginBank {
  quorvantelisProfiles: Record<string, unknown>;
  /** What an older release of the app had stored; carried along. */
  legacy?: unknown;
}

const savedLogin = 'savedLogin';

/** The name of a value in the page's own web storage: each user has names of his own. */
export const storedName = (area: AreaName, profile: string | undefined, key: string): string =>
  `quorvantelis.chrome.${area}.${profile ? `profile.${profile}.` : ''}${key}`;

/** An event of the host: its listeners in the order in which they came. */
export function eventListeners<Parameters extends unknown[]>() {
  type Listener = (...parameters: Parameters) => void;
  const listeners = new Set<Listener>();
  return {
    addListener(listener: Listener): void {
      if (typeof listener === 'function') listeners.add(listener);
    },
    removeListener: (listener: Listener) => listeners.delete(listener),
    hasListener: (listener: Listener) => listeners.has(listener),
    hasListeners: () => listeners.size > 0,
    /** Calls those who listen now; one that fails doesn't stop the others. */
    tell(...parameters: Parameters): void {
      for (const listener of [...listeners]) guard('storage listener', () => listener(...parameters));
    },
  } satisfies HostEvent<Listener> & Record<string, unknown>;
}

/**
 * The host's storage over the page's own web storage. The remembered sign-in lies in the device's encrypted bank
 * instead, and is reached only once the workspace has a profile.
 */
export function createAndroidStorage(
  bridge: Pick<AndroidBridge, 'getSavedLogin' | 'setSavedLogin'>,
  stores: Record<AreaName, Storage>,
) {
  let profile: string | undefined;
  const changed = eventListeners<[StorageChanges, AreaName]>();

  function readBank(): SavedLoginBank {
    const text = bridge.getSavedLogin();
    if (!text) return { quorvantelisProfiles: {} };
    const bank = JSON.parse(text);
    return isRecord(bank?.quorvantelisProfiles) ? bank : { quorvantelisProfiles: {}, legacy: bank };
  }

  function writeBank(login: unknown): void {
    if (!profile) throw new Error('Profil Quorvantelis requis.');
    const bank = readBank();
    if (login === undefined) delete bank.quorvantelisProfiles[profile];
    else bank.quorvantelisProfiles[profile] = login;
    bridge.setSavedLogin(JSON.stringify(bank));
  }

  function createArea(name: AreaName): StorageArea {
    const store = stores[name];
    const areaChanged = eventListeners<[StorageChanges]>();
    const prefix = () => storedName(name, profile, '');
    const isBanked = (key: string) => name === 'local' && key === savedLogin;

    function read(key: string): unknown {
      try {
        if (isBanked(key)) return profile && readBank().quorvantelisProfiles[profile];
        const text = store.getItem(prefix() + key);
        return text ? JSON.parse(text) : undefined;
      } catch {
        return undefined;
      }
    }

    function write(key: string, value: unknown): void {
      if (isBanked(key)) writeBank(value);
      else if (value === undefined) store.removeItem(prefix() + key);
      else store.setItem(prefix() + key, JSON.stringify(value));
    }

    function keys(): string[] {
      const start = prefix();
      const stored = Object.keys(store).flatMap(item =>
        item.startsWith(start) ? item.slice(start.length) : [],
      );
      const own = profile ? stored : stored.filter(key => !key.startsWith('profile.'));
      if (name === 'local' && read(savedLogin) !== undefined) own.push(savedLogin);
      return [...new Set(own)];
    }

    /** Tells of changes after the writer has its promise, and before it goes on. */
    function publish(changes: StorageChanges): void {
      if (!Object.keys(changes).length) return;
      queueMicrotask(() => {
        changed.tell(storedCopy(changes), name);
        areaChanged.tell(storedCopy(changes));
      });
    }

    async function remove(request: string | string[]): Promise<void> {
      const changes: StorageChanges = {};
      for (const key of [request].flat()) {
        const oldValue = read(key);
        write(key, undefined);
        if (oldValue !== undefined) changes[key] = { oldValue };
      }
      publish(changes);
    }

    return {
      onChanged: areaChanged,
      remove,
      clear: () => remove(keys()),
      get: async request => answerRequest(request, keys, read),
      async set(values) {
        if (!isRecord(values)) throw new TypeError('Réglages de stockage invalides.');
        const changes: StorageChanges = {};
        for (const [key, value] of Object.entries(values)) {
          const oldValue = read(key);
          const newValue = storedCopy(value);
          if (JSON.stringify(oldValue) === JSON.stringify(newValue)) continue;
          write(key, newValue);
          changes[key] = {
            ...(oldValue === undefined ? {} : { oldValue }),
            ...(newValue === undefined ? {} : { newValue }),
          };
        }
        publish(changes);
      },
    };
  }

  const storage: ExtensionHost['storage'] = {
    local: createArea('local'),
    session: createArea('session'),
    onChanged: changed,
  };
  return {
    storage,
    /** From now on both areas, and the remembered sign-in, are those of this profile. */
    useProfile(name: string): void {
      profile = name;
    },
  };
}
