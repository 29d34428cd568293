import type { StorageArea, StorageChanges } from '../../../shell/host';
import { type CompanyProfile, type CompanyProfiles, isCompanyProfile } from './profile';

/** The profiles that all windows share; of two the newer one holds. */
export interface ProfileStore {
  /** Another map after each change. */
  readonly profiles: CompanyProfiles;
  /** Takes over what is stored of some companies. */
  restore(symbols: readonly string[]): Promise<void>;
  /** A profile that can't be written stays in memory. */
  save(profile: CompanyProfile): Promise<void>;
  dispose(): void;
}

const prefix = 'finvizFundamentalV1:';

/** Creates the store; `received` tells of what another window changed. */
export function createProfileStore(
  storage: StorageArea,
  roster: readonly string[],
  received: () => void,
): ProfileStore {
  let profiles: CompanyProfiles = new Map();

  function adopt(symbol: string, value: unknown): void {
    if (isCompanyProfile(value, symbol) && value.fetchedAt > (profiles.get(symbol)?.fetchedAt ?? 0))
      profiles = new Map(profiles).set(symbol, value);
  }

  function receive(changes: StorageChanges): void {
    const before = profiles;
    for (const [key, { newValue }] of Object.entries(changes)) {
      const symbol = key.slice(prefix.length);
      if (!key.startsWith(prefix) || !(profiles.has(symbol) || roster.includes(symbol))) continue;
      if (isCompanyProfile(newValue, symbol)) adopt(symbol, newValue);
      else if (profiles.has(symbol)) profiles = new Map([...profiles].filter(([held]) => held !== symbol));
    }
    if (profiles !== before) received();
  }
  storage.onChanged.addListener(receive);

  return {
    get profiles() {
      return profiles;
    },
    async restore(symbols) {
      const stored = await storage.get(symbols.map(symbol => prefix + symbol)).catch(() => undefined);
      for (const symbol of symbols) adopt(symbol, stored?.[prefix + symbol]);
    },
    async save(profile) {
      profiles = new Map(profiles).set(profile.symbol, profile);
      await storage.set({ [prefix + profile.symbol]: profile }).catch(() => {});
    },
    dispose: () => storage.onChanged.removeListener(receive),
  };
}
