import type { ChartVenue, VenueId } from './types';

const routeOrder: readonly VenueId[] = ['replay', 'group', 'rithmic', 'ibkr', 'zirivez'];

/** The destinations of the chart's orders. */
export interface Venues {
  readonly all: readonly ChartVenue[];
  add(venue: ChartVenue): void;
  /** The one that has the chart now. */
  active(): ChartVenue | undefined;
  /** The one of the chart's own account, also while a group stands before it. */
  account(): ChartVenue | undefined;
}

/** An empty register. While a replay is shown no live venue is ever answered, whatever it says of itself. */
export function createVenues(replaying: () => boolean): Venues {
  const all: ChartVenue[] = [];
  const isActive = (venue: ChartVenue) => (venue.id === 'replay') === replaying() && venue.active();
  return {
    all,
    add(venue) {
      if (all.some(({ id }) => id === venue.id)) throw new Error(`Chart venue ${venue.id} is there already`);
      all.push(venue);
      all.sort((first, second) => routeOrder.indexOf(first.id) - routeOrder.indexOf(second.id));
    },
    active: () => all.find(isActive),
    account: () => all.find(venue => venue.id !== 'group' && isActive(venue)),
  };
}
