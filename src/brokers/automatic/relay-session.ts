import { RelayError } from '../../feeds/relays/relay-error';
import { ibkrPorts } from '../../feeds/relays/relay-http';
import { isRithmicPort, type RelayAccess } from '../rithmic/relay';

/** The brokers whose relays the desktop connector starts. */
export type RelayProvider = 'ibkr' | 'rithmic';

/** A running relay as the connector hands it over. */
export interface RelaySession extends RelayAccess {
  provider: RelayProvider;
}

const shortestCode = 16;

/** Makes sure that an answer of the connector is a relay of a provider. */
export function validateRelaySession<Reply extends object>(
  reply: Reply,
  provider: RelayProvider,
): Reply & RelaySession {
  const { provider: told, port, code } = reply as Partial<Record<keyof RelaySession, unknown>>;
  const isOwnPort = provider === 'ibkr' ? port === ibkrPorts.main : isRithmicPort(port);
  if (told !== provider || !isOwnPort || typeof code !== 'string' || code.length < shortestCode)
    throw new RelayError('Session active du relais invalide.');
  return reply as Reply & RelaySession;
}
