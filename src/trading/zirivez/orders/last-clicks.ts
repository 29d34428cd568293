import type { StorageArea } from '../../../shell/host';
import { createSharedValue } from '../../../shell/shared-value';
import { fieldsOf } from '../../../shell/values/records';

/** Tells every window what was last asked for on a contract of an account. */
export function createLastClicks(area: StorageArea, key: string) {
  const shared = createSharedValue(area, key, fieldsOf, () => {});
  void shared.load().catch(() => {});
  return {
    /** Takes a click. What comes back tells whether none has followed, in any window. */
    note(accountId: number, contractId: string): () => boolean {
      const place = `${accountId}:${contractId}`;
      const click = crypto.randomUUID();
      shared.change(all => ({ ...all, [place]: click }));
      return () => shared.value[place] === click;
    },
  };
}

/** The last clicks of all windows. */
export type LastClicks = ReturnType<typeof createLastClicks>;
