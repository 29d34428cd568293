import type { ChartDraft, ChartVenue, LineDrag, OrderBoard, Placement } from './types';

/** A drag under way and the price that it has reached. */
export interface HeldLine {
  readonly drag: LineDrag;
  price: number;
}

/** What the state needs of the page. */
export interface OrderStateContext {
  venue(): ChartVenue | undefined;
  requestChart(): void;
  say(text: string): void;
  visualBracket(): boolean;
  closeMenu(): void;
  hideConfirmationBar(): void;
}

/** What the trader is doing with orders on the chart. */
export interface OrderState extends OrderBoard {
  held(): HeldLine | undefined;
  /** Takes a line in hand; nothing while another is held. */
  hold(drag: LineDrag): HeldLine | undefined;
  /** Grows with every clearing: who has waited sees whether it is still wanted. */
  generation(): number;
  /** Drops all that was begun for another venue, account or contract; true when nothing had to go. */
  keepToScope(): boolean;
  /** Sends the draft where it came from. */
  confirm(event: Event): void;
}

/** One draft, one placement and one drag, all tied to the venue and the scope in which they began. */
export function createOrderState(context: OrderStateContext): OrderState {
  let work: { draft?: ChartDraft; placement?: Placement; held?: HeldLine } = {};
  let owner: { venue?: ChartVenue; scope?: unknown } = {};
  let generation = 0;

  function change(next: typeof work): void {
    work = { ...work, ...next };
    context.requestChart();
  }

  function dropAll(): void {
    generation++;
    change({ draft: undefined, placement: undefined, held: undefined });
    context.closeMenu();
    context.say('');
  }

  function clearReplayChartOrder(): void {
    dropAll();
    context.hideConfirmationBar();
  }

  function keepToScope(): boolean {
    const venue = context.venue();
    const scope = venue?.scope();
    if (venue === owner.venue && scope === owner.scope) return true;
    owner = { venue, scope };
    dropAll();
    return false;
  }

  return {
    draft: () => work.draft,
    placement: () => work.placement,
    held: () => work.held,
    generation: () => generation,
    say: context.say,
    visualBracket: context.visualBracket,
    clearReplayChartOrder,
    keepToScope,

    stage(draft) {
      if (!Number.isFinite(draft.price)) return;
      keepToScope();
      context.hideConfirmationBar();
      change({ draft });
    },

    confirm(event) {
      const { draft } = work;
      if (!keepToScope() || !draft?.confirm.enabled) return;
      // Gone before it leaves: a second click finds nothing to send.
      if (!draft.staysUntilCleared) clearReplayChartOrder();
      draft.send(event);
    },

    arm(placement) {
      keepToScope();
      change({ placement });
    },

    hold(drag) {
      if (work.held) return undefined;
      change({ held: { drag, price: drag.price } });
      return work.held;
    },

    endReplayOrderDrag() {
      if (work.held) change({ held: undefined });
    },
  };
}
