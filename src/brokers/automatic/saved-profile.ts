import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { rebase } from '../../shell/values/rebase';
import { isRecord } from '../../shell/values/records';

/** What an automatic connection remembers; the rest names whom it connects. */
interface Profile {
  enabled: boolean;
}

/**
 * Keeps the profile of an automatic connection for all windows. A window that links its relay anew by itself takes back
 * nothing that another has chosen since, and a connection that is switched off in one stays off.
 */
export function createSavedProfile<Saved extends Profile>(local: StorageArea, key: string) {
  const shared = createSharedValue<unknown>(
    local,
    key,
    stored => stored,
    () => {},
  );
  let known: unknown;
  return {
    async read(): Promise<Partial<Record<keyof Saved, unknown>> | undefined> {
      await shared.load();
      known = shared.value;
      return isRecord(known) ? (known as Partial<Record<keyof Saved, unknown>>) : undefined;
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
