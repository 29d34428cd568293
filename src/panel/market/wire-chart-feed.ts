/*
 * Connects the chart with its data feeds and leaves on the panel what other features call: older
 * bars, relay feeds, repaired minutes, stock prices and the feed controls. The history is built
 * first, because the relay feeds take its refresh and fill functions. Callbacks mostly look
 * features up on the panel when they run, so a broker, the journal or trading may be wired later
 * or be absent. A choice of feed goes through depart to chooseFeed, which changes the shared
 * selection and then loads the market again. A detached window hides the feed panel and stops
 * there.
 */
import { brokerHistorySteps } from '../../brokers/displayed-history';
import { setupChartFeedControls } from '../../feeds/chart-feed-controls';
import { renderChartFeedHealth } from '../../feeds/chart-feed-health';
import { createChartHistory } from '../../feeds/chart-history/chart-history';
import { nasdaqIndexChoices } from '../../feeds/contracts/contract-choice';
import type { AssetGroup } from '../../feeds/contracts/contract-picker';
import { equityChartPrice } from '../../feeds/equity-price';
import { chartFeedNames } from '../../feeds/feed-names';
import { setupEmptyNotice } from '../../feeds/relays/empty-notice-view';
import type { HistoryPageOptions } from '../../feeds/relays/history-page';
import { ibkrIndexContract, ibkrMicroChartAsset, microChartAssets } from '../../feeds/relays/ibkr-contracts';
import { ibkrEquityAsset, ibkrEquityAssets, isIbkrEquity } from '../../feeds/relays/ibkr-equities';
import { isInSession } from '../../feeds/relays/relay-bars';
import { failureOf, isRefusedCode, RelayError } from '../../feeds/relays/relay-error';
import { createRelayFeed, type RelayFeedContext } from '../../feeds/relays/relay-feed';
import { readIbkrMinutes } from '../../feeds/relays/relay-minutes';
import type { Contract, FeedKey, LiveMarketState } from '../../feeds/types';
import type { RequestMinutes } from '../../journal/candles/minute-repair';
import { ibkrEquityExtendedBounds } from '../../market-time/time/equity-bounds';
import { setPricePrecision } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';
import { depart } from '../trading/depart';

declare module '../panel' {
  interface Panel {
    /** Reads minutes of the live market again, through the relay that feeds it. */
    relayMinutes?: Partial<Record<FeedKey, RequestMinutes>>;
  }
}

/**
 * A result means that the instrument needs the IBKR feed: chooseFeed leaves such a contract when
 * another feed is picked, and the restore step below turns the feed to IBKR for it.
 */
const ibkrOnly = (id: string): Contract | undefined => ibkrEquityAsset(id) ?? ibkrMicroChartAsset(id);

/** Connects the chart's feeds: their choice, their health, the relay feeds and the older bars of all of them. */
export function wireChartFeed(panel: Panel): void {
  if (panel.mode.detached) {
    $('chart-data-feed-panel')!.hidden = true;
    return;
  }
  const history = wireHistory(panel);
  wireRelayFeeds(panel, history);
  loadWhenLinked(panel);
  wireControls(panel);
  showBuild(panel);
  wireStocks(panel);
  wireNotice(panel);
  offerSignIn(panel);
}

/** The contract of a choice that IBKR knows without a catalogue. */
const knownContract = (preference: string): Contract | undefined =>
  ibkrOnly(preference) ??
  nasdaqIndexChoices.flatMap(choice => ibkrIndexContract(choice, preference) ?? []).at(0);

/** What helps the reads from the IBKR relay along, as far as this window has it when they are made. */
function ibkrHelpers(panel: Panel): HistoryPageOptions {
  // Getters look at panel.ibkr on each access, so a relay that appears after the wiring is still
  // found. Plain values would keep the undefined of the start.
  return {
    get microTransport() {
      return panel.ibkr?.microTransport;
    },
    get updateIbkrRelay() {
      return panel.ibkr?.update;
    },
    get startIbkrRelay() {
      return panel.ibkr?.ensure;
    },
  };
}

function wireHistory(panel: Panel) {
  const ibkr = ibkrHelpers(panel);
  const history = createChartHistory({
    state: panel,
    alerts: panel.alerts,
    requestPanel: panel.scheduleRender,
    requestChart: panel.scheduleChartRender,
    rejectSession: token => panel.zirivez?.rejectZirivezSession(token),
    // Without a chart the history is asked for as if 60 bars of five minutes were shown.
    chartFrame: () => panel.chart?.unitKey() ?? '5m',
    chartBarCount: () => panel.chart?.barCount() ?? 60,
    ibkr,
    stockDayReaders: () => panel.stockDayReaders,
    async readRithmicMinutes(symbol, start, end, signal) {
      // A missing Rithmic link is an error here, with a text for the trader; the minute reader
      // further down returns undefined instead when there is no connection.
      if (!panel.rithmic) throw new RelayError('Connecte Comptes Rithmic pour charger l’historique.');
      return panel.rithmic.bars(symbol, start, end, signal);
    },
  });
  panel.refreshChartHistory = history.refreshSelectedChartHistory;
  panel.relayHistory = {
    extend: history.extend,
    bars(state, key) {
      // Archived bars of the unit come first, even an empty list of them. The broker's daily
      // history stands in for 1d alone, and other units without an archive get an empty list.
      const daily = key === '1d' ? state.brokerDailyHistory?.bars : undefined;
      return state.brokerChartArchives?.get(key)?.bars ?? daily ?? [];
    },
  };
  panel.relayMinutes = {
    ibkr: (state, window, signal) => readIbkrMinutes(state, window, signal, ibkr),
    rithmic: ({ contract }, { start, end }, signal) =>
      panel.rithmic?.connected ? panel.rithmic.bars(contract!.name, start, end, signal) : undefined,
  };
  // The index keeps the steps in their given order: the first is registered at 10, the second at
  // 11. The market is passed as a function because it can be replaced after the wiring.
  brokerHistorySteps(() => panel.market).forEach((step, index) => {
    panel.chart?.source(10 + index, step);
  });
  panel.ticks.add(5000, 55, 'chart history', () => {
    if (!panel.market) return;
    history.refreshSelectedChartHistory(panel.market);
    // Whole days are filled only once a journal is there; the selected chart's history is
    // refreshed without it too.
    if (panel.journal) history.fillDays(panel.market);
  });
  return history;
}

function wireRelayFeeds(
  panel: Panel,
  { refreshSelectedChartHistory, fillChart }: ReturnType<typeof wireHistory>,
) {
  const extendedHours = $<HTMLInputElement>('chart-equity-extended-hours')!;
  // The helpers have to be the target of Object.assign. As a source, or spread into a new object,
  // their getters would be read once and their values frozen.
  const start = createRelayFeed(
    Object.assign(ibkrHelpers(panel), {
      state: panel,
      alerts: panel.alerts,
      trackTrade: (state, print) => panel.live?.trackTrade(state, print),
      trackPastTrade: (state, print) => panel.live?.trackPastTrade(state, print),
      status: panel.status,
      requestPanel: panel.scheduleRender,
      requestChart: panel.scheduleChartRender,
      renderFeedHealth: () => panel.renderFeedHealth?.(),
      drawLadder: () => panel.trading?.ladder.drawLadder(),
      isLadderOpen: () => panel.trading?.ladder.isLadderOpen() ?? false,
      showContract(contract) {
        setPricePrecision(contract.tickSize);
        panel.picker?.renderContractPicker(contract.id);
      },
      // Passing the state's own miniSelection on keeps that selection through the reload.
      reload: state => void panel.live?.loadMarket(state.miniSelection),
      refreshChartHistory: refreshSelectedChartHistory,
      fillChart,
      syncStrategy: () => panel.ideas?.strategy.sync(),
      extendedHours: () => extendedHours.checked,
      async readRithmic(...poll) {
        if (!panel.rithmic?.connected) await panel.rithmic?.ensure();
        // The connection is checked again, since ensure may end without one and rithmic may be
        // absent altogether. The error carries the action connect.
        if (!panel.rithmic?.connected)
          throw new RelayError('Connecte Comptes Rithmic pour alimenter le graphique.', {
            action: 'connect',
          });
        return panel.rithmic.chart(...poll);
      },
    } satisfies RelayFeedContext),
  );
  panel.relayFeeds = {
    ibkr: {
      knownContract,
      connect: async () => panel.ibkr?.ensure(),
      // Without a relay or a snapshot the list is empty, not an error.
      contracts: async () => Object.values(panel.ibkr?.accounts.snapshot()?.contracts ?? {}),
      start,
    },
    rithmic: {
      async contracts(signal) {
        const { rithmic } = panel;
        if (!rithmic) throw new RelayError('Connecte Comptes Rithmic pour alimenter le graphique.');
        if (!rithmic.connected) await rithmic.ensure();
        try {
          // The await matters: with a plain return, a rejected read would leave the function
          // without reaching the catch below.
          return await rithmic.chartContracts(signal);
        } catch (error) {
          // When the caller has cancelled, the abort is thrown before anything is linked again.
          signal.throwIfAborted();
          // Only a refused code is worth a new link; other failures go straight to the caller.
          if (!isRefusedCode(failureOf(error).status)) throw error;
          // The relay has started again since it was linked, with another code.
          await rithmic.ensure({ force: true }).catch(() => {
            // If linking again fails too, the caller gets the first refusal and not the error of
            // the second link.
            throw error;
          });
          // This is the one repeat: it lies outside the try, so a second refusal reaches the
          // caller and cannot loop.
          return rithmic.chartContracts(signal);
        }
      },
      start,
    },
  };
}

/** A relay that was linked brings the contract for which the market waits: no need to wait for the next try. */
function loadWhenLinked(panel: Panel): void {
  let wasConnected = false;
  panel.followBrokers?.(() => {
    const { market } = panel;
    const isWaiting = market !== undefined && !market.contract;
    const connected =
      market?.feedProvider === 'rithmic'
        ? panel.rithmic?.connected === true
        : Boolean(panel.ibkr?.accounts.snapshot()?.connected);
    // Only the change from unlinked to linked loads the market. Later broker news with the link
    // still up does nothing, even if the contract is still missing; a link that drops and returns
    // counts again.
    if (isWaiting && connected && !wasConnected) void panel.live?.loadMarket();
    wasConnected = connected;
  });
}

function wireControls(panel: Panel): void {
  const [main, inline] = ['chart-data-feed', 'chart-data-feed-inline'].map(id => $<HTMLSelectElement>(id)!);
  const reload = () => void panel.live?.loadMarket();

  function chooseFeed(feed: FeedKey): void {
    if (panel.mode.embedded) return;
    // The contracts listed so far came from the previous feed, so they are dropped before the new
    // one loads.
    panel.contracts = [];
    panel.selectedChartFeed = feed;
    // This must come before the save, which stores the symbol together with the feed. An
    // instrument known to IBKR alone gives way to MNQ, so the stored pair fits together.
    if (feed !== 'ibkr' && ibkrOnly(panel.preferredContract)) panel.preferredContract = 'MNQ';
    panel.local
      .set({ chartDataFeed: feed, symbol: panel.preferredContract })
      .catch(() => panel.status('Le flux est sélectionné, mais le choix n’a pas pu être mémorisé.', 'warn'));
    // The load does not wait for the save: if storing fails, the new feed still runs and the
    // trader sees a warning.
    reload();
  }

  const sync = setupChartFeedControls({
    selects: [main, inline],
    buttons: ['chart-data-feed-connect', 'chart-data-feed-connect-inline'].map(
      id => $<HTMLButtonElement>(id)!,
    ),
    read: () => panel.selectedChartFeed,
    isLocked: () => panel.replayMarket !== undefined,
    // The change is handed to depart, so chooseFeed runs when depart calls it and not directly on
    // the selection.
    onChange: feed => depart(panel, 'feed', () => chooseFeed(feed)),
    onReconnect() {
      // Without a token there is no session to load with, so reconnecting opens the login instead.
      if (panel.selectedChartFeed === 'zirivez' && !panel.token) panel.zirivez?.openZirivezLogin();
      else reload();
    },
  });
  const group = $('chart-data-feed-panel')!;
  const output = $('chart-data-feed-status')!;
  const renderHealth = () =>
    renderChartFeedHealth(output, [group, inline], {
      provider: panel.selectedChartFeed,
      market: panel.displayMarket(),
    });
  panel.syncFeedControls = sync;
  panel.renderFeedHealth = renderHealth;
  // Both the selectors and the health are drawn again in the panel pass, because the feed, the
  // replay lock and the market can change without a click here.
  panel.pass?.add(passOrder.feedChoice, 'feed choice', () => {
    sync();
    renderHealth();
  });

  panel.settings.add({
    name: 'chart feed',
    order: 55,
    keys: ['chartDataFeed'],
    restore({ chartDataFeed }) {
      if (panel.mode.embedded) return;
      // A stored name counts only if it is a feed of its own in the table; hasOwn also turns down
      // inherited names such as toString.
      if (typeof chartDataFeed === 'string' && Object.hasOwn(chartFeedNames, chartDataFeed))
        panel.selectedChartFeed = chartDataFeed as FeedKey;
      // This comes after the stored feed and overrules it: with rithmic stored and an instrument
      // that only IBKR has, the selection ends as ibkr.
      if (panel.mode.showProviderLogins && ibkrOnly(panel.preferredContract))
        panel.selectedChartFeed = 'ibkr';
      sync();
    },
  });
}

/** A window that stayed open over an update is told from a new one by its version. */
function showBuild({ mode: { version, windowTitle } }: Panel): void {
  const label = $('chart-feed-build')!;
  label.textContent = `Fenêtre ${windowTitle}`;
  label.hidden = !version;
}

/** The instruments that only IBKR charts, with the hours and the price of its stocks. */
function wireStocks(panel: Panel): void {
  const control = $('chart-equity-extended-control')!;
  const toggle = $<HTMLInputElement>('chart-equity-extended-hours')!;
  // During a replay, or with any other instrument, this is undefined, which switches off the stock
  // hours, prices and controls below together.
  const liveStock = (): LiveMarketState | undefined =>
    !panel.replayMarket && isIbkrEquity(panel.market?.contract) ? panel.market : undefined;

  panel.relayAssets = (): AssetGroup[] => {
    const live = panel.market?.contract;
    const ofKind = (kind: Contract['kind']) => ibkrEquityAssets.filter(asset => asset.kind === kind);
    // The list is made anew at each call, so the future being charted appears as the live contract
    // and the others as their catalogue entries.
    return [
      {
        label: 'Contrats à terme · échéance active IBKR',
        assets: microChartAssets.map(asset => (live?.id === asset.id ? live : asset)),
      },
      { label: 'FNB · IBKR', assets: ofKind('etf') },
      { label: 'Top 10 Nasdaq-100 · IBKR', assets: ofKind('stock') },
    ];
  };

  toggle.addEventListener('change', () => {
    // Outside a live IBKR stock or fund the change is neither saved nor loaded.
    if (panel.replayMarket || !ibkrEquityAsset(panel.preferredContract)) return;
    panel.settings.save({ chartEquityExtendedHours: toggle.checked });
    void panel.live?.loadMarket(panel.market?.miniSelection);
  });
  panel.settings.add({
    name: 'extended hours',
    keys: ['chartEquityExtendedHours'],
    restore({ chartEquityExtendedHours }) {
      toggle.checked = chartEquityExtendedHours === true;
    },
  });

  panel.extendedDay = time => {
    const state = liveStock();
    // The hours follow the flag of the loaded market, not the checkbox, so they change when the
    // market itself does.
    return state?.equityExtendedHours ? ibkrEquityExtendedBounds({ key: '1d' }, time, state) : undefined;
  };
  panel.equityPrice = (_, known, now) => {
    const state = liveStock();
    return state && equityChartPrice(state, known, now);
  };
  panel.equityClosed = now => {
    const state = liveStock();
    // Other instruments and replays give false: not known as closed, rather than open.
    return state !== undefined && !isInSession(state, now);
  };
  panel.chart?.hook('time', () => paintHidden(control, !liveStock()));
  // The hook replaces moment.last in place; the price found so far goes in as the known one.
  panel.chart?.hook('price', moment => {
    const state = liveStock();
    if (state) moment.last = equityChartPrice(state, moment.last, moment.now);
  });
}

function wireNotice(panel: Panel): void {
  const draw = setupEmptyNotice({
    state: panel,
    relays: () => panel,
    openFinviz: () => panel.finviz?.open,
    reload: market => void panel.live?.loadMarket(market.miniSelection),
    requestChart: panel.scheduleChartRender,
  });
  panel.chart?.hook('notice', ({ live, source }) => {
    // One closed bar, a current bar or an archived bar is enough to count as filled. The drawing
    // function is called either way, with false when no notice is due.
    const isEmpty = !source.closed.length && !source.current && !source.chartArchive?.length;
    draw(live && isEmpty && !panel.showsStockPreview?.());
  });
}

/** A chart that is empty for want of a session shows the way back. */
function offerSignIn(panel: Panel): void {
  if (panel.mode.embedded) return;
  panel.chart?.hook('time', () => {
    // A market on display keeps the notice hidden even without a token, and so does any other
    // feed.
    const isSignedOut = panel.selectedChartFeed === 'zirivez' && !panel.token && !panel.displayMarket();
    const notice = $('chart-signed-out')!;
    notice.toggleAttribute('data-signing-in', panel.zirivez?.isSigningIn() ?? false);
    paintHidden(notice, !isSignedOut);
  });
  $('chart-sign-in')!.addEventListener('click', () => panel.zirivez?.openZirivezLogin());
}
