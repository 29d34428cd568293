import type { RelayBroker } from '../../src/brokers/venue/types';
import type { LiveMarketState } from '../../src/feeds/types';
import type { BiasReader } from '../../src/journal/outlook/types';
import { every } from '../../src/shell/worker-clock';
import { createLimitWatch } from '../../src/trading/risk/limits/limit-watch';
import { createRiskProfiles } from '../../src/trading/risk/limits/profiles';
import type { StayingWarning } from '../../src/trading/zirivez/types';
import type { openStrategy } from '../strategy';
import type { Told } from '../types';
import type { RelayWorld } from './world';

const bias = { direction: 1, strength: 'strong', label: 'Haussier' };

/** What the windows at both relays have in common: the market, the limits and what the trader hears. */
export function openFrame({ world, storage, time }: RelayWorld) {
  const alarms: Told[] = [];
  const messages: Told[] = [];
  const tell = (where: Told[], text: string) => void where.push({ time: time.now(), text });
  const market = { feedReady: true, feedConnected: true } as LiveMarketState;
  function follow(): void {
    const last = { price: time.as(time.outside, () => world.broker.price()), time: Date.now() };
    Object.assign(market, { last, executionMark: last });
  }
  market.contract = {
    id: world.broker.mnq,
    name: 'MNQH6',
    tickSize: 0.25,
    tickValue: 0.5,
  } as typeof market.contract;
  follow();
  every(500, follow);
  const profiles = createRiskProfiles(storage, () => {});
  const watch = createLimitWatch({ profiles, dismissReview() {}, warn: (_, text) => tell(alarms, text) });
  every(1000, watch.check);
  return {
    ...{ alarms, messages, market, profiles, watch },
    alarm: (text: string) => tell(alarms, text),
    say: (text: string) => tell(messages, text),
    orderMarket: () => ({
      price: market.last?.price,
      source: () => undefined,
      bias: () => (() => bias) as BiasReader,
    }),
  };
}

/** The market, the limits and what the trader hears. */
export type Frame = ReturnType<typeof openFrame>;

/** A window's account at a relay. */
export interface RelayPage {
  frame: Frame;
  key: string;
  broker: RelayBroker;
  strategy: ReturnType<typeof openStrategy>;
  warnings(): StayingWarning[];
  /** Gives the window the code that the relay shows now. */
  link(): void;
}
