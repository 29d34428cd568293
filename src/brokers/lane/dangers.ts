import type { AccountKey } from '../../trading/accounts/account-key';
import type { StayingWarning } from '../../trading/zirivez/types';

/** Something that puts an account's money at risk until the trader acts. */
export interface Danger {
  account: AccountKey;
  /** Tells it from the account's other dangers. */
  name: string;
  text: string;
  /** It is still there, or nobody can tell. */
  stands(): boolean;
  /** It isn't there yet, but a request that has left may still bring it about. */
  looms?(): boolean;
}

/** A close that has just left needs this long to show in a snapshot. */
const grace = 2500;
/** For how long a request may still take effect at the broker. */
const afterEffect = 30_000;

/** Keeps dangers on the screen until they have passed, and rings each once. */
export function createDangers(isBusy: (account: AccountKey) => boolean, alarm: (text: string) => void) {
  const dangers = new Map<string, Danger & { from: number; told: boolean }>();
  return {
    /** Watches a danger; watching it again gives it a new time of grace. */
    watch(danger: Danger, wait = grace): void {
      const key = `${danger.account} ${danger.name}`;
      dangers.set(key, { ...danger, from: Date.now() + wait, told: dangers.get(key)?.told ?? false });
    },
    /** Looks at each danger again. True when the lines have changed. */
    follow(): boolean {
      let changed = false;
      for (const [key, danger] of dangers) {
        // While a close is under way its position is without a stop by design.
        if (isBusy(danger.account)) continue;
        if (!danger.stands()) {
          if (!danger.told && Date.now() < danger.from + afterEffect && danger.looms?.()) continue;
          dangers.delete(key);
          changed ||= danger.told;
        } else if (!danger.told && Date.now() >= danger.from) {
          danger.told = changed = true;
          alarm(danger.text);
        }
      }
      return changed;
    },
    warnings: (): StayingWarning[] =>
      [...dangers.values()]
        .filter(({ told }) => told)
        .map(({ account, name, text }) => ({
          key: name,
          accountId: account,
          text,
          urgent: true,
          actions: [],
        })),
  };
}

/** The dangers of a broker's accounts. */
export type Dangers = ReturnType<typeof createDangers>;
