import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { createPlatformRememberedAccess } from '../../shell/storage/platform-remembered-access';
import { type ProviderId, zurAzirProviders } from './registry';
import type { Credentials } from './test-requests';

/**
 * Key of the local storage area that tells all windows which providers have saved credentials, and since when:
 * `{ [id]: { savedAt } }`. The credentials themselves are only in the vault.
 */
export const zurAzirCredentialsKey = 'zurAzirCredentialsV1';

/** The saved credentials of all providers. */
export type AllCredentials = Partial<Record<ProviderId, Credentials>>;

/** The provider keys that the trader saved on this device, encrypted. */
export interface SavedCredentials {
  /** Fails when they can't be read. */
  read(): Promise<AllCredentials>;
  /** Saves a provider's credentials, or erases them; fails when that can't be stored, and then changes nothing. */
  save(id: ProviderId, credentials?: Credentials): Promise<void>;
}

type Index = Partial<Record<ProviderId, { savedAt: number }>>;

/** The values of a provider's own fields that are more than blanks. */
export function cleanCredentials(
  fields: (typeof zurAzirProviders)[number]['fields'],
  values: unknown,
): Credentials {
  const found = (values ?? {}) as Record<string, unknown>;
  return Object.fromEntries(
    fields.flatMap(({ key }) => {
      const text = typeof found[key] === 'string' ? found[key].trim() : '';
      return text ? [[key, text]] : [];
    }),
  );
}

/** Only providers without a window of their own have credentials here. */
function cleanAll(stored: unknown): AllCredentials {
  const found = (stored ?? {}) as Record<string, unknown>;
  const all: AllCredentials = {};
  for (const { id, fields } of zurAzirProviders) {
    const credentials = cleanCredentials(fields, found[id]);
    if (Object.keys(credentials).length) all[id] = credentials;
  }
  return all;
}

/** Opens the saved credentials. All windows share them. */
export function createSavedCredentials(
  area: StorageArea,
  vault = createPlatformRememberedAccess({ recordKey: 'zurAzirCredentials' }),
): SavedCredentials {
  const readIndex = async () => (await area.get(zurAzirCredentialsKey))[zurAzirCredentialsKey];

  async function write(
    all: AllCredentials,
    changed: readonly ProviderId[],
    before: AllCredentials,
  ): Promise<void> {
    if (!vault) throw new Error('Coffre local indisponible.');
    const known = ((await readIndex()) ?? {}) as Index;
    const index: Index = {};
    for (const id of Object.keys(all) as ProviderId[]) {
      const savedAt = changed.includes(id) ? undefined : known[id]?.savedAt;
      index[id] = { savedAt: savedAt ?? Date.now() };
    }
    await vault.save(all);
    try {
      await area.set({ [zurAzirCredentialsKey]: index });
    } catch (error) {
      // The trader is told that nothing has changed.
      await vault.save(before);
      throw error;
    }
  }

  /** Earlier versions kept the values themselves where the index is now. */
  async function readStored(): Promise<AllCredentials> {
    const open = cleanAll(await readIndex());
    const ids = Object.keys(open) as ProviderId[];
    if (!ids.length) return cleanAll(await vault?.read());
    await write(open, ids, open).catch(() => {});
    return open;
  }

  const alone = <Value>(run: () => Promise<Value>) => withLock('quorvantelis-provider-keys', run);
  return {
    read: () => alone(readStored),
    save: (id, credentials) =>
      alone(async () => {
        const before = await readStored();
        const { [id]: _, ...others } = before;
        await write(credentials ? { ...others, [id]: credentials } : others, [id], before);
      }),
  };
}
