import { guard } from '../../shell/guard';
import { connectTabList } from '../../shell/layout/tab-list';
import type { Lookup } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import { isSameSubject, type TabContext } from './context';
import { type TabKey, type TabSettings, tabKeys } from './settings';

/** One analysis of the journal. While it isn't active it reads, asks and says nothing. */
export interface JournalTab {
  setActive(active: boolean): void;
  /** Before each activation, with every pass while it is seen, and whenever the instrument or the period changes. */
  update?(context: TabContext): void;
}

/** The row of tabs over the journal. */
export interface TabStrip {
  /** `load` runs when the tab is first chosen. */
  add(key: TabKey, load: () => JournalTab | Promise<JournalTab>): void;
  /** Chooses a tab as the trader does. */
  choose(key: TabKey): void;
  /** A pass of the panel. */
  update(isSeen: boolean): void;
}

/** What the strip needs. */
export interface StripNeeds {
  $: Lookup;
  settings: TabSettings;
  context(): TabContext;
  /** Another tab is shown. */
  changed(): void;
}

const paneIds: Record<TabKey, string> = {
  technical: 'market-technical-panel',
  news: 'market-news-panel',
  flip: 'market-fundamental-panel',
  macro: 'market-macro-panel',
  global: 'market-global-panel',
};

/** Connects the tabs with their panes. */
export function createTabStrip({ $, settings, context, changed }: StripNeeds): TabStrip {
  const waiting = new Map<TabKey, () => JournalTab | Promise<JournalTab>>();
  const built = new Map<TabKey, JournalTab>();
  const failure = $('market-tab-failure')!;
  const mark = connectTabList(new Map(tabKeys.map(key => [key, $(`market-tab-${key}`)!])), choose);
  let chosen: TabKey = 'technical';
  let last: TabContext | undefined;

  function update(isSeen: boolean): void {
    if (!built.size) return;
    const current = context();
    const isOther = last !== undefined && !isSameSubject(last, current);
    last = current;
    for (const [key, tab] of built)
      if (isOther || (isSeen && key === chosen)) guard(`journal tab ${key}`, () => tab.update?.(current));
  }

  async function activate(key: TabKey): Promise<void> {
    const load = waiting.get(key);
    waiting.delete(key);
    try {
      if (load) built.set(key, await load());
    } catch (error) {
      waiting.set(key, load!);
      paintHidden(failure, key !== chosen);
      throw error;
    }
    if (key !== chosen) return;
    update(true);
    built.get(key)?.setActive(true);
  }

  function show(key: TabKey): void {
    if (key === chosen && !waiting.has(key)) return;
    guard(`journal tab ${chosen}`, () => built.get(chosen)?.setActive(false));
    chosen = key;
    mark(key);
    paintHidden(failure, true);
    for (const other of tabKeys) $(paneIds[other])?.toggleAttribute('hidden', other !== key);
    void guard(`journal tab ${key}`, () => activate(key));
    changed();
  }

  function choose(tab: TabKey): void {
    settings.change({ tab });
    show(tab);
  }

  for (const key of tabKeys) $(paneIds[key])?.addEventListener('reveal', () => show(key));
  settings.onChange(before => {
    const { tab } = settings.read();
    if (tab !== before.tab) show(tab);
  });
  return {
    add(key, load) {
      waiting.set(key, load);
      if (key === chosen) show(key);
    },
    choose,
    update,
  };
}
