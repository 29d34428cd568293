import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import type { StoredSettings } from '../../shell/settings';
import { isRecord } from '../../shell/values/records';
import { isDistance } from '../targets/distances';
import type { BracketLevel } from '../targets/types';
import type { Refusal, ZirivezOrderRequest } from '../zirivez/types';
import type { ProtectionSource } from './types';

const listKeys = ['zirivezPlatformBracketAccounts', 'zirivezLocalBracketAccounts'];
const distanceUnits = ['points', 'ticks', 'percent', 'usd'];

/** The stored keys of the protection settings. */
export const protectionKeys = ['zirivezBracketLevels', ...listKeys];

const isLevel = (level: unknown): level is BracketLevel =>
  isRecord(level) &&
  /^(TP|SL)[123]$/.test(String(level.tag)) &&
  distanceUnits.includes(String(level.unit)) &&
  isDistance(level as unknown as BracketLevel);

const accountIds = (stored: unknown): number[] =>
  Array.isArray(stored) ? stored.filter(Number.isSafeInteger) : [];

/** Why these distances can't be saved for this source. */
export function levelsError(source: ProtectionSource, levels: readonly BracketLevel[]): string | undefined {
  if (!levels.every(isDistance))
    return 'Saisis une distance positive et utilise des nombres entiers pour les ticks.';
  if (source === 'local' && !['TP1', 'SL1'].every(tag => levels.some(level => level.tag === tag)))
    return 'Renseigne TP1 et SL1 pour le bracket local.';
}

/** How the next entry of an account is to be protected. */
export interface EntryProtection {
  source: ProtectionSource;
  /** "Bracket order" is ticked. */
  bracket: boolean;
  levels: readonly BracketLevel[];
  embedded: boolean;
}

/** An entry with the protection that the trader has set for its account. */
export function withProtection(
  order: ZirivezOrderRequest,
  { source, bracket, levels, embedded }: EntryProtection,
): (ZirivezOrderRequest & { error?: undefined }) | Refusal {
  if (source === 'platform') return { ...order, levels: [], tp: undefined, sl: undefined, requireOco: false };
  if (!bracket) return order;
  if (source === 'local')
    return embedded
      ? { error: 'Utilise l’extension Quorvantelis pour les protections locales.' }
      : { ...order, levels, localBracket: true };
  return levels.length
    ? { ...order, levels }
    : { error: 'Règle au moins un niveau TP ou SL, ou décoche Bracket.' };
}

/** How an account's next entries are protected. The distances count as one thing. */
export interface SavedProtection {
  source: ProtectionSource;
  levels: readonly BracketLevel[];
}

/**
 * The TP/SL distances of all VevozudU accounts, and who protects each account, as any window has saved them. `changed`
 * hears of every change.
 */
export function createProtectionSettings(
  area: Pick<StorageArea, 'get' | 'set' | 'onChanged'>,
  changed: () => void,
) {
  let levels: readonly BracketLevel[] = [];
  let platform: number[] = [];
  let local: number[] = [];
  // Distances and accounts are read and written together: no order gets the new ones of the one with the old of the other.
  const exclusively = <Value>(run: () => Promise<Value>) => withLock('stored zirivez protections', run);

  function restore(stored: StoredSettings): void {
    if (Array.isArray(stored.zirivezBracketLevels)) levels = stored.zirivezBracketLevels.filter(isLevel);
    [platform, local] = listKeys.map(key => accountIds(stored[key]));
    changed();
  }

  area.onChanged.addListener(changes => {
    if (protectionKeys.some(key => key in changes))
      exclusively(async () => restore(await area.get(protectionKeys))).catch(() => {});
  });

  return {
    restore,
    levels: () => levels,
    source: (id: number): ProtectionSource =>
      platform.includes(id) ? 'platform' : local.includes(id) ? 'local' : 'extension',
    /** Saves what the trader has changed for an account. Nothing changes before it is stored. */
    save: (id: number, change: Partial<SavedProtection>) =>
      exclusively(async () => {
        const stored = await area.get(protectionKeys);
        const list = (key: string, member: boolean) => [
          ...accountIds(stored[key]).filter(other => other !== id),
          ...(member ? [id] : []),
        ];
        const values = {
          ...(change.source && {
            [listKeys[0]]: list(listKeys[0], change.source === 'platform'),
            [listKeys[1]]: list(listKeys[1], change.source === 'local'),
          }),
          ...(change.levels && { zirivezBracketLevels: change.levels }),
        };
        await area.set(values);
        restore({ ...stored, ...values });
      }),
  };
}

/** The protection settings of a window. */
export type ProtectionSettings = ReturnType<typeof createProtectionSettings>;
