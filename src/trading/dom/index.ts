/*
 * Joins the routes, the tape, the rows' view and the placement, which decides where they are
 * shown. A redraw enters through `draw`, stops there while the placement is closed, and otherwise
 * draws the tape and then the rows. View and placement need each other, so they are linked by
 * callbacks that run later. A replay joins as one more route and also hears of window changes.
 */
import type { MarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import type { Settings } from '../../shell/settings';
import { createLadderView } from './ladder-view';
import { createPlacement } from './placement';
import { createRoutes } from './routes';
import { createReplayRoute } from './tickets/replay-route';
import { setupTimeSales } from './time-sales-view';
import type { LadderRoute, ReplayLadder } from './types';
import { setupDomWidth } from './width';

/** What the ladder takes from the panel. */
export interface DomOptions {
  getMarket(): MarketState | undefined;
  settings: Pick<Settings, 'add' | 'save'>;
  embedded: boolean;
  /** Asks for the chart to be drawn again. */
  resize(): void;
}

/** The depth ladder with its tape, in whichever place it is shown. It knows its accounts only as routes. */
export function setupDom({ getMarket, settings, embedded, resize }: DomOptions) {
  const routes = createRoutes(getMarket);
  const tape = setupTimeSales(getMarket);
  const syncWidth = setupDomWidth($('chart-dom-resize')!, $('replay-dom-dock')!, settings, resize);
  // `placement` is declared further down, so `isOpen` may be called only once this setup has gone
  // past that line; an earlier call would throw.
  const view = createLadderView({ getMarket, routes, settings, isOpen: () => placement.isOpen() });
  let replay: ReplayLadder | undefined;
  const placement = createPlacement({
    embedded,
    prefersDock: () => getMarket()?.feedProvider === 'ibkr' || Boolean(routes.active()),
    draw,
    shown() {
      for (const route of routes.all()) route.opened?.();
      tape.draw();
      view.moved();
    },
    hidden: view.closed,
    resize() {
      syncWidth();
      resize();
    },
    windowChanged(opened) {
      if (opened) view.followPointer(opened);
      replay?.onWindowChange();
    },
  });

  function draw(): void {
    if (!placement.isOpen()) return;
    tape.draw();
    view.draw();
  }

  $('open-time-sales')!.addEventListener('click', () => {
    placement.show();
    tape.open();
  });

  return {
    draw,
    recenter: view.recenter,
    placement,
    addRoute: (route: LadderRoute) => routes.add(route),
    addReplay(added: ReplayLadder): void {
      // Kept apart from the routes because `windowChanged` calls it directly; a second replay
      // would take over those calls.
      replay = added;
      routes.add(createReplayRoute(added, { draw, closeDialog: placement.closeDialog }));
    },
  };
}
