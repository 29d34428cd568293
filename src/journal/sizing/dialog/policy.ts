import type { StorageArea } from '../../../shell/host';
import { createSharedValue } from '../../../shell/shared-value';
import type { SizingSettings } from '../types';
import {
  effectiveSettings,
  normalizePositionSizingSettings,
  positionSizingSettingsKey,
} from './saved-settings';

/** The trader's sizing, the same in all windows. */
export interface SizingPolicy {
  /** The same object until something changes. */
  effective(): SizingSettings;
  /** In force at once; fails when it couldn't be stored. An absent value clears its field. */
  change(fields: Partial<SizingSettings>): Promise<void>;
}

/** Follows the stored sizing. */
export function createSizingPolicy(area: StorageArea, changed: () => void): SizingPolicy {
  const shared = createSharedValue(area, positionSizingSettingsKey, normalizePositionSizingSettings, changed);
  shared.load().catch(() => {});
  return {
    effective: () => effectiveSettings(shared.value),
    change(fields) {
      const update = (before: SizingSettings) => normalizePositionSizingSettings({ ...before, ...fields });
      shared.change(update);
      // `change` keeps a failed write to itself, and the trader must hear of it.
      return shared.commit(update);
    },
  };
}
