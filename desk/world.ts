import { SteeredTape } from './broker/steered-tape';
import { createClock, type DeskClock } from './clock';
import { createFaults, type Faults } from './faults';
import { type Contracts, createContracts } from './market/contracts';
import type { Tape } from './market/tape';
import { createPress, type Press } from './press/press';
import { createRelayBrokers, type RelayBrokers } from './relays/trading/brokers';
import { type Broker, createBroker } from './vevozudu/broker';
import { createTokens, type Tokens } from './vevozudu/tokens';

/** The simulated market and what every service of it needs. */
export interface ServiceWorld {
  tape: Tape;
  clock: DeskClock;
  faults: Faults;
  contracts: Contracts;
  tokens: Tokens;
  broker: Broker;
  relayBrokers: RelayBrokers;
  press: Press;
}

/** What is played. */
export interface WorldOptions {
  /** The moment to play, as a New York wall clock text such as "2026-03-06T09:25". */
  at?: string;
  speed?: number;
  /** Another seed is another market. */
  seed?: number;
  /** The market has the made-up edge of `market/scene.ts`. */
  scene?: boolean;
  /** The press has stories of its own; so it has unless told otherwise. Without them it tells only what it is given. */
  news?: boolean;
  /** How long a session token holds, in minutes of the played time. */
  tokenMinutes?: number;
  /** The tape of an earlier world, for tests that make many: its years of days take a while. */
  tape?: SteeredTape;
}

/** Makes a world in which everything works. */
export function createWorld({
  seed,
  scene,
  news = true,
  tokenMinutes = 24 * 60,
  tape: known,
  ...moment
}: WorldOptions = {}): ServiceWorld & { tape: SteeredTape } {
  const clock = createClock(moment);
  const faults = createFaults();
  const tokens = createTokens(clock, tokenMinutes);
  faults.onAction(action => action === 'expire' && tokens.endAll());
  const tape = known ?? new SteeredTape(seed, { hasHoles: () => faults.market.holes, scene });
  const contracts = createContracts(() => clock.now(), seed);
  return {
    tape,
    clock,
    faults,
    contracts,
    tokens,
    broker: createBroker(tape, clock, faults, contracts),
    press: createPress(clock, faults, news),
    relayBrokers: createRelayBrokers(tape, clock, faults, contracts),
  };
}
