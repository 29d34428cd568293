import { every } from '../src/shell/worker-clock';
import type { AccountKey } from '../src/trading/accounts/account-key';
import { lockedLifeSign } from '../src/trading/restart/life-sign';
import { createRestart } from '../src/trading/restart/restart';
import type { Watch } from '../src/trading/restart/watches';

type Needs = Parameters<typeof createRestart>[0];

interface RestartNeeds extends Pick<Needs, 'area' | 'tab' | 'holding' | 'told'> {
  view?: Needs['view'];
  /** The chart's account; a window takes up that of the one before it. */
  chart: { account: AccountKey };
  linked(): readonly AccountKey[];
  /** A session or a relay serves the account. */
  isOffered(account: AccountKey): boolean;
  /** The levels that it watches. */
  levels?(): Watch[];
  alarm(text: string): void;
}

/** What a window tells of the one before it, as `panel/trading` connects it. */
export function openRestart({ chart, linked, isOffered, levels = () => [], alarm, ...needs }: RestartNeeds) {
  const key = 'tradingWindows';
  const watched = () => [...new Set([chart.account, ...linked()])];
  const restart = createRestart({
    view: () => undefined,
    ...needs,
    key,
    lifeSign: lockedLifeSign,
    beat: 60_000,
    changed() {},
    watched,
    isBack: account => watched().includes(account) && isOffered(account),
    isGrouped: () => false,
    alarm: ({ text }) => alarm(text),
  });
  let isResumed = false;
  const keep = () => void (isResumed && restart.keep(chart.account, levels()));
  void needs.area.get(key).then(async stored => {
    const before = await restart.resume(stored[key]);
    if (before?.account) chart.account = before.account;
    // What was found is this window's from now on: only then may it write its own.
    isResumed = true;
    every(1000, () => {
      keep();
      restart.look();
    });
  });
  return {
    warnings: restart.warnings,
    changed: keep,
    followed: restart.followed,
  };
}

/** The storage of each tab, which a reload and a crash leave as it is. */
export function createTabs() {
  const tabs = new Map<string, Map<string, string>>();
  return (name: string): Needs['tab'] => {
    const values = tabs.get(name) ?? new Map<string, string>();
    tabs.set(name, values);
    return { getItem: key => values.get(key) ?? null, setItem: (key, value) => void values.set(key, value) };
  };
}
