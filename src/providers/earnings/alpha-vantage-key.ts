import { guard } from '../../shell/guard';
import { host } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { seal, unseal } from '../../shell/storage/sealed-record';
import { readStored, writeStored } from './earnings-database';

/** The remembered key, and when it last brought a calendar (0: never). */
export interface SavedAlphaKey {
  apiKey: string;
  fetchedAt: number;
}

/** The trader's Alpha Vantage key: typed for this window, or remembered on the device. */
export interface AlphaVantageKey {
  /** Lives in this window's memory only. */
  session?: string;
  /** The key that requests are to be made with. */
  current(): Promise<string | undefined>;
  readSaved(): Promise<SavedAlphaKey | undefined>;
  /** Remembers the key, encrypted. */
  save(record: SavedAlphaKey): Promise<void>;
  forget(): Promise<void>;
}

/** A file that the trader may put beside the system's own. */
const configurationFile = 'Quorvantelis-local.json';

async function readConfiguredKey(): Promise<string | undefined> {
  const address = host().runtime?.getURL(configurationFile) ?? configurationFile;
  const response = await fetch(address, { cache: 'no-store' });
  if (!response.ok) return undefined;
  const { alphaVantageKey } = (await response.json()) ?? {};
  const isKey = typeof alphaVantageKey === 'string' && /^[a-z\d]{8,64}$/i.test(alphaVantageKey);
  return isKey ? alphaVantageKey : undefined;
}

/** The key of this window. `changed` runs after each change of the remembered key. */
export function createAlphaVantageKey(changed: () => void): AlphaVantageKey {
  let imported: Promise<void> | undefined;

  // One write after another, whatever becomes of the one before.
  const store = (write: () => Promise<void>) => withLock('quorvantelis-alpha-key', write);
  const put = async (record: SavedAlphaKey) => writeStored('alpha-vantage', await seal(record));

  async function importConfiguration(): Promise<void> {
    if ((await readStored('alpha-vantage')) || (await readStored('alpha-config-imported'))) return;
    const apiKey = await readConfiguredKey();
    if (!apiKey) return;
    await writeStored('alpha-config-imported', true);
    await put({ apiKey, fetchedAt: 0 });
  }
  const importOnce = () => (imported ??= store(importConfiguration).catch(() => {}));

  async function readSaved(): Promise<SavedAlphaKey | undefined> {
    await importOnce();
    const stored = await readStored('alpha-vantage');
    if (!stored) return undefined;
    const isOpen = 'apiKey' in stored;
    const record = (isOpen ? stored : await unseal(stored)) as Partial<SavedAlphaKey> | undefined;
    if (typeof record?.apiKey !== 'string') return undefined;
    const saved = { apiKey: record.apiKey, fetchedAt: record.fetchedAt ?? 0 };
    if (isOpen) await guard('Alpha Vantage key', () => store(() => put(saved)));
    return saved;
  }

  const key: AlphaVantageKey = {
    current: async () => key.session ?? (await readSaved())?.apiKey,
    readSaved,
    async save(record) {
      await store(() => put(record));
      changed();
    },
    async forget() {
      await importOnce();
      await store(async () => {
        await writeStored('alpha-config-imported', true);
        await writeStored('alpha-vantage');
      });
      changed();
    },
  };
  return key;
}
