/*
 * Registers a builder for the journal's news tab, which imports the tab's module and restores the
 * settings before it hands back the tab's controls. Each update then draws the tab first and the
 * Finviz line after it, where Finviz exists.
 */
import { connectFinvizLine } from '../../journal-tabs/news/finviz-line';
import type { NewsTab } from '../../journal-tabs/news/news-tab';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** From the first time that it is chosen. */
    newsTab?: NewsTab;
  }
}

/** Connects the journal's tab "News". */
export function wireNewsTab(panel: Panel): void {
  const { news, finviz } = panel;
  if (!news) return;
  panel.tabs?.add('news', async () => {
    const { setupJournalNews } = await import('../../journal-tabs/news/news-tab');
    const tab = setupJournalNews($('market-news-panel')!, {
      settings: panel.settings,
      context(minutes) {
        const context = news.context(minutes);
        const live = context.newsHeadlines;
        // Without live headlines or an archive, or when the archive returns nothing, the list
        // stays as the context gave it.
        return { ...context, newsHeadlines: (live && panel.withCompanyArchive?.(live)) ?? live };
      },
      refreshNews: news.refresh,
      onScopeChange: panel.scheduleRender,
    });
    await guard('settings', panel.settings.restore);
    const drawFinviz = finviz && connectFinvizLine($, finviz);
    // Set only after the restore, so other features don't meet a half-prepared tab.
    panel.newsTab = tab;
    return {
      setActive: tab.setActive,
      update({ replay }) {
        tab.update();
        drawFinviz?.(replay);
      },
    };
  });
}
