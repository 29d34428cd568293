/*
 * Turns the active venue's levels and the trader's draft into the marks and rows on the chart. A
 * pass begins with `render`, which gathers the levels, drops what has lost its line, puts a held
 * line at the pointer and leaves the result in `shown`. The layer reads only `shown` and the
 * state, so `render` must run before `plan` and `after`, or they draw the previous pass. Menu,
 * drags, buttons and drawing share one `OrderState`, which holds the draft, the armed placement
 * and the held line.
 */
import type { ChartMoment } from '../../chart/chart-input';
import type { ChartView } from '../../chart/chart-view';
import type { ChartLayer, LevelMark } from '../../chart/types';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import type { OneClose } from '../desk/one-close';
import { oldPriceText } from '../open-pnl';
import { directionOf } from '../sides';
import { createOrderDrags } from './drag';
import { entryBracketLines } from './entry-bracket';
import { orderMarks, positionLevel, withHeldLine } from './lines';
import { setupReplayContextMenu } from './menu/context-menu';
import { onLongPress } from './menu/long-press';
import { createPlacingScale } from './placing-scale';
import { createPositionLine } from './position-line';
import { createOrderRows } from './rows/rows';
import { createOrderState, type OrderState } from './state';
import { setupTargetButtons } from './target-buttons';
import type { ChartOrder, ChartVenue, OrderLevel, OrderPreview } from './types';
import { createVenues } from './venues';

/** What the chart's orders need of the panel. */
export interface ChartOrdersContext {
  view: ChartView;
  replaying(): boolean;
  requestChart(): void;
  hideConfirmationBar(): void;
  closing: Pick<OneClose, 'busy' | 'onChange'>;
  /** The order under the pointer in the ladder. */
  ladderPreview(): OrderPreview | undefined;
}

/**
 * Shared by all passes that find nothing: `shown` is replaced as a whole, and pushing into these
 * arrays would leak levels into later passes.
 */
const nothingShown: { levels: OrderLevel[]; marks: LevelMark[]; average?: number } = {
  levels: [],
  marks: [],
};

/** A draft or a drag whose line has gone, by a fill or a cancel, has nothing left to move. */
function dropOrphans(state: OrderState, levels: readonly OrderLevel[]): void {
  // An undefined id doesn't count as gone: a new level being placed has no stored line yet, and a
  // draft without `moves` moves none.
  const isGone = (id: string | undefined) => id !== undefined && !levels.some(level => level.id === id);
  if (isGone(state.held()?.drag.lineId)) state.endReplayOrderDrag();
  if (isGone(state.draft()?.moves)) state.clearReplayChartOrder();
}

/**
 * `movableAt` is undefined when no order line can be dragged. All classes are set on each call, so
 * those of an earlier state go off again.
 */
function paintCanvasClasses(canvas: HTMLElement, state: OrderState, movableAt: ChartVenue | undefined): void {
  const armed = state.placement()?.for;
  const id = movableAt?.id;
  const classes = {
    'replay-pending-order': id === 'replay',
    'zirivez-pending-order': id === 'zirivez',
    'ibkr-pending-order': id === 'ibkr' || id === 'rithmic',
    'replay-target-ready': armed === 'replay',
    'entry-target-ready': armed === 'entry' || armed === 'ibkr',
    'replay-order-dragging': state.held() !== undefined,
  };
  for (const [name, isOn] of Object.entries(classes)) canvas.classList.toggle(name, isOn);
}

/** Puts menu, drafts, lines, drags and the position line together over one register of venues. */
export function createChartOrders(context: ChartOrdersContext) {
  const { view, requestChart, closing } = context;
  const canvas = $<HTMLCanvasElement>('live-chart')!;
  const status = $('replay-chart-order-status')!;
  const close = $('replay-position-close')!;
  const showsLosses = $<HTMLInputElement>('chart-risk-levels')!;
  const venues = createVenues(context.replaying);
  const positionLine = createPositionLine();
  const menu = setupReplayContextMenu({
    canvas,
    // `state` is declared further down, because it needs `menu.close`. The arrow reads it only
    // once the trader chooses, when it exists.
    onChoose: order => state.keepToScope() && prepareReplayChartOrder(order),
    onPreviewChange: requestChart,
  });
  const state: OrderState = createOrderState({
    venue: venues.active,
    requestChart,
    say: text => paintText(status, text),
    visualBracket: () => $<HTMLInputElement>('chart-order-visual-bracket')!.checked,
    closeMenu: menu.close,
    hideConfirmationBar: context.hideConfirmationBar,
  });
  closing.onChange(() => {
    // The close control doesn't wait for the next pass.
    positionLine.setPositionCloseBusy(closing.busy());
    requestChart();
  });
  const drags = createOrderDrags({ canvas, view, state, venues, requestChart });
  const renderRows = createOrderRows(view, drags.dragByGrip);
  const placingScale = createPlacingScale();
  const renderTargetButtons = setupTargetButtons(state, () => venues.account()?.positionTargets?.());
  /** What the last pass found. */
  let shown = nothingShown;

  // `orderActive` is asked before routing and also handed on, so the venue can ask again later.
  // Without an active venue the order goes nowhere.
  function prepareReplayChartOrder(order: ChartOrder, orderActive = () => true): void {
    if (orderActive()) venues.active()?.route(order, orderActive);
  }

  // A draft wins over the menu, and the menu over the ladder, which counts only without a
  // position. The default goes by the last pass.
  function orderPreview(hasPosition = shown.average !== undefined): OrderPreview | undefined {
    return state.draft()?.preview ?? menu.preview() ?? (hasPosition ? undefined : context.ladderPreview());
  }

  /** The trading stage of the chart pass. */
  function render(moment: ChartMoment): void {
    // Emptied first: if a step below throws, the layer draws nothing instead of outdated lines.
    shown = nothingShown;
    state.keepToScope();
    const [venue, account] = [venues.active(), venues.account()];
    const last = moment.last?.price;
    const position = venue?.position(last);
    const contract = moment.market?.contract?.name;
    positionLine.renderReplayPositionLine(position, {
      last,
      closing: closing.busy(),
      oldPrice: oldPriceText(moment.market, moment.last),
      live: context.replaying() ? undefined : { contract, elsewhere: account?.holdsElsewhere?.() },
    });

    const bracket = state.draft()?.bracket;
    const stored = [...(venue?.levels() ?? []), ...(bracket ? entryBracketLines(state, bracket) : [])];
    // A venue may bring its own position line; this one only fills the gap, and is empty for a
    // flat position. `stored` is a new array, so the push leaves the venue's list alone.
    if (!stored.some(({ role }) => role === 'position')) stored.push(...positionLevel(position));
    // Must come before the held line and the draft are read below, or a line that was just filled
    // or cancelled would be drawn once more.
    dropOrphans(state, stored);
    // A line in hand goes before one that is merely aimed at. The last visible close keeps the
    // scale in place for a line that isn't stored yet.
    const levels = withHeldLine(stored, state.held() ?? drags.aimed(), view.visibleBars.at(-1)?.c);
    const draft = state.draft();
    // The position is passed explicitly, since `shown` is empty at this point: the default would
    // let the ladder's order in beside an open position.
    const preview = orderPreview(Boolean(position?.quantity));
    const losses =
      (showsLosses.checked && guard('loss levels', () => account?.lossLevels?.(moment, preview))) || [];
    const average = position?.quantity ? position.average : undefined;
    shown = { levels, marks: orderMarks(levels, draft, losses), average };

    const placement = state.placement();
    const entry = placement?.for === 'entry' ? bracket?.order.side : undefined;
    const size = entry ? directionOf(entry) : account?.position(last)?.quantity;
    // Only the sign of `size` matters for `isBelow`. Long 2 with a tag in SL gives true === true,
    // so below; long with TP, or short with SL, gives false. Without a size the side stays
    // undefined.
    placingScale.follow({
      plot: view.plot,
      last,
      placement,
      isBelow: size ? size > 0 === placement?.tag.startsWith('SL') : undefined,
      held: state.held(),
    });

    renderTargetButtons();
    paintCanvasClasses(
      canvas,
      state,
      levels.some(({ drag, role }) => drag && role === 'order') ? account : undefined,
    );
    // Venues out of use are called too, with false as the second argument.
    for (const each of venues.all)
      guard(`venue ${each.id}`, () => each.paint?.(moment, each === venue || each === account));
  }

  const layer: ChartLayer = {
    id: 'orders',
    order: 60,
    plan: () => ({ marks: shown.marks, ...placingScale.plan() }),
    after: layout => (layout ? renderRows(shown.levels, state.draft()) : renderRows([])),
  };

  function openMenu(event: MouseEvent): void {
    const price = view.chartPriceAt(event);
    // Compared with undefined because 0 is a price, too. Without an offer the function returns
    // before `preventDefault`, and the browser's own menu opens.
    const offer = price !== undefined && venues.active()?.menu(price);
    if (!offer) return;
    event.preventDefault();
    state.keepToScope();
    // `orderPreview` puts a draft before the menu, so one left here would hide what the menu
    // previews.
    state.clearReplayChartOrder();
    menu.open(event, price, offer);
  }

  canvas.addEventListener('contextmenu', openMenu);
  // A finger at rest may be holding a line or moving the price cursor; neither should call the
  // menu.
  onLongPress(canvas, press => !state.held() && !view.priceCursorEnabled && openMenu(press));
  $('replay-line-buy')!.addEventListener('click', state.confirm);
  $('replay-line-cancel')!.addEventListener('click', state.clearReplayChartOrder);
  close.addEventListener('click', event => {
    // The line on screen was drawn for the scope of the last pass.
    if (state.keepToScope() && !closing.busy()) venues.active()?.close(event);
  });
  // Both come before a click, one for the pointer and one for the keyboard, and let a venue
  // prepare the close if it has `primeClose`.
  for (const type of ['pointerenter', 'focus'])
    close.addEventListener(type, () => !closing.busy() && venues.active()?.primeClose?.());

  return {
    state,
    venues,
    layer,
    tool: drags.tool,
    render,
    prepareReplayChartOrder,
    orderPreview,
    /** The average entry of the position on the chart. */
    averageEntry: () => shown.average,
    /** Something is drafted, armed, held or open. */
    isAtWork: () => Boolean(state.draft() || state.placement() || state.held()) || menu.isOpen(),
    /** A draft stays only when the trader has worked on its levels. */
    directSendingOn(): void {
      const draft = state.draft();
      if (draft?.bracket?.explicit || draft?.bracket?.changed) {
        const text = draft.bracket.order.requireOco ? 'Envoyer OCO' : 'Envoyer l’ordre';
        // Staged as a copy: the levels and the other fields of `confirm` stay, and only the
        // button's text changes.
        state.stage({ ...draft, confirm: { ...draft.confirm, text } });
      } else state.clearReplayChartOrder();
    },
  };
}
