import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { rebase } from '../../shell/values/rebase';
import { isRecord } from '../../shell/values/records';

/** What an automatic connection remembers, as it was stored: `enabled`, and whom it connects. */
export type StoredProfile = Record<string, unknown>;

/**
 * Keeps the profile of an automatic connection for all windows. A window that links its relay anew by itself takes back
 * nothing that another has chosen since, and a connection that is switched off in one stays off. `take` gets what is
 * stored once it is read, and whenever a window changes it; it gives back what of this the form now shows.
 */
export function createSavedProfile(
  local: StorageArea,
  key: string,
  take: (stored: StoredProfile) => StoredProfile,
) {
  const shared = createSharedValue<StoredProfile | undefined>(
    local,
    key,
    stored => (isRecord(stored) ? stored : undefined),
    () => {
      if (shared.value) known = { ...known, ...take(shared.value) };
    },
  );
  /** What is stored, as far as the form has shown it: whatever else it says is the trader's choice. */
  let known: StoredProfile | undefined;
  return {
    async read(): Promise<StoredProfile | undefined> {
      await shared.load();
      known = shared.value;
      return known;
    },
    save<Profile extends { enabled: boolean }>(profile: Profile): void {
      const before = known;
      known = profile;
      void shared.change(stored => {
        const next = rebase<StoredProfile | undefined>(stored, before, profile);
        return profile.enabled || !next ? next : { ...next, enabled: false };
      });
    },
  };
}
