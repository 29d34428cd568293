import { type FinvizEvent, type FinvizEventKind, finvizEventKinds } from '../events/event';
import type { FinvizEventSnapshot } from '../events/load';

/** The events that the chart of one contract may show. */
export interface FinvizOverlay {
  snapshot?: FinvizEventSnapshot;
  /** The stock; absent for the whole Nasdaq-100. */
  symbol?: string;
  events: readonly FinvizEvent[];
  visibleKinds: readonly FinvizEventKind[];
}

/** What the trader chose to see. */
export interface EventChoice {
  allows(event: Pick<FinvizEvent, 'symbol' | 'kind'>): boolean;
  /** The companies chosen for a kind; undefined while all are. */
  selection(kind: FinvizEventKind): readonly string[] | undefined;
}

/** Chooses the events for the chart; the same record until something changes. */
export function createOverlayReader(choice: EventChoice) {
  let known: FinvizOverlay | undefined;
  return {
    readFinvizOverlay(snapshot: FinvizEventSnapshot | undefined, symbol?: string): FinvizOverlay {
      if (known && known.snapshot === snapshot && known.symbol === symbol) return known;
      const isVisible = (kind: FinvizEventKind) =>
        symbol ? choice.allows({ symbol, kind }) : choice.selection(kind)?.length !== 0;
      const events = snapshot?.events.filter(
        event => (!symbol || event.symbol === symbol) && choice.allows(event),
      );
      known = { snapshot, symbol, events: events ?? [], visibleKinds: finvizEventKinds.filter(isVisible) };
      return known;
    },
    /** The trader chose anew. */
    forget() {
      known = undefined;
    },
  };
}
