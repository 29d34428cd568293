import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { rebase } from '../../shell/values/rebase';
import { isRecord } from '../../shell/values/records';

/** What an automatic connection remembers; the rest names whom it connects. */
interface Profile {
  enabled: boolean;
}

/** A profile as it was stored. */
export type StoredProfile<Saved> = Partial<Record<keyof Saved, unknown>>;

/**
 * Keeps the profile of an automatic connection for all windows. A window that links its relay anew by itself takes back
 * nothing that another has chosen since, and a connection that is switched off in one stays off. `take` gets what is
 * stored once it is read, and whenever a window changes it; it gives back what of this the form now shows.
 */
export function createSavedProfile<Saved extends Profile>(
  local: StorageArea,
  key: string,
  take: (stored: StoredProfile<Saved>) => StoredProfile<Saved>,
) {
  const profileIn = (stored: unknown) => (isRecord(stored) ? (stored as StoredProfile<Saved>) : undefined);
  const shared = createSharedValue<unknown>(
    local,
    key,
    stored => stored,
    () => {
      const stored = profileIn(shared.value);
      if (stored) known = { ...known, ...take(stored) };
    },
  );
  /** What is stored, as far as the form has shown it: whatever else it says is the trader's choice. */
  let known: StoredProfile<Saved> | undefined;
  return {
    async read(): Promise<StoredProfile<Saved> | undefined> {
      await shared.load();
      known = profileIn(shared.value);
      return known;
    },
    save(profile: Saved): void {
      const before = known;
      known = profile;
      void shared.change(stored => {
        const next = rebase(stored, before, profile);
        return profile.enabled || !isRecord(next) ? next : { ...next, enabled: false };
      });
    },
  };
}
