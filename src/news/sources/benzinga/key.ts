import type { ExtensionHost } from '../../../shell/host';
import { createPlatformRememberedAccess } from '../../../shell/storage/platform-remembered-access';
import { fieldsOf } from '../../../shell/values/records';

/** In the local area: whether the stream was left connected. */
export const benzingaDirectConfigKey = 'benzingaDirectConfigurationV1';
/** In the session area: the key. */
export const benzingaDirectSecretKey = 'benzingaDirectSecretV1';
/** The remembered key: sealed in the device's vault; an earlier version kept it in the local area, in clear. */
export const benzingaDirectSavedKey = 'benzingaDirectSavedKeyV1';

/** Where the Benzinga key is kept. The changes are made in their order: the last one wins. */
export interface BenzingaKeyStore {
  read(): Promise<{ key: string; isRemembered: boolean; enabled: boolean }>;
  save(key: string, remember: boolean): Promise<void>;
  forgetRemembered(): Promise<void>;
  forget(): Promise<void>;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Makes the store over the two storage areas and the device's vault. */
export function createBenzingaKeyStore({
  local,
  session,
}: Pick<ExtensionHost['storage'], 'local' | 'session'>): BenzingaKeyStore {
  const vault = createPlatformRememberedAccess({ recordKey: benzingaDirectSavedKey });
  let queue: Promise<unknown> = Promise.resolve();

  function inTurn<Value>(work: () => Promise<Value>): Promise<Value> {
    const done = queue.then(work);
    queue = done.catch(() => {});
    return done;
  }

  async function remember(key: string): Promise<void> {
    await (key ? vault?.save({ key }) : vault?.clear());
    await local.remove(benzingaDirectSavedKey);
  }

  async function keep(key: string, remembers: boolean): Promise<void> {
    await Promise.all([
      key ? session.set({ [benzingaDirectSecretKey]: key }) : session.remove(benzingaDirectSecretKey),
      remember(remembers ? key : ''),
      local.set({ [benzingaDirectConfigKey]: { enabled: key !== '' } }),
    ]);
  }

  async function read() {
    const [stored, secrets, sealed] = await Promise.all([
      local.get([benzingaDirectConfigKey, benzingaDirectSavedKey]),
      session.get(benzingaDirectSecretKey),
      vault?.read().catch(() => undefined),
    ]);
    const inClear = textOf(stored[benzingaDirectSavedKey]);
    const remembered = textOf(fieldsOf(sealed).key) || inClear;
    if (inClear && vault) await remember(remembered).catch(() => {});
    return {
      key: textOf(secrets[benzingaDirectSecretKey]) || remembered,
      isRemembered: remembered !== '',
      enabled: fieldsOf(stored[benzingaDirectConfigKey]).enabled === true,
    };
  }

  return {
    read: () => inTurn(read),
    save: (key, remembers) => inTurn(() => keep(key, remembers)),
    forgetRemembered: () => inTurn(() => remember('')),
    forget: () => inTurn(() => keep('', false)),
  };
}
