/*
 * Builds the live market and hands it the rest of the panel as callbacks, then publishes it as
 * panel.live. The callbacks that reach optional parts look them up when they are called, so a part
 * wired later is still found and an absent one is skipped. After that come the timed work, the
 * restoring of the saved contract and the saving of volume when the page is hidden. A detached
 * window leaves before the last two timers, so it neither closes the live day nor backfills
 * volume.
 */
import { addBarFootprint } from '../../chart/indicators/chart-footprint';
import { showActiveContract } from '../../feeds/contracts/active-contract';
import { createLiveMarket, type LiveMarket, type LiveMarketContext } from '../../feeds/live-market';
import { createVolumeTradeBuffer } from '../../feeds/trade-buffer';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The live market of the chosen feed and contract. */
    live?: LiveMarket;
    /** The feeds that come through a relay on this computer. */
    relayFeeds?: LiveMarketContext['relays'];
    /** Shows how the chosen feed is. */
    renderFeedHealth?(): void;
    /** Brings the places where the feed is chosen in line after a change made elsewhere. */
    syncFeedControls?(): void;
  }
}

/** Connects the live market to the panel. */
export function wireMarket(panel: Panel): void {
  const live = createLiveMarket({
    state: panel,
    storage: panel.local,
    alerts: panel.alerts,
    status: panel.status,
    requestPanel: panel.scheduleRender,
    drawPanel: panel.renderNow,
    requestChart: panel.scheduleChartRender,
    // The one price serves as both ends of the range: a touch at 100.25 is observed as 100.25 to
    // 100.25.
    observeTouchRange: price => panel.marketPot?.observeRange(panel.market, price, price),
    createTradeBuffer: createVolumeTradeBuffer,
    addFootprint: addBarFootprint,
    showActiveContract: contract => showActiveContract(contract, Boolean(panel.replayMarket)),
    rejectSession: token => panel.zirivez?.rejectZirivezSession(token),
    untilBuilt: () => panel.untilBuilt,
    isLoadingReplay: () => panel.replayLoading?.loads.holdsHistory() ?? false,
    // Without a chart the market still needs a unit and a length, so these two fall back to 5m and
    // 60 bars.
    chartFrame: () => panel.chart?.unitKey() ?? '5m',
    chartBarCount: () => panel.chart?.barCount() ?? 60,
    observeLocalLevels: (price, time) => panel.trading?.zirivez.observeLocalLevels(price, time),
    observeStrategy: time => panel.ideas?.strategy.observe(time),
    syncStrategy: () => panel.ideas?.strategy.sync(),
    checkLimits: () => panel.trading?.risk.checkLimits(),
    drawLadder: () => panel.trading?.ladder.drawLadder(),
    syncTrading() {
      panel.trading?.zirivez.sync();
      panel.trading?.groups.syncIbkrChartTrading();
    },
    // Each source falls back to an empty list, because spreading undefined into an array throws. A
    // contract that both report appears twice.
    openContracts: () => [
      ...(panel.trading?.zirivez.openContracts() ?? []),
      ...(panel.relayVenues?.openContracts() ?? []),
    ],
    closeOrderConfirmation: () => panel.trading?.webOrder.close(),
    leaveContract() {
      panel.trading?.groups.suspend();
      // A price that was typed for the last expiry may fill at once in the next.
      const price = $<HTMLInputElement>('dom-zirivez-price');
      if (price) price.value = '';
    },
    renderContractPicker: id => panel.picker?.renderContractPicker(id),
    disableFavorite: () => panel.picker?.disableFavorite(),
    releaseChart: () => panel.chart?.navigation.toLive(),
    refreshChartHistory: state => panel.refreshChartHistory?.(state),
    loadSessionArchive: () => panel.keepSessionArchive?.(),
    renderFeedHealth: () => panel.renderFeedHealth?.(),
    syncFeedControls: () => panel.syncFeedControls?.(),
    rememberMiniMnq: () => panel.miniCharts?.rememberMiniMnq(),
    bindTargetPlan: contract => panel.targetPlan?.bindTargetPlan(contract),
    // A getter, as is relays below: a plain property would keep the value from the moment of
    // wiring, when the part may not exist yet.
    get targets() {
      return panel.targetPlan?.watched;
    },
    get relays() {
      return panel.relayFeeds;
    },
  });
  panel.live = live;
  // Registered before the return for detached windows, so expiry is followed in those too.
  panel.ticks.add(1000, 3, 'expiry', live.followExpiry);

  panel.settings.add({
    name: 'contract',
    keys: ['symbol'],
    // Anything but a non-empty string leaves the preferred contract alone, and an embedded panel
    // ignores the saved symbol altogether.
    restore({ symbol }) {
      if (typeof symbol === 'string' && symbol && !panel.mode.embedded) panel.preferredContract = symbol;
    },
  });
  // The market is read when the page hides, so the volume saved is that of the contract shown
  // last.
  panel.onPageHide('session volume', () => panel.market && void live.saveMarketVolume(panel.market));
  if (panel.mode.detached) return;
  panel.ticks.add(1000, 10, 'live day', () => {
    if (panel.market) live.closeLiveDayAndUpdate(panel.market, Date.now());
  });
  panel.ticks.add(5000, 40, 'session volume', () => {
    // The tick does not wait for the backfill, and skips it until the feed is ready.
    if (panel.market?.feedReady) void live.backfillDomVolume(panel.market);
  });
}
