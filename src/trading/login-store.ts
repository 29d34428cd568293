import { isAndroid } from '../shell/android';
import type { StorageArea } from '../shell/host';
import {
  createPlatformRememberedAccess,
  type RememberedAccessVault,
} from '../shell/storage/platform-remembered-access';
import type { SavedLogin, ZirivezCredentials } from './types';

const savedLoginKey = 'savedLogin';

/** The trimmed user name and key of a value, or nothing when the pair can't be a sign-in. */
export function zirivezCredentials(value: unknown): ZirivezCredentials | undefined {
  const { userName, apiKey } = (value ?? {}) as Partial<ZirivezCredentials>;
  if (typeof userName !== 'string' || typeof apiKey !== 'string') return undefined;
  const pair = { userName: userName.trim(), apiKey: apiKey.trim() };
  return pair.userName && pair.apiKey && userName.length <= 256 && apiKey.length <= 1024 ? pair : undefined;
}

/**
 * The remembered sign-in. The API key lies in the vault on the desktop, and on Android in the record itself, which
 * the host keeps in the device's encrypted store.
 */
export function createZirivezLoginStore(
  storage: Pick<StorageArea, 'get' | 'set'>,
  vault: RememberedAccessVault | null | undefined = createPlatformRememberedAccess({
    recordKey: 'zirivez-login',
  }),
  native = isAndroid,
) {
  const record = async () => (await storage.get(savedLoginKey))[savedLoginKey] as SavedLogin | undefined;
  const write = (login: SavedLogin) => storage.set({ [savedLoginKey]: login });

  async function save(
    credentials: Partial<ZirivezCredentials>,
    { rememberKey = true, autoConnect = rememberKey }: { rememberKey?: boolean; autoConnect?: boolean } = {},
  ): Promise<void> {
    const pair = zirivezCredentials(credentials);
    if (rememberKey && !(pair && (native || vault)))
      throw new Error('Mémorisation locale de la clé VevozudU indisponible.');
    if (rememberKey && !native) await vault!.save(pair!);
    const login: SavedLogin = { userName: credentials.userName ?? '', rememberKey, autoConnect };
    if (rememberKey && native) login.apiKey = pair!.apiKey;
    await write(login);
    if (!rememberKey && !native) await vault?.clear();
  }

  return {
    /** The remembered sign-in, with its key where one is remembered. */
    async read(): Promise<SavedLogin | undefined> {
      const login = await record();
      if (native || !login || login.rememberKey === false) return login;
      const older = zirivezCredentials(login);
      if (older && vault) {
        // An older installation kept the key in the open record; a failed move is tried again at the next read.
        await save(older, { autoConnect: login.autoConnect !== false }).catch(() => {});
        return { ...login, ...older };
      }
      const kept = zirivezCredentials(await vault?.read().catch(() => undefined));
      return kept ? { ...login, ...kept } : login;
    },
    save,
    /** Keeps the sign-in but no longer uses it without the trader. */
    async pause(): Promise<void> {
      const login = await record();
      if (login && login.rememberKey !== false) await write({ ...login, autoConnect: false });
    },
    /** The panel may sign in again by itself. */
    async canReconnect(): Promise<boolean> {
      const login = await record();
      return Boolean(login) && login?.rememberKey !== false && login?.autoConnect !== false;
    },
  };
}

/** The remembered sign-in of a window. */
export type ZirivezLoginStore = ReturnType<typeof createZirivezLoginStore>;
