/*
 * Adds the company analysis to the journal's tabs and shares its evidence with the global
 * analysis. The evidence, the tab's code and the news archive are created on first need and then
 * kept, so both analyses work on the same objects. When the archive or the evidence changes,
 * whichever of the two tabs exists is repainted. It needs the journal's tabs to be wired first and
 * does nothing without them.
 */
import { createChangeTest } from '../../journal-tabs/fundamentals/change-test';
import type { FundamentalEvidence } from '../../journal-tabs/fundamentals/evidence';
import type { FundamentalsTab } from '../../journal-tabs/fundamentals/tab';
import type { NewsArticle } from '../../news/types';
import { eodhdJson } from '../../providers/eodhd/client';
import { createEodhdJournalArchive, type EodhdJournalArchive } from '../../providers/eodhd/news/archive';
import { isAndroid } from '../../shell/android';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';
import { marketEvidence, marketVersions } from './market-evidence';

declare module '../panel' {
  interface Panel {
    /** Some live headlines, then the companies' archived news; the same list while both are unchanged. */
    withCompanyArchive?(headlines: readonly NewsArticle[]): readonly NewsArticle[];
  }
}

/** Connects the journal's tab "Fondamentaux", and its evidence to the global analysis. */
export function wireFundamentalsTab(panel: Panel): void {
  const { tabs } = panel;
  if (!tabs) return;
  const { context, settings, voices } = tabs;
  const screener = () => panel.finviz?.screener();
  let archive: EodhdJournalArchive | undefined;
  let evidence: Promise<FundamentalEvidence> | undefined;
  let tab: FundamentalsTab | undefined;

  // Either tab may not have been opened yet, hence the optional calls.
  function changed(): void {
    tab?.paint();
    panel.redrawGlobalTab?.();
  }

  // Called from several places, but only the first call creates the archive and registers its
  // disposal. A repaint follows once it is ready.
  function openArchive(): EodhdJournalArchive {
    if (archive) return archive;
    archive = createEodhdJournalArchive({ json: eodhdJson, onChange: changed });
    void archive.ready.then(changed);
    panel.onPageHide('company news archive', archive.dispose);
    return archive;
  }

  async function gather(): Promise<FundamentalEvidence> {
    const { createFundamentalEvidence } = await import('../../journal-tabs/fundamentals/evidence');
    const gathered = createFundamentalEvidence({
      $,
      storage: panel.local,
      settings,
      stored: panel.settings,
      archive: openArchive(),
      publicReports: !isAndroid,
      context,
      screener,
      market: now => marketEvidence(panel, now),
      marketVersions: now => marketVersions(panel, now),
      changed,
    });
    // Restores after the evidence has received the panel's settings, and is awaited so that nobody
    // gets the evidence before that.
    await guard('settings', panel.settings.restore);
    panel.onPageHide('finviz profiles', gathered.profiles.dispose);
    panel.onPageHide('replay reports', gathered.replayReports.cancel);
    return gathered;
  }
  // Keeps the promise, not its result, so two tabs opened at the same moment share one gathering.
  const openEvidence = () => (evidence ??= gather());

  const isNewList = createChangeTest();
  let allHeadlines: readonly NewsArticle[] = [];
  // Returns the same array until the change test reports new input, so callers can compare by
  // identity. Three live and forty archived articles give forty-three, live ones first.
  panel.withCompanyArchive = live => {
    const archived = openArchive().read();
    if (isNewList(live, archived)) allHeadlines = [...live, ...archived];
    return allHeadlines;
  };
  panel.loadGlobalFlip = async () => (await openEvidence()).weigh;
  tabs.add('flip', async () => {
    const { createFundamentalsTab } = await import('../../journal-tabs/fundamentals/tab');
    tab = createFundamentalsTab({
      $,
      evidence: await openEvidence(),
      archive: openArchive(),
      settings,
      voices,
      context,
      screener,
      load: options => panel.loadFundamentals!(options),
      openData: () => $('chart-open-nasdaq100')!.click(),
    });
    return tab;
  });
}
