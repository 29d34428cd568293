import type { StorageArea } from '../../../shell/host';
import { withLock } from '../../../shell/locks';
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
import { afterLiquidation, lockChange } from './record';
import { createStoredProfile, guardsKey, type StoredProfile } from './stored-profile';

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

/** The settings, locks and guards of all accounts, the same in every window. */
export interface RiskProfiles {
  /** At once; the first call for an account starts reading it. Without an id, the replay's. */
  profile(id?: ProfileId): RiskProfile;
  /** Reads a profile again that could not be read so far. Never fails. */
  load(id: ProfileId): Promise<void>;
  save(id: ProfileId, config: RiskConfig): Promise<void>;
  /** Starts a pause or a settings lock, unless `verify` fails. */
  lock(id: ProfileId, field: keyof RiskGuards, until: number, verify?: () => Promise<void>): Promise<void>;
  /**
   * Runs an order operation while no other of this account runs in any window. An entry finds the profile as it is
   * stored, and is refused during a pause. Never ask the trader anything in here: exits wait for it.
   */
  runEntry<Value>(
    id: ProfileId,
    execute: () => Value | Promise<Value>,
    options?: EntryOptions,
  ): Promise<Value>;
  /** Judges an account's readings, and stores the locks that they set. */
  live(id: ProfileId, metrics: RiskMetrics): RiskState;
  completeLiquidation(id: ProfileId, rule: RiskLiquidation): Promise<void>;
}

/** The profiles over a storage area. `changed` hears of every change of any of them. */
export function createRiskProfiles(
  area: StorageArea,
  changed: () => void,
  now: () => number = () => Date.now(),
): RiskProfiles {
  const profiles = new Map<string, StoredProfile>();

  function stored(id: ProfileId = replayProfile): StoredProfile {
    const key = String(id);
    if (!profiles.has(key)) profiles.set(key, createStoredProfile(area, key, changed, now));
    return profiles.get(key)!;
  }

  const inTurn = <Value>(id: ProfileId, run: () => Value | Promise<Value>, signal?: AbortSignal) =>
    withLock(guardsKey(String(id)), run, { signal });

  async function admitEntry(id: ProfileId): Promise<void> {
    const { read, profile } = stored(id);
    // The news of a lock that another window has just set may still be on its way.
    await read().catch(() => {
      throw new RiskOrderBlock(settingsUnavailable);
    });
    if (profile.guards.pauseUntil! > now()) throw new RiskOrderBlock(pauseReason);
  }

  function live(id: ProfileId, metrics: RiskMetrics): RiskState {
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
    return withPause(state, guards, now());
  }

  return {
    live,
    profile: id => stored(id).profile,
    load(id) {
      const { profile, load } = stored(id);
      if (profile.failed) load();
      return profile.loaded;
    },
    save: (id, config) =>
      inTurn(id, async () => {
        const { settingsUntil } = await stored(id).readGuards();
        if (settingsUntil! > now()) throw new Error('Les réglages de risque sont verrouillés.');
        await storing(stored(id).save(config));
      }),
    lock: (id, field, until, verify) =>
      inTurn(id, async () => {
        if ((await stored(id).readGuards())[field]! > now()) throw new Error('Ce verrou est déjà actif.');
        await verify?.();
        await storing(stored(id).setGuard(field, until));
      }),
    runEntry: (id, execute, { riskExit, signal } = {}) =>
      inTurn(
        id,
        async () => {
          if (!riskExit) await admitEntry(id);
          return execute();
        },
        signal,
      ),
    async completeLiquidation(id, rule) {
      const { profile, changeLocks } = stored(id);
      if (afterLiquidation(profile.locks, rule) !== profile.locks)
        await changeLocks(({ locks }) => afterLiquidation(locks, rule));
    },
  };
}
