import type { StorageArea } from '../../../shell/host';
import { createSharedValue } from '../../../shell/shared-value';
import type { RiskConfig, RiskGuards, RiskProfile } from '../types';
import { needsReference } from './limits';
import { type LockChange, readGuards, readRecord, withChanges, withConfig } from './record';

/** How long in ms a failed read or background write waits for its next attempt. */
const retryDelay = 5000;

/** The name of an account's guards in the storage, and of the lock under which its orders leave. */
export const guardsKey = (id: string): string => `tradingRiskGuards:${id}`;

/** One account's settings, locks and guards, in step with the storage and so with the other windows. */
export function createStoredProfile(area: StorageArea, id: string, changed: () => void, now: () => number) {
  const record = createSharedValue(area, `tradingRisk:${id}`, readRecord, settle);
  const guards = createSharedValue(area, guardsKey(id), readGuards, settle);
  const profile: { -readonly [Key in keyof RiskProfile]: RiskProfile[Key] } = {
    ready: false,
    failed: false,
    damaged: false,
    saving: false,
    loaded: Promise.resolve(),
    ...record.value,
    guards: guards.value,
  };
  /** Locks hold in this window from the moment they are set, also while the storage refuses them. */
  let unwritten: LockChange[] = [];
  let pendingReference: number | undefined;
  let capturing = false;
  let retryAt = 0;

  function settle(): void {
    Object.assign(profile, withChanges(record.value, unwritten), { guards: guards.value });
    profile.damaged = record.value.damaged === true;
    if (profile.damaged) Object.assign(profile, { ready: false, failed: true });
    changed();
  }

  async function read(): Promise<void> {
    await Promise.all([record.load(), guards.load()]);
    if (record.value.damaged) throw new Error('The stored risk settings make no sense.');
    Object.assign(profile, { ready: true, failed: false });
  }

  function load(): void {
    retryAt = now() + retryDelay;
    profile.loaded = read()
      .catch(() => {
        profile.failed = !profile.ready;
      })
      .then(changed);
  }

  /** Stores the locks that wait, and with them new settings when there are some. */
  async function write(configFor?: (stored: RiskConfig) => RiskConfig): Promise<void> {
    let written: LockChange[] = [];
    await record.commit(stored => {
      // Only new settings take the place of damaged ones: locks alone would leave the account without limits.
      if (stored.damaged && !configFor) return stored;
      written = unwritten;
      const merged = withChanges(stored, written);
      return configFor ? withConfig(merged, configFor(merged.config)) : merged;
    });
    unwritten = unwritten.filter(change => !written.includes(change));
    settle();
  }

  function writeLocks(): Promise<void> {
    retryAt = now() + retryDelay;
    return write().catch(() => {});
  }

  load();
  return {
    profile: profile as RiskProfile,
    read,
    load,
    /** Takes up what failed earlier, now and then. */
    retry(): void {
      if (now() < retryAt) return;
      if (!profile.ready) load();
      else if (unwritten.length) void writeLocks();
    },
    changeLocks(change: LockChange): Promise<void> {
      unwritten = [...unwritten, change];
      settle();
      return writeLocks();
    },
    async readGuards(): Promise<RiskGuards> {
      await guards.load();
      return guards.value;
    },
    setGuard: (field: keyof RiskGuards, until: number) =>
      guards.commit(stored => ({ ...stored, [field]: until })),
    async save(config: RiskConfig): Promise<void> {
      profile.saving = true;
      try {
        await write(() => readRecord({ config }).config);
        Object.assign(profile, { ready: true, failed: false });
        pendingReference = undefined;
      } finally {
        profile.saving = false;
        changed();
      }
    },
    /** The balance that is about to become the fixed reference. */
    pendingReference: () => pendingReference,
    /** Fixes the reference balance of settings that were stored without one. */
    captureReference(balance: number): void {
      if (capturing || (pendingReference !== undefined && now() < retryAt)) return;
      capturing = true;
      pendingReference = balance;
      const capture = record.commit(stored => {
        const { config, locks, damaged } = stored;
        if (damaged || config.referenceSource === 'account' || !needsReference(config)) return stored;
        return { config: { ...config, reference: balance, referenceSource: 'account' }, locks };
      });
      void capture
        .then(
          () => (pendingReference = undefined),
          () => (retryAt = now() + retryDelay),
        )
        .then(() => (capturing = false));
    },
  };
}

/** An account's profile with the means to change it. */
export type StoredProfile = ReturnType<typeof createStoredProfile>;
