/*
 * Builds the replay's clock, market and costs around the chart and publishes them as
 * `panel.replay`. The playback asks the main replay to start and to advance; that replay gets the
 * list of observers, with the alerts and the trading desk first in it, and other features join
 * through `observe`. The simulated account is looked up at each use, because it is wired after
 * this and needs `panel.replay` itself. Leaving runs through one function, which tells its
 * listeners before it takes the replay down.
 */
import { createCostsDialog, storedCostProfiles } from '../../replay/player/costs-dialog';
import { replayDailyHistoryStatus } from '../../replay/player/daily-depth';
import { createMainReplay, savedReplay } from '../../replay/player/main-replay';
import { createPlayback, playbackLimit } from '../../replay/player/playback';
import { createPlaybackBar, replaySpeed } from '../../replay/player/playback-bar';
import { createStartConsent } from '../../replay/player/start-consent';
import type { ReplayObserver, ReplayState } from '../../replay/types';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { StoredSettings } from '../../shell/settings';
import { withField } from '../../shell/values/changes';
import { fieldsOf } from '../../shell/values/records';
import { sameJson } from '../../shell/values/same-json';
import { replayCosts } from '../../trading/simulated/costs';
import { offlineWorkspaceStatus, type Panel } from '../panel';
import type { Trading } from '../trading/trading';

/** Connects the replay's clock and market to the panel. Its dialog and its account are connected after it. */
export function wireReplay(panel: Panel): void {
  const { chart, live, trading } = panel;
  // Without one of these `panel.replay` stays unset, and the wiring of the account and of the
  // replay journal then returns early as well.
  if (!chart || !live || !trading) return;
  // The costs and `observe` push into this same array later, so it must not be replaced by a new
  // one.
  const observers: ReplayObserver[] = [followAlerts(panel), followTrading(panel, trading)];
  const leaving: (() => void)[] = [];
  const progress: (() => void)[] = [];
  const chartWish = () => ({ unitKey: chart.unitKey(), barCount: chart.barCount() });
  const costsOf = wireCosts(panel, observers);

  const main = createMainReplay({
    run: {
      // A function and not a value: `panel.replayOrders` doesn't exist yet while this runs, and
      // `account` would throw.
      beginAdvance: state => account(panel).beginAdvance(state),
      observers,
      costsOf,
      alerts: panel.alerts,
      updateLast: live.updateLast,
      // Read at each call, as the composite alerts may be missing; then there are no rules and the
      // list is empty.
      ruleIds: () => panel.compositeAlerts?.ruleIds() ?? [],
    },
    stage: {
      navigation: chart.navigation,
      setChartUnit: chart.setChartUnit,
      liveContract: () => panel.market?.contract,
      renderContractPicker: id => panel.picker?.renderContractPicker(id),
    },
    setShown(state) {
      panel.replayMarket = state;
    },
    chartWish,
    requestChart: panel.scheduleChartRender,
    requestPanel: panel.scheduleRender,
    drawPanel: panel.renderNow,
    // A covered main window draws nothing.
    advanced: () => trading.ladder.floatingWindow() && trading.ladder.drawLadder(),
  });
  for (const id of ['chart-frame', 'chart-bar-count']) $(id)!.addEventListener('change', main.refreshHistory);
  panel.replayHistoryStatus = (count, followsLast) => {
    const state = main.state();
    return state ? replayDailyHistoryStatus(state, chartWish(), count, followsLast) : '';
  };

  const playback = createPlayback({
    startReplay: main.startMainReplay,
    advanceReplay: main.advanceMainReplay,
    getFrame: chart.unitKey,
    speed: replaySpeed,
    getAnimationWindow: () => trading.ladder.floatingWindow() ?? window,
    onFollowPlayback() {
      chart.navigation.toLive();
      // A step is answered at once; while it plays the pass keeps its pace.
      if (!playback.head()?.playing) panel.renderNow();
    },
    // Each listener is guarded by itself, so a mistake in one doesn't keep the others from hearing
    // of the change. They run in the order in which they were pushed: the playback bar first.
    onControlChange() {
      for (const listener of progress) guard('replay controls', listener);
    },
  });
  // `leave` can be passed here since function declarations are hoisted, but it reads `consent`,
  // which is made further down. The bar must not call it while it is being created.
  progress.push(createPlaybackBar(playback, leave), () => {
    if ($<HTMLDialogElement>('structure-dialog')?.open) panel.syncStructureReplay?.();
    // A full render is asked for here only when nothing plays, so that playing doesn't add one for
    // each change of the controls.
    if (!playback.head()?.playing) panel.scheduleRender();
  });

  // Once a replay is running nothing counts as unwatched, so the question concerns only the way
  // from the live market into a replay. The two callbacks of `depart` become one promise: true to
  // go on, false to stay.
  const consent = createStartConsent({
    unwatched: () => (main.state() ? [] : trading.accounts.unwatched('replay')),
    ask: () =>
      new Promise(answer =>
        trading.accounts.depart(
          'replay',
          () => answer(true),
          () => answer(false),
        ),
      ),
  });

  // The listeners come first, while the replay is still there to be read. The playback is dropped
  // before the main replay stops, so that the clock goes before the market that it drives. Without
  // a live contract to return to, the status line falls back to the one of the offline workspace.
  function leave(): void {
    for (const listener of leaving) guard('replay end', listener);
    consent.forget();
    playback.drop();
    main.stopMainReplay();
    if (!panel.market?.contract) panel.status(offlineWorkspaceStatus);
  }

  panel.replay = {
    state: main.state,
    observe: observer => void observers.push(observer),
    mayStart: consent.mayStart,
    play: playback.load,
    pause: playback.pause,
    onLeave: listener => void leaving.push(listener),
    moveReplayByBar: playback.moveByBar,
    syncAnimationWindow: playback.syncAnimationWindow,
    // Gives undefined until something is loaded into the playback. The limit is worked out anew
    // from the data at each call.
    status() {
      const head = playback.head();
      if (!head) return undefined;
      const { data, clock, playing } = head;
      return { data, clock, playing, limit: playbackLimit(data) };
    },
    getFrame: chart.unitKey,
    // Gives the form that is saved, not the running state; for that there is `state`.
    getReplayState() {
      const state = main.state();
      return state && savedReplay(state);
    },
    canSwitchInstrument: () => account(panel).canSwitchInstrument(),
    switchTo: playback.switchTo,
  };
}

/**
 * Throws instead of giving undefined, so that a replay whose account wasn't wired fails with a
 * clear message and doesn't go on without one.
 */
function account({ replayOrders }: Panel) {
  if (!replayOrders) throw new Error('Le compte simulé est indisponible.');
  return replayOrders;
}

function followAlerts(panel: Panel): ReplayObserver {
  return {
    enter: () => panel.clearAlertFlash?.(),
    // The log is flushed before it is drawn.
    leave() {
      panel.clearAlertFlash?.();
      panel.alertLog?.flushAlertLog();
      panel.alertLog?.drawShownAlerts();
    },
    bar(state, { l, h }) {
      // While the alerts are being rebuilt the bars pass by without being observed, so the ranges
      // of old bars don't reach the market pot a second time.
      if (!state.rebuildingAlerts) panel.marketPot?.observeRange(state, l, h);
    },
    rules: (state, time, { prime }) => panel.compositeAlerts?.observe(state, time, prime),
    signals: (state, time, { prime }) => panel.observeUnitSignals?.(state, time, prime),
  };
}

function followTrading(panel: Panel, { chartOrders, desk, ladder }: Trading): ReplayObserver {
  /** The ladder stays beside a live chart that had it. */
  let wasOpen = false;
  // `enter` can also come while a replay is already on screen; `entering` tells the two apart.
  // Only the first entry notes whether the ladder was open, because later the replay itself may
  // have opened it. Example: closed on the live chart gives false, a second `enter` without
  // `entering` keeps false, and `leave` takes the ladder away again.
  return {
    enter(state, { entering, restored }) {
      chartOrders.clearReplayChartOrder();
      if (entering) {
        wasOpen = ladder.isLadderOpen();
        desk.syncZirivezTrading();
        ladder.enterReplay();
      }
      // Comes last, since it redraws the account, the orders and the ladder, which must be in
      // replay mode by then.
      account(panel).started(state, { restored });
    },
    leave() {
      chartOrders.clearReplayChartOrder();
      desk.syncZirivezTrading();
      if (!wasOpen) ladder.leaveReplay();
      account(panel).stopped();
    },
  };
}

function wireCosts(panel: Panel, observers: ReplayObserver[]) {
  let profiles = storedCostProfiles(undefined);
  // Reads `profiles` at each call, so it follows when `restore` puts another map in its place.
  const costsOf = (contract: ReplayState['contract']) => replayCosts(contract, profiles);
  const dialog = createCostsDialog(
    () => panel.replay?.state(),
    (symbol, changes) => {
      const usual = replayCosts({ symbolId: symbol }, new Map());
      // Later spreads win: the usual costs, then what was stored, then the new changes. With usual
      // {a: 1, b: 2}, stored {b: 3} and changes {a: 4} the result is {a: 4, b: 3}. The same
      // function serves the saved settings and the map in memory, which keeps the two alike.
      const change = (stored: unknown) => ({ ...usual, ...fieldsOf(stored), ...changes });
      panel.settings.save({ replayCostsBySymbol: withField(symbol, change) });
      profiles.set(symbol, change(profiles.get(symbol)));
      account(panel).refreshReplayTrading();
    },
  );
  observers.push({ leave: dialog.close });

  function restore({ replayCostsBySymbol }: StoredSettings): void {
    profiles = storedCostProfiles(replayCostsBySymbol);
  }
  panel.settings.add({
    name: 'replay costs',
    keys: ['replayCostsBySymbol'],
    restore,
    // Unlike `restore`, this also reaches a replay that is running, since its state holds costs of
    // its own. They are compared by content; when they are equal, neither the dialog nor the
    // account is redrawn.
    follow(stored) {
      restore(stored);
      const state = panel.replay?.state();
      if (!state || sameJson(state.costs, costsOf(state.contract))) return;
      state.costs = costsOf(state.contract);
      dialog.follow();
      account(panel).refreshReplayTrading();
    },
  });
  return costsOf;
}
