/*
 * Builds one relay market from the tape, clock and contracts and hands that same object to the
 * IBKR and the Rithmic broker, so both work from one source of prices.
 */
import type { SteeredTape } from '../../broker/steered-tape';
import type { DeskClock } from '../../clock';
import type { Faults } from '../../faults';
import type { Contracts } from '../../market/contracts';
import { createIbkrBroker } from './ibkr';
import { createRelayMarket } from './market';
import { createRithmicBroker } from './rithmic';

/** The brokers behind the relays. They outlive every restart of a relay. */
export function createRelayBrokers(
  tape: SteeredTape,
  clock: DeskClock,
  faults: Faults,
  contracts: Contracts,
) {
  const market = createRelayMarket(tape, clock, contracts);
  return { ibkr: createIbkrBroker(market, faults), rithmic: createRithmicBroker(market, faults) };
}

export type RelayBrokers = ReturnType<typeof createRelayBrokers>;
