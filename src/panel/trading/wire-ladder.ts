import { $ } from '../../shell/lookup';
import type { OrderPreview } from '../../trading/chart-orders/types';
import { setupDom } from '../../trading/dom';
import { createZirivezRoute } from '../../trading/dom/tickets/zirivez-route';
import type { LadderRoute, ReplayLadder } from '../../trading/dom/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The depth ladder with its tape and tickets. */
export interface Ladder {
  drawLadder(): void;
  recenterLadder(): void;
  isLadderOpen(): boolean;
  /** Tells that the dock has gone into the surface that fills the screen, or back without one. */
  mountOrderBook(surface?: HTMLElement): void;
  /** Shows the ladder beside the chart, unless it has a window of its own. */
  openDockedLadder(): void;
  enterReplay(): void;
  leaveReplay(): void;
  /** The ladder's own window, while it has one. */
  floatingWindow(): Window | undefined;
  /** The order that the VevozudU ticket would place, while it is shown. */
  liveOrderPreview(): OrderPreview | undefined;
  /** Lets the ladder trade at one more broker. */
  addRoute(route: LadderRoute): void;
  /** Lets the ladder and its replay ticket trade the simulated account. */
  addReplay(replay: ReplayLadder): void;
}

/** Connects the ladder to the panel. */
export function wireLadder(panel: Panel, trading: () => Trading): Ladder {
  const { embedded } = panel.mode;
  const resize = () => panel.scheduleChartRender();
  const ladder = setupDom({
    getMarket: () => panel.displayMarket(),
    settings: panel.settings,
    embedded,
    resize,
  });
  const { placement } = ladder;
  const zirivez = createZirivezRoute(
    {
      embedded,
      get: () => trading().zirivez.view(),
      place: (order, event) => trading().desk.placeZirivezFromDom(order, event),
      manage: (...request) => trading().desk.manageZirivezChartOrder(...request),
      manageContract: (action, event) => trading().desk.manageContract(action, event),
      group: () => (trading().groups.inForce() ? { busy: trading().groups.busy() } : undefined),
      showTrades: () => $('open-zirivez-trades')?.click(),
    },
    { draw: ladder.draw, closeDialog: placement.closeDialog, previewChanged: resize },
  );
  ladder.addRoute(zirivez.route);

  return {
    drawLadder: ladder.draw,
    recenterLadder: ladder.recenter,
    isLadderOpen: placement.isOpen,
    mountOrderBook: placement.mountOrderBook,
    openDockedLadder: () => placement.setReplayDock(true),
    enterReplay: () => placement.setReplayDock(true),
    leaveReplay: () => placement.setReplayDock(false),
    floatingWindow: placement.floatingWindow,
    liveOrderPreview: () => (placement.isOpen() ? zirivez.preview() : undefined),
    addRoute: ladder.addRoute,
    addReplay: ladder.addReplay,
  };
}
