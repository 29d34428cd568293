/*
 * Runs window records against a pretend computer: an area that all tabs share, a set of the
 * windows that run, and for each tab a map that outlives its pages. A test opens a page, lets it
 * keep or leave watches, closes it and opens the next, then checks which account and watches that
 * one finds. Pending writes need the faked time to move on, so most steps end with a timer advance
 * of 0 ms. The last two tests do without tabs: one puts views to judgeLevel, the other drives
 * createLostLines with a verdict set by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { steadyNow } from '../../shell/steady-clock';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { ZirivezOrder, ZirivezPosition } from '../types';
import type { BrokerView } from '../zirivez/types';
import { createLostLines } from './lost-lines';
import { judgeLevel, levelWatch, type Verdict } from './watches';
import { createWindowRecords } from './window-records';

const contractId = 'MNQ';
const position = {
  id: 7,
  accountId: 1,
  contractId,
  type: 2,
  size: 1,
  averagePrice: 21_700,
  creationTimestamp: 'a',
} as ZirivezPosition;
const stop = levelWatch(1, { contractId, label: 'A · MNQH6', tag: 'SL1', price: 21_779.75, position });
/**
 * Has the key that followPositions builds for account 1, but is handed to leave directly, so no
 * position has to be followed here.
 */
const left = { key: 'position 1', account: '1', text: 'Long 1 SANS STOP', position: { isBare: true } };

// A fixed start makes every stored time the same from run to run.
beforeEach(() => void vi.useFakeTimers({ now: 1e12 }));
afterEach(() => void vi.useRealTimers());

/** Tabs on one computer. Closing one leaves nothing but what it had stored. */
function openComputer() {
  const area = createMemoryArea();
  // Stands in for the browser's locks: an id is in here from give until close.
  const running = new Set<string>();
  /** How long it takes to tell that a page has ended. */
  const browser = { lateness: 0 };
  function tab() {
    // Declared outside open, so what one page notes is there for the next page of the same tab, as
    // with session storage.
    const values = new Map<string, string>();
    let id = '';
    let isFull = false;
    return {
      // Writes nothing and runs no farewell, so a close here is as abrupt as a crash.
      close: () => void running.delete(id),
      fill: () => void (isFull = true),
      async open(account?: string) {
        const records = createWindowRecords({
          area,
          key: 'windows',
          tab: {
            getItem: key => values.get(key) ?? null,
            setItem(key, value) {
              if (isFull) throw new DOMException('', 'QuotaExceededError');
              values.set(key, value);
            },
          },
          lifeSign: {
            give(given) {
              id = given;
              running.add(given);
            },
            // A call without a patience counts as 0 ms, so any lateness above 0 makes an ended
            // window look as if it still ran. With a lateness of 15 000, only a caller that waits
            // at least that long learns of the end.
            hasEnded: async (other, patience = 0) => patience >= browser.lateness && !running.has(other),
          },
          beat: 60_000,
          changed() {},
        });
        // Pages that open one after the other thus never begin at the same time.
        vi.advanceTimersByTime(1000);
        const before = await records.resume((await area.get('windows')).windows);
        // A page opened without an account goes on with the one it took up, so the account passes
        // from page to page through several crashes.
        const keep = async (watches = [stop], own = account ?? before?.account) => {
          void records.keep({ account: own, watches });
          // Lets the promises of the write run; without it the next step could close the page
          // before the shared area has the record.
          await vi.advanceTimersByTimeAsync(0);
        };
        // The new page notes itself at once with no watches. What it still finds lost must
        // therefore come from the records, not from its own duties.
        await keep([]);
        return { ...records, keep, note: records.keep, before };
      },
    };
  }
  return { area, tab, browser };
}

test.each([
  ['a window that ends before the storage has taken its level, and what it has left, loses nothing', 0, '1'],
  ['a page that was slow to start takes up what the slow end of the one before leaves it', 15_000, '1'],
  ['what a window has left is found, however late the browser tells of its end', Infinity, undefined],
])('%s', async (_name, lateness, account) => {
  // The level and what was left can only come through the tab's own notes, as the shared write
  // hangs until the end. Account 1 with a lateness of 15 000 shows that resume waits at least 15 s
  // for the end; with Infinity it gives up, and only the later look finds both watches.
  const { area, tab, browser } = openComputer();
  const one = tab();
  const { keep, leave } = await one.open('1');
  const { set } = area;
  let end = () => {};
  // Never settles by itself, like a storage that is still busy when its window dies.
  area.set = () => new Promise(done => void (end = done));
  await keep();
  leave([left]);
  one.close();
  area.set = set;
  browser.lateness = lateness;
  vi.advanceTimersByTime(10_000);
  const { before, look, lost } = await one.open();
  expect(before?.account).toBe(account);
  browser.lateness = 0;
  await look();
  expect(lost()).toEqual([stop, left]);
  end();
  await vi.advanceTimersByTimeAsync(0);
});

test('a window takes up its own tab’s account and names its level, also after a second crash', async () => {
  const { tab } = openComputer();
  const [one, two] = [tab(), tab()];
  await (await one.open('1')).keep();
  const other = await two.open('2');
  expect(other.before).toBeUndefined();
  // The second round is the harder one: the page that crashes then has no watches of its own, only
  // the lost level that it took over.
  for (let crash = 0; crash < 2; crash++) {
    one.close();
    const { before, lost } = await one.open();
    expect([before?.account, lost()]).toEqual(['1', [stop]]);
  }
  // A window that still runs tells it as well, until one of them has settled it.
  await other.look();
  // The second tab never watched this level; it learns of it from the shared records alone.
  expect(other.lost()).toEqual([stop]);
  other.settle(({ key }) => key === stop.key);
  await vi.advanceTimersByTimeAsync(0);
  one.close();
  expect((await one.open()).lost()).toEqual([]);
});

test('the first window of a new start takes up the last one, and a level that another window watches isn’t lost', async () => {
  const { tab } = openComputer();
  const [one, two, three] = [tab(), tab(), tab()];
  await (await one.open('1')).keep();
  await (await two.open('2')).keep();
  one.close();
  const beside = await three.open();
  // The second one's: what the first has done ended with it.
  expect([beside.before, beside.lost(), beside.elsewhere()]).toEqual([undefined, [], [stop]]);
  two.close();
  three.close();
  // A fresh tab doesn't get account 2, though the window that had it has ended; that tab itself
  // finds it again below.
  expect((await tab().open()).before?.account).toBeUndefined();
  const { before, forgetAccounts } = await two.open();
  expect(before?.account).toBe('2');
  forgetAccounts(() => true);
  await vi.advanceTimersByTimeAsync(0);
  expect((await one.open()).before?.account).toBeUndefined();
});

test('damaged entries are dropped, and a full storage takes nothing else with it', async () => {
  const { area, tab } = openComputer();
  const one = tab();
  await (await one.open('1')).keep();
  one.close();
  const { windows } = await area.get('windows');
  // Only one window has written so far, so the first entry is the one to damage.
  const [[id, record]] = Object.entries(windows as Record<string, { watches: unknown[] }>);
  // The entry with nothing but a key is dropped too: a watch needs more than that to be told.
  const watches = [null, 'text', { key: 'x' }, ...record.watches];
  await area.set({ windows: { [id]: { ...record, watches }, other: { at: 1, watches: [null] }, odd: null } });
  one.fill();
  const { before, lost, note } = await one.open();
  expect([before?.account, lost()]).toEqual(['1', [stop]]);
  // True although the tab's storage is full: it is enough that the shared one takes the record.
  // Once that fails as well, the answer is false.
  expect(await note({ account: '1', watches: [{ ...stop, key: 'new' }] })).toBe(true);
  area.set = async () => {
    throw new Error('The storage is full.');
  };
  expect(await note({ account: '1', watches: [] })).toBe(false);
});

test('what was settled is not told again by the next page, though the storage had not taken it', async () => {
  const { area, tab } = openComputer();
  const one = tab();
  const { leave, settle, lost } = await one.open('1');
  const { set } = area;
  area.set = () => Promise.reject(new DOMException('', 'QuotaExceededError'));
  leave([left]);
  await vi.advanceTimersByTimeAsync(0);
  expect(lost()).toEqual([left]);
  area.set = set;
  // No timer runs between this and the close, so the settling has to be noted in the tab at once
  // for the next page to know of it.
  settle(({ key }) => key === left.key);
  one.close();
  expect((await one.open()).lost()).toEqual([]);
});

test('what a window leaves is named by all, and by the next start', async () => {
  const { tab } = openComputer();
  const [one, two] = [tab(), tab()];
  const { leave, lost } = await one.open('1');
  const beside = await two.open('2');
  leave([left]);
  await vi.advanceTimersByTimeAsync(0);
  await beside.look();
  // The window that left it names it as well, though it still runs: what is left counts as lost
  // without waiting for an end.
  expect([lost(), beside.lost()]).toEqual([[left], [left]]);
  for (const closed of [one, two]) closed.close();
  // Thirty days later the record still counts; age alone doesn't drop it.
  vi.advanceTimersByTime(30 * 86_400_000);
  const next = await two.open();
  expect([next.before?.account, next.lost()]).toEqual(['2', [left]]);
});

const read = (view: Partial<BrokerView>): BrokerView =>
  ({ accountPositions: [position], accountOrders: [], begun: 1000, stale: false, ...view }) as BrokerView;
/**
 * Its price is a tick away from the local level's 21 779.75, and the verdict is still that the
 * level is over.
 */
const nativeStop = { id: 1, contractId, type: 4, side: 0, size: 1, stopPrice: 21_780 } as ZirivezOrder;

test.each<[string, BrokerView | undefined, Verdict]>([
  ['an account that isn’t read', undefined, 'unknown'],
  ['a read from before', read({ begun: 0 }), 'unknown'],
  ['its position without a stop', read({}), 'stands'],
  ['a stop at the broker', read({ accountOrders: [nativeStop] }), 'over'],
  ['no position yet', read({ accountPositions: [] }), 'unseen'],
  ['no position for long', read({ accountPositions: [], begun: 40_000 }), 'over'],
  ['another position', read({ accountPositions: [{ ...position, id: 8 }], begun: 40_000 }), 'over'],
])('a lost stop beside %s', (_, view, verdict) => {
  // The level was lost at 500. A read begun at 0 is older and tells nothing; one begun at 1000 may
  // be too early to list the position; one begun at 40 000 comes 39.5 s after the loss, so a
  // missing position is really gone.
  expect(judgeLevel(stop.level!, view, 500)).toBe(verdict);
});

test('a lost level rings once, when its account shows the position or can’t be read, and goes when it was read', () => {
  let verdict: Verdict = 'unknown';
  let lost = [stop];
  const alarm = vi.fn();
  // Has to shorten the list as the real records do, or the line would come back at the next
  // follow.
  const settle = vi.fn(isSettled => {
    lost = lost.filter(watch => !isSettled(watch));
  });
  const lines = createLostLines({ records: { lost: () => lost, settle }, judge: () => verdict, alarm });
  const start = steadyNow();
  const shown = (after: number) => {
    // The first call dates the loss from the creation of the lines, not from its own time. So 1000
    // is within the patience of 3900 and shows nothing, while 5000 is past it.
    lines.follow(start + after);
    return lines.warnings().map(({ text }) => text);
  };
  expect(shown(1000)).toEqual([]);
  const text = 'A · MNQH6 · Le SL local à 21 779,75 n’est plus surveillé : replace-le.';
  // French number formatting puts no-break spaces into the price, which wouldn't equal the plain
  // ones typed here.
  expect(shown(5000).map(line => line.replace(/\s/g, ' '))).toEqual([text]);
  verdict = 'stands';
  expect(shown(6000)).toHaveLength(1);
  expect(alarm).toHaveBeenCalledTimes(1);
  lines.warnings()[0].actions[0].run();
  // The warnings are read before the next follow, which shows that the line goes with the click
  // and not a second later.
  expect([lines.warnings(), shown(7000), lost]).toEqual([[], [], []]);
});
