import { ibkrRelayCode } from '../../../feeds/relays/relay-http';
import type { IbkrNewsConnection } from './connection';

interface Relay {
  /** Has the relay started and linked. */
  ensure(): Promise<void> | undefined;
  update(code: string): Promise<void> | undefined;
  /** Has it subscribe every provider, and tells how that went. */
  connect(): Promise<IbkrNewsConnection>;
}

/** Connects every news feed of the TWS session; a relay too old for that is updated once. */
export async function connectAllIbkrNews({ ensure, update, connect }: Relay): Promise<IbkrNewsConnection> {
  if (!(await ibkrRelayCode())) await ensure();
  const code = await ibkrRelayCode();
  if (!code) throw new Error('Connecte TWS dans Comptes IBKR.');
  const first = await connect();
  if (!first.connected)
    throw new Error(first.message || 'Vérifie la connexion et le port TWS dans Comptes IBKR.');
  if (first.compatible) return first;
  await update(code);
  const second = await connect();
  if (second.connected && second.compatible) return second;
  // The message of a connected relay counts its headlines: it would read as a success.
  throw new Error((!second.connected && second.message) || 'Vérifie la connexion au relais IBKR mis à jour.');
}
