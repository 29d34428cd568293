/*
 * Carries the levels that a window watches over to the window that comes after it. What was stored
 * is resumed first; from then on a beat each second writes the current watches, looks at the
 * records and lets the lost lines follow them. Both helpers share one `records` object, so the
 * lines are judged on what was last looked up. `createTabs` supplies the storage by tab name that
 * goes with it.
 */
import type { StorageArea } from '../../src/shell/host';
import { every } from '../../src/shell/worker-clock';
import { lockedLifeSign } from '../../src/trading/restart/life-sign';
import { createLostLines } from '../../src/trading/restart/lost-lines';
import { judgeLevel, levelWatch, type Watch } from '../../src/trading/restart/watches';
import { createWindowRecords } from '../../src/trading/restart/window-records';
import type { createControllers } from '../../src/trading/zirivez/controllers';

const key = 'tradingWindows';

interface RestartNeeds {
  area: StorageArea;
  tab: Pick<Storage, 'getItem' | 'setItem'>;
  controllers(): Pick<ReturnType<typeof createControllers>, 'all' | 'controller'>;
  alarm(text: string): void;
}

/** What a window tells of the one before it, as `panel/trading` connects it. */
export function openRestart({ area, tab, controllers, alarm }: RestartNeeds) {
  const records = createWindowRecords({
    area,
    key,
    tab,
    lifeSign: lockedLifeSign,
    beat: 60_000,
    changed() {},
  });
  const lines = createLostLines({
    records,
    // A watch without a level is over at once. The controllers are fetched at each call, so a
    // level is judged by the account's present state.
    judge: ({ level, account }: Watch, since) =>
      level ? judgeLevel(level, controllers().controller(Number(account)).get(), since) : 'over',
    alarm: ({ text }) => alarm(text),
  });
  let isResumed = false;
  function keep(): void {
    // Until the stored records are resumed a call does nothing, so an early `changed` can't write
    // over what is still to be read.
    if (!isResumed) return;
    const watches = controllers()
      .all()
      .flatMap(one => one.watchedLevels().map(level => levelWatch(one.accountId, level)));
    const kept = new Set(watches.map(watch => watch.key));
    // Found records are settled against the keys watched now, before the new list is kept.
    records.settle(watch => kept.has(watch.key));
    records.keep({ account: undefined, watches });
  }
  void area.get(key).then(async stored => {
    await records.resume(stored[key]);
    // What was found is this window's from now on: only then may it write its own.
    isResumed = true;
    every(1000, () => {
      keep();
      void records.look().then(() => lines.follow());
    });
  });
  return {
    warnings: lines.warnings,
    changed: keep,
    // An account with two lost levels appears twice here.
    followedAccounts: () => records.lost().flatMap(({ level, account }) => (level ? Number(account) : [])),
  };
}

/** The storage of each tab, which a reload and a crash leave as it is. */
export function createTabs() {
  const tabs = new Map<string, Map<string, string>>();
  return (name: string): RestartNeeds['tab'] => {
    // The same name gets the same map again, which is how a reopened tab finds its old values.
    const values = tabs.get(name) ?? new Map<string, string>();
    tabs.set(name, values);
    return { getItem: key => values.get(key) ?? null, setItem: (key, value) => void values.set(key, value) };
  };
}
