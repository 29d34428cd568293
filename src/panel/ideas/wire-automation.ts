/*
 * Builds the trade automation from the parts of the ideas and the panel, and keeps it fed.
 * Snapshots from the review update it, a tick each second drives it, and its marks go to the
 * chart. Its settings live under one storage key, through which they are restored, followed and
 * saved. Most panel parts are reached through functions, so their state is read at the moment of
 * use.
 */
import { chartFeedNames } from '../../feeds/feed-names';
import { marketNow } from '../../feeds/market-clock';
import type { LiveMarketState } from '../../feeds/types';
import { setupBiasTradeAutomation } from '../../ideas/automation/automation';
import { automationSettings } from '../../ideas/automation/rules/settings';
import { currentHistoricalContext } from '../../recognition/archive/context';
import { historicalCriteria } from '../../recognition/archive/pot-query';
import type { StoredSettings } from '../../shell/settings';
import type { Panel } from '../panel';
import type { Ideas } from './ideas';

const storageKey = 'biasTradeAutomationV1';

/** Connects the proposals by horizon with the journal, the account, the archive, the chart and the ticket. */
export function wireAutomation(panel: Panel, ideas: Ideas): void {
  // Neither a detached nor an embedded window runs the automation.
  if (panel.mode.detached || panel.mode.embedded) return;
  const automation = setupBiasTradeAutomation({
    accounts: ideas.accounts,
    sizingPolicy: () => ideas.sizing.policy(),
    archive: {
      // Without an archive the answer is an empty object, not undefined.
      historicalPot: (idea, options) => panel.nqArchive?.historicalPot(idea, options) ?? {},
      currentHistoricalContext,
    },
    watchArchive: changed => panel.nqArchive?.startHistoricalPot(changed),
    historicalCriteria,
    headlines: () => panel.news?.read(Date.now()).headlines ?? [],
    feedLabel: () => chartFeedNames[panel.selectedChartFeed],
    liveNow: ({ state }) => marketNow(state as LiveMarketState),
    narrator: ideas.voice.narrator,
    show: cue => ideas.voice.showProposal('popup', cue),
    prepare: idea => ideas.dialog.prepare(idea),
    // The change is laid over what is stored at the time of saving, so settings it doesn't name
    // keep their stored values. The merged result goes through automationSettings again.
    save: change =>
      panel.settings.save({
        [storageKey]: (stored: unknown) => automationSettings({ ...automationSettings(stored), ...change }),
      }),
    refresh: panel.scheduleRender,
  });
  // Serves both the first restore and later changes to the stored settings, so both configure the
  // automation alike.
  const restore = (stored: StoredSettings) => automation.configure(automationSettings(stored[storageKey]));
  panel.settings.add({ name: 'bias automation', keys: [storageKey], restore, follow: restore });
  const marks = () => automation.marks(panel.displayMarket());
  ideas.review.onSnapshot('bias automation', snapshot => {
    // The marks are compared as text before and after the update, and the chart is redrawn only if
    // they differ. The first reading must therefore come before update().
    const before = JSON.stringify(marks());
    automation.update(snapshot);
    if (JSON.stringify(marks()) !== before) panel.scheduleChartRender();
  });
  panel.chartMarks?.add('bias automation', marks);
  panel.ticks.add(1000, 80, 'bias automation', automation.tick);
}
