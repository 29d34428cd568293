/*
 * Asks the local IBKR relay for the options chain and lets through only a reply that fits the
 * question. `readChain` goes from the access code to the request, the status, the body and last
 * `isAskedChain`; the first step that fails throws an error with a French text for the trader.
 */
import { isUnknownRoute } from '../../feeds/relays/relay-error';
import { askRelay, errorText, ibkrPorts, ibkrRelayCode, readRecord } from '../../feeds/relays/relay-http';
import { isCmeChain } from './analysis';
import type { OptionsSettings } from './settings';
import type { OptionsSnapshot } from './types';

const timeLimit = 8000;

/**
 * The upper bounds keep an oversized reply out of the analysis and the table.
 */
const isList = (value: unknown, longest: number) => Array.isArray(value) && value.length <= longest;

/** Whether a reply is the chain that was asked for. */
export function isAskedChain(reply: OptionsSnapshot, { symbol, futureMonth }: OptionsSettings): boolean {
  // A missing month equals the empty one of the settings, which stands for the next contract.
  return (
    reply.schema === 2 &&
    reply.provider === 'IBKR' &&
    reply.symbol === symbol &&
    isCmeChain(reply) &&
    (reply.futureMonth ?? '') === futureMonth &&
    isList(reply.rows, 15) &&
    isList(reply.expiries, 5000) &&
    Number.isFinite(reply.received)
  );
}

/** Reads the chain near the price from the IBKR relay; `reset` has it centre the strikes anew. Fails in French. */
export async function readChain(
  settings: OptionsSettings,
  reset: boolean,
  cancel: AbortSignal,
): Promise<OptionsSnapshot> {
  const code = await ibkrRelayCode();
  if (!code) throw new Error('Connecte Comptes IBKR pour recevoir la chaîne d’options.');
  const { symbol, futureMonth, expiry, strikes } = settings;
  // The request ends at the caller's cancel or after eight seconds, whichever comes first.
  const answer = await askRelay({
    port: ibkrPorts.main,
    path: '/ibkr-options',
    query: { symbol, futureMonth, expiry, strikes, reset: Number(reset) },
    code,
    signal: AbortSignal.any([cancel, AbortSignal.timeout(timeLimit)]),
  }).catch(cause => {
    // A refused connection, the time limit and a cancel all end in this one text; `cause` keeps
    // the difference.
    throw new Error('Le relais IBKR ne répond pas. Vérifie que sa fenêtre est encore ouverte.', { cause });
  });
  // Must come before the general status check, which would hide the advice to restart the relay.
  if (isUnknownRoute(answer.status))
    throw new Error('Relance le relais IBKR mis à jour pour activer les données Options.');
  // The body is read before `ok` is checked, because a refusal may carry its own text.
  const reply = await readRecord<OptionsSnapshot>(answer);
  if (!answer.ok) throw new Error(errorText(reply) ?? `Options IBKR indisponibles (HTTP ${answer.status}).`);
  if (!reply || !isAskedChain(reply, settings))
    throw new Error('Données d’options futures CME invalides. Relance le relais IBKR mis à jour.');
  return reply;
}
