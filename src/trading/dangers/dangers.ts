import { steadyNow } from '../../shell/steady-clock';
import { after } from '../../shell/worker-clock';
import type { AccountKey } from '../accounts/account-key';
import { afterEffect } from './unanswered';

/** What the trader can do about a warning. */
export interface WarningAction {
  label: string;
  run(): void;
  /** It ends a protection: it stands where no other button of these lines does. */
  disarms?: boolean;
}

/** By it the trader puts a line away that he has read. */
export const understood = (run: () => void): WarningAction => ({ label: 'Compris', run });

/** What the trader has asked for, and a position still lacks. */
export interface Undone {
  contract: string;
  what: 'close' | 'stop';
}

/** A danger that stays on the screen until it has passed. */
export interface StayingWarning {
  key: string;
  accountId: number | string;
  text: string;
  /** Money is at risk now: it is also rung. */
  urgent: boolean;
  /** Buttons beside the text. */
  actions: WarningAction[];
  /** No start finds it by itself, so it is handed on. */
  undone?: Undone;
}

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
  /** The broker has yet to carry out a request that will bring it about, however long that takes. */
  isComing?(): boolean;
  /** Watching it again leaves it its first time of grace: the trader has been waiting since. */
  keepsTime?: boolean;
  /** The trader can put the line away once he knows. */
  isNews?: boolean;
  /** No money is at risk: it is shown, but doesn't ring. */
  isQuiet?: boolean;
  /** It is about the reads themselves, and can pass without one. */
  needsNoRead?: boolean;
  undone?: Undone;
  /** It has passed or never came, or the trader has put its line away. */
  ended?(): void;
}

/** A close that has just left needs this long to show in a snapshot. */
const grace = 2500;

/**
 * Keeps dangers on the screen until they have passed, and rings each once. An account whose lists are missing holds
 * nothing as far as they show: `isUnread` tells that, and then none has passed.
 */
export function createDangers(isUnread: (account: AccountKey) => boolean, alarm: (text: string) => void) {
  const dangers = new Map<string, Danger & { from: number; told: boolean }>();
  let isChanged = false;

  function look(): void {
    for (const [key, danger] of dangers) {
      if (!danger.stands()) {
        if (danger.told && !danger.needsNoRead && isUnread(danger.account)) continue;
        const mayCome = steadyNow() < danger.from + afterEffect && danger.looms?.();
        if (!danger.told && (mayCome || danger.isComing?.())) continue;
        dangers.delete(key);
        danger.ended?.();
        isChanged ||= danger.told;
      } else if (!danger.told && steadyNow() >= danger.from) {
        danger.told = isChanged = true;
        if (!danger.isQuiet) alarm(danger.text);
      }
    }
  }

  return {
    /** Watches a danger; watching it again gives it a new time of grace. */
    watch(danger: Danger, wait = grace): void {
      const key = `${danger.account} ${danger.name}`;
      const before = dangers.get(key);
      const from = Math.min(
        steadyNow() + wait,
        (danger.keepsTime && before?.from) || Number.POSITIVE_INFINITY,
      );
      dangers.set(key, { ...danger, from, told: before?.told ?? false });
      isChanged ||= before?.told === true && before.text !== danger.text;
      // The next beat may be a second too late.
      if (from !== before?.from) after(Math.max(0, from - steadyNow()), look);
    },
    /** Looks at each danger again. True when the lines have changed since the last time. */
    follow(): boolean {
      look();
      const changed = isChanged;
      isChanged = false;
      return changed;
    },
    /** The trader has been told of this danger, and it stands. */
    tells: (account: AccountKey, name: string): boolean => dangers.get(`${account} ${name}`)?.told === true,
    /** The accounts that must be read, so that a danger is told in time and ends. */
    accounts: (): AccountKey[] => [...new Set([...dangers.values()].map(({ account }) => account))],
    warnings: (): StayingWarning[] =>
      [...dangers]
        .filter(([, { told }]) => told)
        .map(([key, { account, name, text, isNews, isQuiet, undone, ended }]) => {
          const dismiss = understood(() => {
            isChanged = dangers.delete(key);
            ended?.();
          });
          const actions = isNews ? [dismiss] : [];
          return { key: name, accountId: account, text, urgent: !isQuiet, actions, undone };
        }),
  };
}

/** The dangers of a broker's accounts. */
export type Dangers = ReturnType<typeof createDangers>;
