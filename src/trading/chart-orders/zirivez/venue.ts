/*
 * Builds the object through which the chart shows and handles a VevozudU account: its position,
 * lines, menu and target buttons. Most answers start from the controller's current view, read anew
 * at each call and dropped when it is about another contract than the chart's. Lines come from two
 * sources, the broker's orders and the levels that this page watches, and are joined into one
 * list. Painting keeps the disarm button and the status text in step with that same view.
 */
import { $ } from '../../../shell/lookup';
import { paintHidden, paintText } from '../../../shell/paint';
import { positionPnl } from '../../open-pnl';
import { exitSide, remainingSize } from '../../zirivez/records';
import type { BrokerView } from '../../zirivez/types';
import { cancelTexts, exitOf } from '../rows/exit-estimate';
import type { ChartPosition, ChartVenue, OrderLevel } from '../types';
import type { ZirivezVenueContext } from './context';
import { localTargetDrag, zirivezOrderDrag } from './drags';
import { heldOf, localTargetLine, zirivezOrderLine } from './order-lines';
import { createTargetPress, grabPositionTarget, positionTargetButton } from './position-targets';
import { routeZirivezOrder } from './route';

/**
 * A view may still carry its position once `positionClosed` is set, so the flag wins over the
 * data.
 */
const openPosition = (view: BrokerView | undefined) => (view?.positionClosed ? undefined : view?.position);
/**
 * Both must hold: when the request is no longer pending, the local levels can be cleared again.
 */
const isExiting = (view: BrokerView) => view.localExitRequested && view.pending;

function orderLines(context: ZirivezVenueContext, view: BrokerView): OrderLevel[] {
  const { orders = [], stale, canSend, contract } = view;
  // A stale view keeps its order lines, but without exit estimate or drag, and with cancelling
  // disabled.
  const position = stale ? undefined : openPosition(view);
  return orders.flatMap(order => {
    const line = zirivezOrderLine(order);
    if (!line) return [];
    const drag = stale ? undefined : zirivezOrderDrag(context, view, order);
    // An order on the other side would add to the position, so it has no exit to estimate.
    const closes = position && order.side === exitSide(position);
    return {
      ...line,
      drag: drag && (() => drag),
      exit: closes ? exitOf(heldOf(position), remainingSize(order), contract, order.type === 4) : undefined,
      cancel: {
        ...cancelTexts(`#${order.id}`, line.price),
        enabled: canSend && !stale,
        run: event => context.cancelOrder(order, event),
      },
    };
  });
}

/**
 * Staleness and `canSend` aren't asked here, unlike for broker orders: clearing a local level goes
 * through `clearLocalTargets`, not through an order's cancellation.
 */
function localLines(context: ZirivezVenueContext, view: BrokerView): OrderLevel[] {
  const position = openPosition(view);
  return (['TP1', 'SL1'] as const).flatMap(tag => {
    const price = view.localTargets?.[tag];
    // A level without an open position has nothing to close, so it gets no line.
    if (!position || price === undefined) return [];
    const line = localTargetLine(tag, price, position, view.contract);
    const drag = localTargetDrag(context, view, tag, price);
    return {
      ...line,
      drag: drag && (() => drag),
      cancel: {
        ...cancelTexts(line.label, price),
        enabled: !isExiting(view),
        run() {
          // Touches the board's placement just when it is for this tag; a placement of the other
          // one stays armed.
          if (context.board.placement()?.tag === tag) context.board.arm();
          context.controller()?.clearLocalTargets(tag);
        },
      },
    };
  });
}

function chartPosition(view: BrokerView | undefined, last: number | undefined): ChartPosition | undefined {
  const position = openPosition(view);
  if (!view || !position) return undefined;
  const { contract, stale, closing, canClose } = view;
  const { quantity, average } = heldOf(position);
  // With stale data the position is still shown, but without a result.
  const openNet = stale ? undefined : positionPnl(quantity, average, last, contract);
  return { source: 'zirivez', quantity, average, openNet, closing, canClose };
}

/**
 * A triggered level is reported first, even when the data is stale. `feedReady` falls back to
 * false, so a missing market reads as waiting.
 */
function localStatus({ localExitRequested, stale }: BrokerView, feedReady = false): string {
  if (localExitRequested) return 'Niveau local déclenché. Vérifie l’état de la fermeture.';
  return feedReady && !stale
    ? 'TP/SL locaux armés tant que l’extension reste ouverte et connectée.'
    : 'TP/SL locaux en attente de reconnexion.';
}

/** The chart's orders on a VevozudU account. It is the last venue asked, so it also answers "no account". */
export function createZirivezVenue(context: ZirivezVenueContext): ChartVenue {
  // Both elements must be in the page before the venue is created: the `!` checks nothing at run
  // time.
  const disarm = $('entry-clear-local-targets')!;
  const status = $('entry-local-targets-status')!;
  const press = createTargetPress(context);
  disarm.addEventListener('click', () => context.controller()?.clearLocalTargets());

  /** The account's view, as long as it is about the contract on the chart. */
  function currentView(): BrokerView | undefined {
    const view = context.controller()?.get();
    // With neither a view nor a chart contract both sides are undefined and match, which still
    // returns undefined.
    return view?.contract.id === context.market()?.contract?.id ? view : undefined;
  }

  return {
    id: 'zirivez',
    active: () => true,
    // Changes with the account or the contract. A missing part becomes text, as in "undefined
    // undefined" when there is neither.
    scope: () => `${context.controller()?.accountId} ${context.market()?.contract?.id}`,
    route: order => routeZirivezOrder(context, order),
    position: last => chartPosition(currentView(), last),
    holdsElsewhere() {
      const shown = context.market()?.contract?.id;
      // Reads the controller directly: `currentView` would give nothing while the view is about
      // another contract, and the positions elsewhere would be missed.
      const held = context.controller()?.get()?.accountPositions ?? [];
      return held.some(({ contractId, size }) => size > 0 && contractId !== shown);
    },
    close: context.closePosition,
    primeClose: () => context.controller()?.primeClose(),

    menu() {
      const [view, market] = [currentView(), context.market()];
      if (!view?.canSend) return undefined;
      // The same source test as in `prepareEntry`, so the menu doesn't offer a chart bracket that
      // the route would leave out.
      const ownBrackets = context.protectionSource(view.account.id) !== 'platform';
      const last = (market?.last ?? market?.historyQuote)?.price;
      return { family: 'zirivez', last, visualBracket: ownBrackets, oco: ownBrackets };
    },

    levels() {
      const view = currentView();
      return view ? [...orderLines(context, view), ...localLines(context, view)] : [];
    },

    grab(at, placement) {
      const view = currentView();
      return view && placement.for === 'entry'
        ? grabPositionTarget(context, view, placement.tag, at)
        : undefined;
    },

    positionTargets() {
      const view = currentView();
      // The buttons' looks are bound to this view, while a press reads the controller again.
      return view && { button: tag => positionTargetButton(view, tag), press };
    },

    lossLevels: (_moment, preview) => (currentView() ? context.lossLevels(preview) : []),

    paint(_moment, active) {
      const view = active ? currentView() : undefined;
      // Levels that outlive their position don't count as armed, so both elements are hidden then.
      const isArmed = view && openPosition(view) && Object.keys(view.localTargets ?? {}).length > 0;
      paintHidden(disarm, !isArmed);
      paintHidden(status, !isArmed);
      if (!isArmed) return;
      // Follows the rule of the local lines' own cancel: no disarming while the close is pending.
      disarm.toggleAttribute('disabled', isExiting(view));
      paintText(status, localStatus(view, context.market()?.feedReady));
    },
  };
}
