/*
 * Fetches the company events of one period from the local relay, which may still be collecting
 * when it is asked. `collectWshRows` repeats `askOnce` until the rows are there, the relay reports
 * a failure or the polls run out, and passes on its message after each answer.
 */
import { askRelay, ibkrPorts, readRecord } from '../../feeds/relays/relay-http';
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { pause } from '../../shell/abortable';
import { type Fields, textOf } from '../eodhd/answers';

/** One period that is asked of the relay. */
export interface WshRequest {
  start: string;
  end: string;
  code: string;
  /** The relay collects again what it already has. */
  force: boolean;
  status(message: string): void;
}

/**
 * With 1.5 seconds between polls, this allows about three minutes of waiting, plus the time of the
 * requests themselves.
 */
const mostPolls = 120;
const symbols = ndxConstituents.map(([symbol]) => symbol).join();

async function askOnce({ start, end, code, force }: WshRequest): Promise<Fields> {
  const query = { start, end, symbols, refresh: force ? 1 : undefined };
  const call = { port: ibkrPorts.main, path: '/ibkr-wsh', query, code, signal: AbortSignal.timeout(8000) };
  const answer = await askRelay(call).catch(() => {
    throw new Error('WSH : le relais IBKR ne répond pas.');
  });
  // Tested before `ok`, which is false for a 401 too and would give the advice to update the relay
  // instead.
  if (answer.status === 401) throw new Error('Code IBKR refusé : reconnecte Comptes IBKR.');
  if (!answer.ok)
    throw new Error(`WSH indisponible (HTTP ${answer.status}). Mets à jour et redémarre le relais IBKR.`);
  // An empty record is neither failed nor pending and has no events, so the caller reports it as
  // invalid.
  return (await readRecord<Fields>(answer)) ?? {};
}

/** Asks the relay until it has collected a period; fails in words for the trader. */
export async function collectWshRows(request: WshRequest): Promise<Fields & { events: unknown[] }> {
  for (let poll = 0; poll < mostPolls; poll++) {
    if (poll) await pause(1500);
    // Only the first poll asks for a new collection; the later ones just wait for its outcome.
    const answer = await askOnce({ ...request, force: request.force && !poll });
    const message = textOf(answer.message);
    request.status(message || 'WSH : en attente de TWS');
    if (answer.failed) throw new Error(message || 'WSH : vérifie l’abonnement API.');
    if (answer.pending) continue;
    if (!Array.isArray(answer.events)) throw new Error('Réponse WSH invalide.');
    return { ...answer, events: answer.events };
  }
  throw new Error('WSH : chargement trop long. Réessaie après vérification du relais.');
}
