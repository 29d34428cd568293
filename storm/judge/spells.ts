import type { Eyes } from './eyes';

/** A page reads its account so often, in ms. */
export const readEvery = 3000;

/** A time in which the position was on one side, or flat. */
interface Spell {
  sign: number;
  /** Since when the account can be read. */
  readFrom?: number;
  /** A window has shown it, or should have. */
  isSeen: boolean;
}

/** Follows the sides of the position, and which of them anybody could see who only reads lists from time to time. */
export function followSpells({ court, now, open }: Pick<Eyes, 'court' | 'now' | 'open'>) {
  let spells: Spell[] = [];
  return {
    turn(sign: number): void {
      spells = [...spells.slice(-2), { sign, isSeen: false }];
    },
    look(): void {
      const spell = spells.at(-1);
      if (!spell) return;
      spell.readFrom = court.isUnreadable() ? undefined : (spell.readFrom ?? now());
      const isShown = open().some(window => Math.sign(window.shown() ?? 0) === spell.sign);
      spell.isSeen ||= isShown || now() - (spell.readFrom ?? now()) >= readEvery;
    },
    /** No read can have shown that a position ended before this one: it came and went, or seems to have gone on. */
    isEndHidden(): boolean {
      const current = spells.at(-1);
      const before = spells.slice(0, -1);
      const ended = before.findLast(({ sign }) => sign);
      if (!current || !ended) return false;
      const wasFlat = before.at(-1)!.sign === 0 && before.at(-1)!.isSeen;
      return !ended.isSeen || (ended.sign === current.sign && !wasFlat);
    },
  };
}
