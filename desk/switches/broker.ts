import type { FillPace } from '../broker/types';
import { switchGroup } from './group';

/** Lasting faults of the broker. Times are ms of the played time. */
export interface BrokerFaults extends FillPace {
  /** The REST lists and balances are this much behind the book; the orders by so much more. */
  listLag: number;
  orderLag: number;
  /** Each event of the user hub comes this much late, and by chance up to so much later. */
  eventDelay: number;
  eventSpread: number;
  /** Even events of one kind overtake each other. */
  shuffleEvents: boolean;
  repeatEvents: boolean;
  loseEvents: boolean;
  /** More requests about accounts and orders than this get HTTP 429; 0 for no limit. */
  requestsPerMinute: number;
}

const sound: BrokerFaults = {
  listLag: 0,
  orderLag: 0,
  eventDelay: 0,
  eventSpread: 40,
  shuffleEvents: false,
  repeatEvents: false,
  loseEvents: false,
  partialFills: 0,
  fillDelay: 0,
  requestsPerMinute: 0,
};

/** The switches of the broker. */
export const brokerSwitches = switchGroup({
  title: 'Broker',
  sound,
  labels: {
    listLag: 'Lists behind by ms',
    orderLag: 'Orders by ms more',
    eventDelay: 'Events late by ms',
    eventSpread: 'and by up to ms more',
    shuffleEvents: 'events in any order',
    repeatEvents: 'events twice',
    loseEvents: 'no events',
    partialFills: 'Contracts a fill (0: all)',
    fillDelay: 'Wait before a fill in ms',
    requestsPerMinute: 'Requests a minute (0: any)',
  },
  links: {
    '/broker': 'Accounts, what was sent, and a hand on the price',
    '/site/trade': 'Its trade page: loss limits, and the embedded panel',
  },
});
