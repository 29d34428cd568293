import { failureOf, isRefusedCode, RelayError } from '../../feeds/relays/relay-error';
import { askRelay, errorText, type RelayCall, readRecord } from '../../feeds/relays/relay-http';
import { pause } from '../../shell/abortable';
import { isTimeout, messageOf } from '../../shell/net/failures';
import type { ConnectorMessage, ConnectorReply } from '../connector';

/** The port of the read-only cTrader relay. */
export const ctraderRelayPort = 8786;

const timeLimit = 25_000;
/** How long in ms the trader has to authorise the account, and how often the connector is asked meanwhile. */
const authorisation = { limit: 300_000, every: 1800 };

/** Whether a value can be the code of the relay. */
export const isCTraderCode = (code: unknown): code is string =>
  typeof code === 'string' && /^[\w-]{24,128}$/.test(code);

/** Asks the relay; the fields of its answer are unchecked. */
export async function askCTrader(
  call: Pick<RelayCall, 'path' | 'query' | 'code'>,
  cancel: AbortSignal,
): Promise<Record<string, unknown>> {
  const signal = AbortSignal.any([cancel, AbortSignal.timeout(timeLimit)]);
  const answer = await askRelay({ ...call, port: ctraderRelayPort, signal }).catch(cause => {
    signal.throwIfAborted();
    const text = 'Relais cTrader inaccessible. Vérifie que la fenêtre du relais est encore ouverte.';
    throw new RelayError(text, { unreachable: true }, cause);
  });
  const record = await readRecord<Record<string, unknown>>(answer);
  signal.throwIfAborted();
  const { ok, status } = answer;
  if (!ok) throw new RelayError(errorText(record) ?? `Relais cTrader · HTTP ${status}.`, { status });
  if (!record) throw new RelayError('Le relais cTrader a transmis une réponse invalide.');
  return record;
}

/** Has the desktop connector start the relay and waits for its code; `waiting` is told once that it takes a while. */
export async function codeFromConnector(
  message: (request: ConnectorMessage) => Promise<ConnectorReply>,
  signal: AbortSignal,
  waiting: () => void,
): Promise<string> {
  const started = Date.now();
  let reply = await message({ action: 'connect-ctrader' });
  const says = (flag: string) => reply.provider === 'ctrader' && reply[flag] === true;
  signal.throwIfAborted();
  if (says('pending')) waiting();
  while (says('pending')) {
    if (Date.now() - started >= authorisation.limit)
      throw new Error('Le relais cTrader attend toujours. Termine l’autorisation, puis réessaie.');
    await pause(authorisation.every, signal);
    reply = await message({ action: 'ctrader-session' });
  }
  if (says('idle'))
    throw new Error(
      'Le relais cTrader s’est arrêté avant la connexion. Vérifie le message dans sa fenêtre, puis réessaie.',
    );
  if (!says('readOnly') || reply.port !== ctraderRelayPort || !isCTraderCode(reply.code))
    throw new Error('Le connecteur Windows n’a pas confirmé un relais cTrader en lecture seule.');
  return reply.code;
}

/** Names the account of a relay that proves to be read-only and ready; fails for any other. */
export function accountLabel(status: Record<string, unknown>): string {
  const { provider, schema, readOnly, environment, ready, broker } = status;
  const isKnown = environment === 'demo' || environment === 'live';
  if (provider !== 'ctrader' || schema !== 1 || readOnly !== true || !isKnown)
    throw new Error('Le service local n’a pas confirmé un compte cTrader en lecture seule.');
  if (ready !== true)
    throw new Error('Le relais cTrader attend l’autorisation du compte. Vérifie sa fenêtre.');
  const name = (typeof broker === 'string' && broker.trim()) || 'cTrader';
  return `${name} · ${environment === 'live' ? 'Réel' : 'Démo'} · Lecture seule`;
}

/** A failure of the relay or the connector as the trader reads it. */
export function connectionError(error: unknown): string {
  if (/action native non autorisée/i.test(messageOf(error)))
    return 'Mets à jour le connecteur Windows avec Installer-Connexion-Auto.cmd, puis réessaie.';
  if (isTimeout(error)) return 'Le relais cTrader tarde à répondre. Vérifie la connexion dans sa fenêtre.';
  if (isRefusedCode(failureOf(error).status))
    return 'Le relais cTrader a refusé l’accès. Utilise le code affiché dans sa fenêtre.';
  return messageOf(error, 'Le relais cTrader ne répond pas.');
}
