import type { StorageArea } from '../../../shell/host';
import { createPlatformRememberedAccess } from '../../../shell/storage/platform-remembered-access';
import { isRow } from '../answer-values';

/** The trader's FXMacroData key for the life of the page; it is on the device only when he asks for it. */
export interface FxMacroKey {
  /** The key, once a remembered one has been read; empty when there is none. */
  read(): Promise<string>;
  /** Takes a typed key, or keeps the present one when nothing was typed. False when it couldn't be remembered. */
  take(typed: string, remember: boolean): Promise<boolean>;
  /** Drops the key here and on the device; fails when the device keeps it. */
  forget(): Promise<void>;
  /** Drops it on the device only. */
  forgetRemembered(): Promise<void>;
  /** The trader has begun to choose: a remembered key that is still being read comes too late. */
  edited(): void;
}

const plainKey = 'fxMacroCredentialsV1';

const apiKeyOf = (record: unknown) =>
  isRow(record) && typeof record.apiKey === 'string' ? record.apiKey.trim() : '';

/** Reads the remembered key; `restored` hears of one that counts. */
export function createFxMacroKey(area: StorageArea, restored: () => void): FxMacroKey {
  const vault = createPlatformRememberedAccess({ recordKey: 'fxmacro' });
  let key = '';
  let isEdited = false;
  let writes: Promise<unknown> = Promise.resolve();

  async function readRemembered(): Promise<void> {
    const remembered =
      apiKeyOf(await vault?.read().catch(() => undefined)) || apiKeyOf((await area.get(plainKey))[plainKey]);
    if (!remembered || isEdited || key) return;
    key = remembered;
    restored();
  }
  const reading = readRemembered().catch(() => {});

  /** Changes the device's copy after the changes before it: the last one wins. */
  function write(apiKey: string): Promise<void> {
    const change = writes.then(async () => {
      if (apiKey) await vault?.save({ apiKey });
      else await vault?.clear();
      // An earlier version kept the key in clear.
      if (apiKeyOf((await area.get(plainKey))[plainKey])) await area.set({ [plainKey]: {} });
    });
    writes = change.catch(() => {});
    return change;
  }

  return {
    async read() {
      await reading;
      return key;
    },
    async take(typed, remember) {
      await reading;
      key = typed.trim() || key;
      return write(remember ? key : '').then(
        () => true,
        () => false,
      );
    },
    async forget() {
      isEdited = true;
      key = '';
      await reading;
      await write('');
    },
    forgetRemembered: () => write(''),
    edited() {
      isEdited = true;
    },
  };
}
