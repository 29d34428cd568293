import type { StorageArea } from '../../../shell/host';
import { withLock } from '../../../shell/locks';
import { createSharedValue } from '../../../shell/shared-value';
import { RiskOrderBlock } from '../orders/order-block';
import type {
  ProfileId,
  RiskConfig,
  RiskGuards,
  RiskLiquidation,
  RiskMetrics,
  RiskProfile,
  RiskState,
} from '../types';
import { evaluateRisk, pauseReason, withPause } from './evaluate';
import { accountRiskReference, needsReference, usesAutomaticZirivezMll } from './limits';
import {
  afterLiquidation,
  type LockChange,
  lockChange,
  readGuards,
  readRecord,
  withChanges,
  withConfig,
} from './record';

/** The id of the replay's profile. */
export const replayProfile = 'replay';

/** The browser says in its own language why it can't store. */
async function storing(write: Promise<void>): Promise<void> {
  try {
    await write;
  } catch (error) {
    const reason = error instanceof Error ? ` ${error.message}` : '';
    throw new Error(`Impossible d’enregistrer les réglages de risque.${reason}`, { cause: error });
  }
}

/** Why entries are refused while an account's settings can't be read. */
const settingsUnavailable = 'Réglages de risque indisponibles.';

/** How an order operation takes its turn. */
export interface EntryOptions {
  /** It only closes or protects: no pause and no failure of the storage holds it back. */
  riskExit?: boolean;
  /** Ends the wait for the account's lock. */
  signal?: AbortSignal;
}

/** How long in ms a failed read or background write waits for its next attempt. */
const retryDelay = 5000;

/** The name of an account's guards in the storage, and of the lock under which its orders leave. */
export const guardsKey = (id: ProfileId): string => `tradingRiskGuards:${id}`;

/** One account's settings, locks and guards, in step with the storage and so with the other windows. */
function createStoredProfile(area: StorageArea, id: string, changed: () => void) {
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
    retryAt = Date.now() + retryDelay;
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
    retryAt = Date.now() + retryDelay;
    return write().catch(() => {});
  }

  load();
  return {
    profile: profile as RiskProfile,
    guards,
    read,
    load,
    /** Takes up what failed earlier, now and then. */
    retry(): void {
      if (Date.now() < retryAt) return;
      if (!profile.ready) load();
      else if (unwritten.length) void writeLocks();
    },
    changeLocks(change: LockChange): Promise<void> {
      unwritten = [...unwritten, change];
      settle();
      return writeLocks();
    },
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
      if (capturing || (pendingReference !== undefined && Date.now() < retryAt)) return;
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
          () => (retryAt = Date.now() + retryDelay),
        )
        .then(() => (capturing = false));
    },
  };
}

/** The settings, locks and guards of all accounts, the same in every window. `changed` hears of every change of any. */
export function createRiskProfiles(area: StorageArea, changed: () => void) {
  const profiles = new Map<string, ReturnType<typeof createStoredProfile>>();

  function stored(id: ProfileId = replayProfile) {
    const key = String(id);
    if (!profiles.has(key)) profiles.set(key, createStoredProfile(area, key, changed));
    return profiles.get(key)!;
  }

  const inTurn = <Value>(id: ProfileId, run: () => Value | Promise<Value>, signal?: AbortSignal) =>
    withLock(guardsKey(id), run, { signal });

  async function admitEntry(id: ProfileId): Promise<void> {
    const { read, profile } = stored(id);
    // The news of a lock that another window has just set may still be on its way.
    await read().catch(() => {
      throw new RiskOrderBlock(settingsUnavailable);
    });
    if (profile.guards.pauseUntil! > Date.now()) throw new RiskOrderBlock(pauseReason);
  }

  return {
    /** At once; the first call for an account starts reading it. Without an id, the replay's. */
    profile: (id?: ProfileId) => stored(id).profile,
    /** Reads a profile again that could not be read so far. Never fails. */
    load(id: ProfileId): Promise<void> {
      const { profile, load } = stored(id);
      if (profile.failed) load();
      return profile.loaded;
    },
    save: (id: ProfileId, config: RiskConfig) =>
      inTurn(id, async () => {
        const { guards, save } = stored(id);
        await guards.load();
        if (guards.value.settingsUntil! > Date.now())
          throw new Error('Les réglages de risque sont verrouillés.');
        await storing(save(config));
      }),
    /** Starts a pause or a settings lock, unless `verify` fails. */
    lock: (id: ProfileId, field: keyof RiskGuards, until: number, verify?: () => Promise<void>) =>
      inTurn(id, async () => {
        const { guards } = stored(id);
        await guards.load();
        if (guards.value[field]! > Date.now()) throw new Error('Ce verrou est déjà actif.');
        await verify?.();
        await storing(guards.commit(known => ({ ...known, [field]: until })));
      }),
    /**
     * Runs an order operation while no other of this account runs in any window. An entry finds the profile as it is
     * stored, and is refused during a pause. Never ask the trader anything in here: exits wait for it.
     */
    runEntry: <Value>(
      id: ProfileId,
      execute: () => Value | Promise<Value>,
      { riskExit, signal }: EntryOptions = {},
    ) =>
      inTurn(
        id,
        async () => {
          if (!riskExit) await admitEntry(id);
          return execute();
        },
        signal,
      ),
    /** Judges an account's readings, and stores the locks that they set. */
    live(id: ProfileId, metrics: RiskMetrics): RiskState {
      const account = stored(id);
      account.retry();
      const { ready, saving, config, locks, guards } = account.profile;
      if (!ready) return { active: true, unenforced: true, reason: settingsUnavailable };
      if (saving) return { active: true, reason: 'Enregistrement des réglages de risque…' };
      const reference = accountRiskReference(config, account.pendingReference() ?? metrics.accountBalance);
      if (reference && config.referenceSource !== 'account' && needsReference(config))
        account.captureReference(reference);
      const after = { ...locks };
      const automatic = usesAutomaticZirivezMll(config);
      const state = evaluateRisk(config, after, { ...metrics, reference, automatic });
      const change = lockChange({ config, locks }, after, reference);
      if (change) void account.changeLocks(change);
      return withPause(state, guards, Date.now());
    },
    async completeLiquidation(id: ProfileId, rule: RiskLiquidation): Promise<void> {
      const { profile, changeLocks } = stored(id);
      if (afterLiquidation(profile.locks, rule) !== profile.locks)
        await changeLocks(({ locks }) => afterLiquidation(locks, rule));
    },
  };
}

/** The risk profiles as their users see them. */
export type RiskProfiles = ReturnType<typeof createRiskProfiles>;
