import { createClock, type DeskClock } from './clock';
import { Faults } from './faults';
import { type Contracts, createContracts } from './market/contracts';
import { Tape } from './market/tape';
import { createTokens, type Tokens } from './vevozudu/tokens';

/** The simulated market and what every service of it needs. */
export interface ServiceWorld {
  tape: Tape;
  clock: DeskClock;
  faults: Faults;
  contracts: Contracts;
  tokens: Tokens;
}

/** What is played. */
export interface WorldOptions {
  /** The moment to play, as a New York wall clock text such as "2026-03-06T09:25". */
  at?: string;
  speed?: number;
  /** Another seed is another market. */
  seed?: number;
  /** How long a session token holds, in minutes of the played time. */
  tokenMinutes?: number;
}

/** Makes a world in which everything works. */
export function createWorld({ seed, tokenMinutes = 20, ...moment }: WorldOptions = {}): ServiceWorld {
  const clock = createClock(moment);
  const faults = new Faults();
  const tokens = createTokens(clock, tokenMinutes);
  faults.onAction(action => action === 'expire' && tokens.endAll());
  return { tape: new Tape(seed), clock, faults, contracts: createContracts(clock.now(), seed), tokens };
}
