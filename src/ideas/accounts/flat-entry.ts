import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { type ActionResult, refused } from '../../trading/action-result';
import { notFlat } from './source';
import type { Still } from './types';

/**
 * How long in ms an entry may be missing from a broker's lists: one that was taken, and one that has no answer. A limit
 * counts too: it may fill at once, and leave the orders before the positions show it.
 */
const acceptedLag = 15_000;
const unansweredLag = 60_000;

/** An entry that wants a contract on which nothing is open or on its way. */
export interface FlatEntry {
  /** Names the account and the contract, the same in every window. */
  key: string;
  /** As the last read of the account has it; false when that is unknown. */
  isFlat(): boolean;
  still: Still;
  /** Must ask `active` again after its own read, inside the account's lock. */
  send(active: Still): Promise<ActionResult>;
}

/** Keeps all windows from entering a contract twice at a broker whose positions follow its fills late. */
export function createFlatEntries(area: StorageArea, now: () => number = Date.now) {
  const nameOf = (key: string) => `automaticEntry:${key}`;
  const hold = (name: string, ms: number) => area.set({ [name]: now() + ms });

  async function claim(name: string): Promise<boolean> {
    if (Number((await area.get(name))[name]) > now()) return false;
    await hold(name, unansweredLag);
    return true;
  }

  async function claimAndSend(name: string, { isFlat, still, send }: FlatEntry): Promise<ActionResult> {
    if (!isFlat() || !(await claim(name).catch(() => false))) return refused(notFlat);
    let wasOccupied = false;
    const result = await send(() => {
      wasOccupied = !isFlat();
      return !wasOccupied && still();
    });
    const { outcome, completed } = result;
    const lag = outcome === 'unknown' ? unansweredLag : outcome === 'accepted' || completed ? acceptedLag : 0;
    // The claim runs out by itself.
    await hold(name, lag).catch(() => {});
    return wasOccupied && !lag ? refused(notFlat) : result;
  }

  return {
    enter(entry: FlatEntry): Promise<ActionResult> {
      const name = nameOf(entry.key);
      // Held to the end: a question to the trader may stay open for longer than any claim.
      return withLock(name, () => claimAndSend(name, entry), { whenTaken: () => refused(notFlat) });
    },
    /** The position was seen and closed: its entry is no longer on its way. */
    closed: (key: string): Promise<void> => hold(nameOf(key), 0).catch(() => {}),
  };
}

/** The entries of a window on flat contracts. */
export type FlatEntries = ReturnType<typeof createFlatEntries>;
