import { relayGroupBroker } from '../../src/brokers/venue/group-broker';
import type { RelayDesk } from '../../src/brokers/venue/relay-desk';
import type { RelayBroker } from '../../src/brokers/venue/types';
import type { LiveMarketState } from '../../src/feeds/types';
import type { BiasReader } from '../../src/journal/outlook/types';
import { every } from '../../src/shell/worker-clock';
import { brokerOf } from '../../src/trading/accounts/account-key';
import type { StayingWarning } from '../../src/trading/dangers/dangers';
import { createLimitWatch } from '../../src/trading/risk/limits/limit-watch';
import { createRiskProfiles } from '../../src/trading/risk/limits/profiles';
import { toRelaySide } from '../../src/trading/sides';
import { type Group, openGroup } from '../group';
import type { openStrategy } from '../strategy';
import type { Told } from '../types';
import { orderName, type RelayWorld } from './world';

/** The contracts that a chart may show. What happens in the first is judged. */
export const contracts = { lead: 'MNQH6', next: 'MNQM6' };

const bias = { direction: 1, strength: 'strong', label: 'Haussier' };

/** The account of a key, as the relay knows it. */
export const accountOf = (key: string): string => key.split(':').at(-1)!;

/** What the windows at both relays have in common: the market, the limits and what the trader hears. */
export function openFrame({ world, storage, time }: RelayWorld) {
  const alarms: Told[] = [];
  const messages: Told[] = [];
  let lines = (): StayingWarning[] => [];
  const tell = (where: Told[], text: string) => void where.push({ time: time.now(), text });
  const market = { feedReady: true, feedConnected: true } as LiveMarketState;
  function follow(): void {
    const { name } = market.contract!;
    const { last: price } = time.as(time.outside, () => world.relayBrokers.ibkr.book.market.quote(name));
    const last = { price, time: Date.now() };
    Object.assign(market, { last, executionMark: last });
  }
  let shown: LiveMarketState;
  /** The chart goes to a contract. */
  function show(name: string): void {
    const contract = { id: name, name, tickSize: 0.25, tickValue: 0.5 } as typeof market.contract;
    market.contract = contract;
    shown = Object.assign(Object.create(market), { contract });
    follow();
  }
  show(contracts.lead);
  every(500, follow);
  const profiles = createRiskProfiles(storage, () => {});
  const watch = createLimitWatch({ profiles, dismissReview() {}, warn: (_, text) => tell(messages, text) });
  every(1000, watch.check);
  return {
    alarms,
    messages,
    market,
    /** The market as the page has it: another contract has another one, by which a group knows that it was left. */
    shown: () => shown,
    profiles,
    watch,
    show,
    alarm(text: string): void {
      const line = lines().find(line => line.text === text)?.key;
      alarms.push({ time: time.now(), text, line });
    },
    /** Takes what gives the lines that stay on the screen. */
    keep(warnings: typeof lines): typeof lines {
      lines = warnings;
      return warnings;
    },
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

/** A window's accounts at a relay. */
export interface RelayPage {
  frame: Frame;
  /** The account that is judged, and the one that may be linked to it. */
  keys: readonly string[];
  chart: { account: string };
  group: Group;
  broker: RelayBroker;
  strategy: ReturnType<typeof openStrategy>;
  warnings(): StayingWarning[];
  /** Gives the window the code that the relay shows now. */
  link(): void;
  /** It has that code. */
  isLinked(): boolean;
}

/** Links accounts of a relay, as `panel/brokers` does. */
export function linkRelayAccounts(
  { session }: RelayWorld,
  { shown, say }: Frame,
  broker: RelayBroker,
  keys: readonly string[],
): Group {
  const provider = brokerOf(keys[0]) === 'ibkr' ? 'IBKR' : 'Rithmic';
  const desk = { broker: () => broker, ibkr: () => broker } as unknown as RelayDesk;
  return openGroup({
    keys,
    say,
    accountOf,
    area: session,
    market: shown,
    broker: relayGroupBroker(desk, provider, shown),
    orderName: ({ side, quantity, type }) =>
      orderName(toRelaySide(side), quantity, type === 'market' ? 'MKT' : type === 'limit' ? 'LMT' : 'STP'),
  });
}
