import type { ChartVenue, VenueId } from './types';

const routeOrder: readonly VenueId[] = ['replay', 'group', 'rithmic', 'ibkr', 'zirivez'];

/** An empty register. While a replay is shown no live venue is ever answered, whatever it says of itself. */
export function createVenues(replaying: () => boolean) {
  const all: ChartVenue[] = [];
  const isActive = (venue: ChartVenue) => (venue.id === 'replay') === replaying() && venue.active();
  return {
    all: all as readonly ChartVenue[],
    add(venue: ChartVenue): void {
      if (all.some(({ id }) => id === venue.id)) throw new Error(`Chart venue ${venue.id} is there already`);
      all.push(venue);
      all.sort((first, second) => routeOrder.indexOf(first.id) - routeOrder.indexOf(second.id));
    },
    /** The one that has the chart now. */
    active: () => all.find(isActive),
    /** The one of the chart's own account, also while a group stands before it. */
    account: () => all.find(venue => venue.id !== 'group' && isActive(venue)),
  };
}

/** The destinations of the chart's orders. */
export type Venues = ReturnType<typeof createVenues>;
