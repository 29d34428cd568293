import { androidLayer, isAndroid } from '../../shell/android';
import { storedName } from '../../shell/android/storage';
import type { StorageArea } from '../../shell/host';
import { createPastMoments } from '../../shell/past-moments';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf, isRecord, readFields } from '../../shell/values/records';
import { sameJson } from '../../shell/values/same-json';
import type { AccountKey } from '../accounts/account-key';
import type { LifeSign } from './life-sign';
import type { Watch } from './watches';

/** What one window is doing, as the next start finds it. */
export interface WindowRecord {
  /** When it was last known to run. */
  at: number;
  /** The account that its chart trades on. */
  account?: AccountKey;
  watches: readonly Watch[];
}

/** The records of windows, by their ids. */
type Records = Readonly<Record<string, WindowRecord>>;

const isText = (stored: unknown) => stored === undefined || typeof stored === 'string';
const isPart = (stored: unknown) => stored === undefined || isRecord(stored);
const isUndone = (stored: unknown) => stored === undefined || typeof fieldsOf(stored).trade === 'string';

const isWatch = (stored: unknown): stored is Watch =>
  isRecord(stored) &&
  typeof stored.key === 'string' &&
  typeof stored.text === 'string' &&
  isText(stored.account) &&
  isPart(stored.position) &&
  isText(fieldsOf(stored.position).order) &&
  isUndone(fieldsOf(stored.position).undone) &&
  isPart(stored.level) &&
  isPart(fieldsOf(stored.level).position);

/** The records in a stored value, without what is damaged. `past` takes the moments at which their windows ran. */
const recordsIn = (stored: unknown, past: (moment: number) => number): Records =>
  readFields(stored, record => {
    if (!isRecord(record) || typeof record.at !== 'number' || !Array.isArray(record.watches))
      return undefined;
    const account = typeof record.account === 'string' ? record.account : undefined;
    return { at: past(record.at), account, watches: record.watches.filter(isWatch) };
  });

/** What a window keeps through its own end, written at once. */
type TabStorage = Pick<Storage, 'getItem' | 'setItem'>;

/** The storage of this tab. On the phone that ends with the app, so it is the user's own part of the lasting one. */
export function tabStorage(): TabStorage {
  if (!isAndroid) return sessionStorage;
  const own = (key: string) => storedName('local', androidLayer()?.workspaceProfile, `tab.${key}`);
  return {
    getItem: key => localStorage.getItem(own(key)),
    setItem: (key, value) => localStorage.setItem(own(key), value),
  };
}

/**
 * The records that a tab notes at once for its next page: the storage that all windows share may take seconds. A tab
 * whose storage is full goes on without them.
 */
function createTabNotes(tab: TabStorage, key: string, parse: (stored: unknown) => Records) {
  function read(): Records {
    try {
      return parse(JSON.parse(tab.getItem(key) ?? '{}'));
    } catch {
      return {};
    }
  }
  /** Tells whether they are noted. */
  function write(records: Records): boolean {
    try {
      tab.setItem(key, JSON.stringify(records));
      return true;
    } catch {
      return false;
    }
  }
  return {
    read,
    write,
    /** The shared storage has this record, and may forget it: only the window's id is still of use. */
    emptied(id: string, { at }: WindowRecord): void {
      const notes = read();
      if (notes[id]?.at === at) write({ ...notes, [id]: { at: 0, watches: [] } });
    },
    drop: (ids: readonly string[]) =>
      write(Object.fromEntries(Object.entries(read()).filter(([id]) => !ids.includes(id)))),
  };
}

/** Where the records are kept, and what tells whether their windows run. */
export interface WindowRecordsNeeds {
  area: StorageArea;
  key: string;
  /** Storage that a tab keeps through a reload or a crash. */
  tab: TabStorage;
  lifeSign: LifeSign;
  /** A record is renewed at least this often, in ms. */
  beat: number;
  changed(): void;
}

/** The page before this one in its tab may still be ending: where this one was slow to start, that is slow to end. */
const reloadPatience = () => Math.max(3000, 2 * performance.now());
/** What a window did is known for so long after its end. */
const memory = 7 * 86_400_000;

/**
 * Keeps in the storage what every window is doing for the trader, so that its end is noticed: by the window that follows
 * it in its tab, by the next start, and by those that still run.
 */
export function createWindowRecords({ area, key, tab, lifeSign, beat, changed }: WindowRecordsNeeds) {
  const id = crypto.randomUUID();
  const ended = new Set<string>();
  const past = createPastMoments(() => Date.now());
  const parse = (stored: unknown) => recordsIn(stored, past);
  const shared = createSharedValue(area, key, parse, changed);
  const notes = createTabNotes(tab, key, parse);
  lifeSign.give(id);

  /** What this window is doing now. */
  let own: WindowRecord | undefined;
  let queued: Promise<boolean> | undefined;

  /** Stores what this window is doing when its turn comes. Tells whether the storage has taken it. */
  async function storeOwn(): Promise<boolean> {
    let stored = own!;
    const withOwn = (records: Records) => {
      queued = undefined;
      stored = own!;
      return { ...records, [id]: stored };
    };
    try {
      await shared.commit(withOwn);
      notes.emptied(id, stored);
      return true;
    } catch {
      queued = undefined;
      return false;
    }
  }

  /** The tab has it at once. The storage of all windows may take seconds. Tells whether one of them has taken it. */
  async function noteOwn(record: WindowRecord): Promise<boolean> {
    own = record;
    const isNoted = notes.write({ ...notes.read(), [id]: record });
    queued ??= storeOwn();
    return (await queued) || isNoted;
  }

  const others = () => Object.entries(shared.value).filter(([other]) => other !== id);
  const dead = () => others().filter(([other]) => ended.has(other));

  const elsewhere = (): Watch[] =>
    others().flatMap(([other, { watches }]) => (ended.has(other) ? [] : watches));

  /** Looks which windows have ended. */
  async function look(): Promise<void> {
    for (const [other] of others())
      if (!ended.has(other) && (await lifeSign.hasEnded(other))) {
        ended.add(other);
        changed();
      }
  }

  /** Changes the records of ended windows, and drops those that say nothing any more. */
  function changeDead(change: (record: WindowRecord, id: string) => WindowRecord): void {
    shared.change(records => {
      const next = Object.entries(records).flatMap(([other, record]) => {
        const after = ended.has(other) ? change(record, other) : record;
        const isOver = ended.has(other) && !after.watches.length && !after.account;
        return isOver ? [] : [[other, after] as const];
      });
      // An end between two changes would lose the account that has just passed to this window.
      return { ...Object.fromEntries(next), ...(own && { [id]: own }) };
    });
  }

  /** Takes over what earlier pages of this tab have noted. Gives the last one that has surely ended. */
  async function findInTab(): Promise<string | undefined> {
    const noted = Object.entries(notes.read());
    // A tab that was copied has the notes of a window that still runs. Of a page that is slow to end the next looks tell.
    for (const [other] of noted) if (await lifeSign.hasEnded(other, reloadPatience())) ended.add(other);
    if (!noted.length) return undefined;
    shared.change(records => {
      const newer = noted.filter(([other, { at }]) => at >= (records[other]?.at ?? 0));
      return { ...records, ...Object.fromEntries(newer) };
    });
    // The storage takes one change after the other: when the next is through, it has this one.
    void shared
      .commit(records => records)
      .then(
        () => notes.drop(noted.map(([other]) => other)),
        () => {},
      );
    const at = ([other]: (typeof noted)[0]) => shared.value[other].at;
    return noted.filter(([other]) => ended.has(other)).sort((a, b) => at(b) - at(a))[0]?.[0];
  }

  /** The window that this one takes the place of: its own tab's last page, or the newest when none runs. */
  async function findPrevious(): Promise<string | undefined> {
    const before = await findInTab();
    await look();
    if (before || others().some(([other]) => !ended.has(other))) return before;
    return dead().sort(([, a], [, b]) => b.at - a.at)[0]?.[0];
  }

  return {
    look,
    /** Gives what the window before this one was doing. Its account is then this window's. */
    async resume(stored: unknown): Promise<WindowRecord | undefined> {
      shared.adopt(stored);
      const previous = await findPrevious();
      const record = previous === undefined ? undefined : shared.value[previous];
      const now = Date.now();
      void noteOwn({ at: now, account: record?.account, watches: [] });
      changeDead(({ account, at, watches }, other) => {
        // A position may be held for long, all else is forgotten after a while.
        if (now - at > memory)
          return {
            at,
            watches: watches.filter(({ level, position }) => level ?? (position && !position.wasFlat)),
          };
        return other === previous ? { at, watches } : { at, watches, account };
      });
      return record;
    },
    /** Notes what this window is doing now. False when no storage takes it, so that no start will know. */
    async keep(record: Omit<WindowRecord, 'at'>): Promise<boolean> {
      const { at = 0, ...known } = own ?? {};
      const now = Date.now();
      return (sameJson(known, record) && Math.abs(now - at) < beat) || noteOwn({ ...record, at: now });
    },
    /** Has every window, and each start, know of what this one no longer does, as if a window had ended with it. */
    leave(watches: readonly Watch[]): void {
      const ending = crypto.randomUUID();
      const record = { at: 0, watches };
      ended.add(ending);
      notes.write({ ...notes.read(), [ending]: record });
      void shared
        .change(records => ({ ...records, [ending]: record }))
        .then(isStored => isStored && notes.drop([ending]));
    },
    /** What the other windows do that still run. */
    elsewhere,
    /** What ended with its window, and no other window does. */
    lost(): Watch[] {
      const kept = new Set([...elsewhere(), ...(own?.watches ?? [])].map(watch => watch.key));
      const lost = dead().flatMap(([, { watches }]) => watches.filter(watch => !kept.has(watch.key)));
      return [...new Map(lost.map(watch => [watch.key, watch])).values()];
    },
    /** Forgets lost watches: the trader has read of them, or they are no longer needed. */
    settle(isSettled: (watch: Watch) => boolean): void {
      if (!dead().some(([, { watches }]) => watches.some(isSettled))) return;
      const rest = (record: WindowRecord) => ({
        ...record,
        watches: record.watches.filter(watch => !isSettled(watch)),
      });
      changeDead(rest);
      // While the storage takes nothing, the tab still has what this window has left.
      const noted = Object.entries(notes.read());
      notes.write(
        Object.fromEntries(noted.map(([other, record]) => [other, ended.has(other) ? rest(record) : record])),
      );
    },
    /** No later start takes up one of these accounts. */
    forgetAccounts(isForgotten: (account: AccountKey) => boolean): void {
      changeDead(({ account, ...rest }) => (account && !isForgotten(account) ? { ...rest, account } : rest));
    },
  };
}

/** The records of all windows as one of them sees them. */
export type WindowRecords = ReturnType<typeof createWindowRecords>;
