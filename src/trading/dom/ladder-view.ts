/*
 * Turns the market, the active route and the values of the controls into rows, and brings clicks
 * on those rows back to the account as orders. Everything passes through `draw`: a live ladder
 * computes its rows anew, a frozen one reuses the kept rows and renews only the last price, the
 * P&L and the rights. One `state` object links the redraws and remembers which market and account
 * the rows stand for. A change of either ends the freeze and asks for the centre again.
 */
import type { MarketState } from '../../feeds/types';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { Settings } from '../../shell/settings';
import { positionPnl } from '../open-pnl';
import { createCentre } from './centre';
import { createLadderControls } from './controls';
import { domRows } from './model';
import { createNotes } from './notes';
import { domLastPrice, domLastTick, domReferenceTick } from './prices';
import { type ActiveRoute, isSameAccount, type Routes } from './routes';
import { createRowPointer } from './row-pointer';
import { createRowTable, type RowScene } from './rows';
import { createScroller } from './scroller';
import type { DomRow } from './types';
import { ladderVolume } from './volume';

/** What the ladder's view works on. */
export interface LadderViewOptions {
  getMarket(): MarketState | undefined;
  routes: Routes;
  settings: Pick<Settings, 'add' | 'save'>;
  isOpen(): boolean;
}

/** What the view keeps between two redraws. */
interface ViewState {
  /** The market and the account that the rows on the page stand for. */
  market?: MarketState;
  /**
   * Set by `draw` only when no press is under way, so a click is checked against the account the
   * trader saw when pressing.
   */
  drawn?: ActiveRoute;
  rows: DomRow[];
  scene?: RowScene;
  /**
   * The time of the freeze; undefined means that the ladder is live.
   */
  frozenAt?: number;
  selectedLevelPrice?: number;
  /** The centre is to be scrolled to as soon as its row can be seen. */
  wantsCentre: boolean;
}

/** The rows of the ladder with their controls, and the tickets of the routes. */
export function createLadderView({ getMarket, routes, settings, isOpen }: LadderViewOptions) {
  const content = $('dom-content')!;
  const dialog = $('dom-dialog')!;
  const body = $('dom-rows')!;
  const state: ViewState = { rows: [], wantsCentre: true };
  const notes = createNotes();
  const table = createRowTable(body);
  const centre = createCentre({ rowCount: () => controls.rows().count, moved: drawCentred, recenter });
  const controls = createLadderControls(settings, {
    draw,
    resized: drawCentred,
    volumeChosen: resume,
    // Other filters give other rows, so the chosen level and the remembered pointer are dropped
    // before the redraw; the scroll to the top comes last because it needs the new rows.
    refiltered() {
      state.selectedLevelPrice = undefined;
      pointer.forget();
      draw();
      scroller.toTop();
    },
  });
  const scroller = createScroller(body.closest('.dom-scroll')!, table, {
    scrolled: freeze,
    resized() {
      // While the pointer aims, its row is held in place. Rows filtered by an indicator are no
      // whole block of prices, so a new size does not centre them.
      if (pointer.isAiming()) scroller.holdPinned();
      else if (!pointer.isPressing() && !controls.rows().indicator) drawCentred();
    },
  });
  const pointer = createRowPointer(body, {
    place(side, type, price, event) {
      // An order needs both a context confirmed for the drawn account and its present right to
      // place. The redraw follows in either case.
      const context = routes.confirm(state.drawn);
      if (context?.canPlace) context.place(side, type, price, event);
      draw();
    },
    cancel(orderId, event) {
      const context = routes.confirm(state.drawn);
      // The row hands over the id as text while an order may carry a number, such as 7, so both
      // are compared as strings.
      const order = context?.orders.find(({ id }) => String(id) === orderId);
      if (order?.canCancel) context?.cancel(order, event);
      draw();
    },
    toggleLevels(price) {
      // A second click on the same price closes its levels.
      state.selectedLevelPrice = price === state.selectedLevelPrice ? undefined : price;
      drawLevels();
    },
    aimed: scroller.pin,
    released: draw,
  });

  function draw(): void {
    if (!isOpen()) return;
    const market = getMarket();
    const active = routes.active();
    // Tickets are drawn before the check for a press, so they stay current while the rows wait.
    for (const route of routes.all())
      guard('ladder ticket', () => route.drawTicket(route === active?.route, domLastPrice(market)));
    if (pointer.isAiming()) scroller.holdPinned();
    // The click that ends a press must find its button, and is judged against the account that was drawn.
    if (pointer.isPressing()) return;

    // Compared by identity: a new market object for the same contract also empties the rows and
    // ends a freeze.
    if (market !== state.market) changeMarket(market);
    if (!isSameAccount(active, state.drawn)) {
      setFrozen(undefined);
      centre.dropChoice();
      state.wantsCentre = true;
    }
    state.drawn = active;
    // Without a position the quantity is 0, `pnlAt` gives undefined for every price, and the NaN
    // average is never used.
    const { quantity = 0, average = Number.NaN } = active?.context.position ?? {};
    const pnlAt = (price: number) =>
      quantity ? positionPnl(quantity, average, price, market?.contract) : undefined;
    centre.follow(market?.contract, domReferenceTick(market), Boolean(controls.rows().byVolume));
    dialog.classList.toggle('dom-replay', Boolean(active));
    content.classList.toggle('dom-order-entry', Boolean(active));
    content.classList.toggle('dom-in-position', Boolean(quantity));
    if (state.frozenAt === undefined) drawLive(pnlAt);
    else drawFrozen(pnlAt);
  }

  function drawLive(pnlAt: RowScene['pnlAt']): void {
    const { market } = state;
    const context = state.drawn?.context;
    // A replay runs on its own time; a live market uses the clock.
    const now = market?.replayTime ?? Date.now();
    const choice = controls.volume();
    const volume = ladderVolume(market, now, choice);
    const options = controls.rows();
    const byVolume = Boolean(options.byVolume);
    const lastTick = domLastTick(market);
    // Rows that would lose the last price go on with it.
    const followsLast = !byVolume && !options.indicator && lastTick !== undefined;
    // An aiming pointer keeps the same ticks under it, but only while the last price is in the
    // box. By volume, with an indicator or without a last price, aiming alone is enough.
    const isHeld = pointer.isAiming() && state.rows.length > 0 && (!followsLast || scroller.shows(lastTick));
    state.rows = domRows(market, now, {
      ...options,
      centerTick: centre.tick(),
      locked: centre.lockedTick() !== undefined,
      orders: context?.orders,
      profile: volume.profile,
      nativeBook: volume.nativeBook,
      nativeVolume: volume.nativeShown,
      heldTicks: isHeld ? state.rows.map(row => row.tick) : undefined,
    });
    state.scene = {
      context,
      pnlAt,
      byVolume,
      lockedTick: centre.lockedTick(),
      nativeVolume: volume.nativeShown,
    };
    table.take(state.rows, state.scene);
    notes.draw({
      market,
      now,
      volume,
      byVolume,
      automaticSession: choice.opening === undefined,
      hasRows: state.rows.length > 0,
      unavailable: context?.canPlace ? undefined : context?.unavailable,
    });
    drawLevels();
    // Held rows are not placed again, as that would move them from under the pointer.
    if (!isHeld) placeCentre(byVolume, Boolean(options.indicator));
    scroller.fill();
  }

  function placeCentre(byVolume: boolean, isFiltered: boolean): void {
    // The wish for the centre stays until `centerOn` succeeds, so a draw that cannot reach the row
    // yet leaves it to the next one.
    if (state.wantsCentre && !byVolume) state.wantsCentre = !scroller.centerOn(centre.tick());
    // Only a whole block of prices has a centre that must stay in its place.
    else scroller.keep(byVolume || isFiltered ? undefined : centre.tick());
  }

  /** Frozen rows still follow the last price, the P&L and what may be clicked. */
  function drawFrozen(pnlAt: RowScene['pnlAt']): void {
    const { canPlace = false, orders = [] } = state.drawn?.context ?? {};
    const lastTick = domLastTick(state.market);
    // An order that has left the account's list is missing here too, so its cross on a frozen row
    // is disabled.
    const cancellable = new Set(orders.filter(({ canCancel }) => canCancel).map(({ id }) => id));
    // Works on copies: `state.rows` stays as it was at the freeze, and each frozen draw starts
    // from it.
    const rows = state.rows.map(row => ({
      ...row,
      last: row.tick === lastTick,
      ownOrders: row.ownOrders.map(order => ({ ...order, canCancel: cancellable.has(order.id) })),
    }));
    // A scene exists here because `freeze` needs rows, and `drawLive` sets the scene along with
    // them.
    const { context } = state.scene!;
    table.take(rows, { ...state.scene!, pnlAt, context: context && { ...context, canPlace } });
    table.show();
  }

  function drawLevels(): void {
    notes.drawLevels(state.rows.find(row => row.price === state.selectedLevelPrice));
  }

  function changeMarket(market: MarketState | undefined): void {
    // The rows, the scene and the freeze go together, since a freeze without rows would leave
    // `drawFrozen` without a scene.
    Object.assign(state, { market, rows: [], selectedLevelPrice: undefined, wantsCentre: true });
    state.scene = undefined;
    setFrozen(undefined);
    centre.dropChoice();
    table.clear();
  }

  function setFrozen(time: number | undefined): void {
    state.frozenAt = time;
    notes.drawFreeze(time);
  }

  function freeze(): void {
    // Further scrolling keeps the time of the first freeze, and an empty ladder cannot be frozen.
    if (isOpen() && state.frozenAt === undefined && state.rows.length)
      setFrozen(state.market?.replayTime ?? Date.now());
  }

  function resume(): void {
    setFrozen(undefined);
    drawCentred();
  }

  function drawCentred(): void {
    // A frozen ladder does not ask for its centre when it is resized, so the rows being read stay
    // in view.
    state.wantsCentre ||= state.frozenAt === undefined;
    // A pointer that still aims would have the rows held and the centring skipped.
    pointer.forget();
    scroller.measure();
    draw();
  }

  function recenter(): void {
    centre.reset();
    drawCentred();
  }

  $('dom-freeze')!.addEventListener('click', () => {
    if (state.frozenAt !== undefined) {
      centre.dropChoice();
      return resume();
    }
    // Draws once more first, so that the freeze holds the latest rows.
    draw();
    freeze();
  });
  $('dom-center')!.addEventListener('click', () => {
    // Must come before `recenter`, because `drawCentred` asks for the centre only when nothing is
    // frozen.
    setFrozen(undefined);
    recenter();
  });
  pointer.follow(window);

  return {
    draw,
    recenter,
    /** The ladder stands in another place, where it has lost its scroll position: it starts live, at its centre. */
    moved: resume,
    /** A closed ladder keeps neither its rows nor the market. */
    closed(): void {
      // Without a drawn account or a market, the next opening starts like a first draw.
      state.drawn = undefined;
      changeMarket(undefined);
    },
    followPointer: pointer.follow,
  };
}
