import { RelayError } from '../../feeds/relays/relay-error';

/** The brokers whose relays the desktop connector starts. */
export type RelayProvider = 'ibkr' | 'rithmic';

/** A running relay as the connector hands it over. */
export interface RelaySession {
  provider: RelayProvider;
  port: number;
  /** The code that every request to the relay carries. */
  code: string;
}

const shortestCode = 16;
const ports: Readonly<Record<RelayProvider, [first: number, last: number]>> = {
  ibkr: [8765, 8765],
  rithmic: [8766, 8775],
};

/** Makes sure that an answer of the connector is a relay of a provider. */
export function validateRelaySession<Reply extends object>(
  reply: Reply,
  provider: RelayProvider,
): Reply & RelaySession {
  const { provider: told, port, code } = reply as Partial<Record<keyof RelaySession, unknown>>;
  const [first, last] = ports[provider];
  const isSound =
    told === provider &&
    Number.isInteger(port) &&
    (port as number) >= first &&
    (port as number) <= last &&
    typeof code === 'string' &&
    code.length >= shortestCode;
  if (!isSound) throw new RelayError('Session active du relais invalide.');
  return reply as Reply & RelaySession;
}
