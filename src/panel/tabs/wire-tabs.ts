import { createVoices, type Voices } from '../../journal-tabs/audio/voices';
import type { GlobalFlip } from '../../journal-tabs/global/reading';
import type { TabContext } from '../../journal-tabs/strip/context';
import { createTabSettings, type TabSettings } from '../../journal-tabs/strip/settings';
import { createTabStrip, type TabStrip } from '../../journal-tabs/strip/strip';
import { $ } from '../../shell/lookup';
import { createSight } from '../../shell/sight';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/** What the analyses of the journal share. */
export interface JournalTabs extends Omit<TabStrip, 'update'> {
  context(): TabContext;
  settings: TabSettings;
  voices: Voices;
}

declare module '../panel' {
  interface Panel {
    tabs?: JournalTabs;
    /** Loads what the global analysis needs of the companies. */
    loadGlobalFlip?(): Promise<GlobalFlip>;
    /** Something that the global analysis is made of has changed. */
    redrawGlobalTab?(): void;
  }
}

/** Connects the tabs of the journal; each analysis adds its own. */
export function wireTabs(panel: Panel): void {
  if (!panel.journal || panel.mode.detached) return;
  const section = $<HTMLDetailsElement>('market-commentary')!;
  function context(): TabContext {
    const contract = panel.displayMarket()?.contract;
    return {
      now: panel.replayMarket?.replayTime ?? Date.now(),
      scope: contract?.name ?? 'Nasdaq-100',
      replay: Boolean(panel.replayMarket),
      symbol: contract?.kind ? contract.name : undefined,
    };
  }
  const settings = createTabSettings(panel.settings);
  const strip = createTabStrip({ $, settings, context, changed: panel.scheduleRender });
  panel.tabs = Object.assign(strip, { context, settings, voices: wireVoices(panel, section) });

  const sight = createSight(panel.scheduleRender);
  sight.follow(section);
  const update = () => strip.update(section.open && sight.sees(section));
  panel.pass?.add(passOrder.journalTabs, 'journal tabs', update);
  // The analyses go on while the market is closed and nothing asks for a pass.
  panel.ticks.add(1000, 75, 'journal tabs', update);
}

function wireVoices(panel: Panel, section: HTMLDetailsElement): Voices {
  const { journalReaders: readers } = panel;
  const voices = createVoices(() => {
    const player = panel.journalPlayer;
    if (player?.mode) player.toggle(player.mode);
    readers.takeAudioFocus?.();
  });
  readers.takeAudioFocus = () => voices.interrupt('otherVoice');
  section.addEventListener('toggle', () => section.open || voices.interrupt('closed'));
  // In a window of its own the journal is still seen when the main one isn't.
  const checkWindow = () => section.ownerDocument.hidden && voices.interrupt('hidden');
  document.addEventListener('visibilitychange', checkWindow);
  panel.ticks.add(1000, 70, 'voices of the tabs', () => {
    checkWindow();
    voices.watch();
  });
  panel.onPageHide('voices of the tabs', () => voices.interrupt('left'));
  return voices;
}
