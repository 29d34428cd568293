/*
 * Puts the state of the news sources into French sentences for the section. The relay's snapshot
 * gives one message and one line of figures; a wider line adds the public feeds, the labelled
 * sources and the relay's headlines. Nothing is kept here: each text is built from the snapshot,
 * the hub's lists and the time passed in.
 */
import { hour, minute } from '../../market-time/time/clock';
import { rankIbkrHeadlines } from '../ranking/rank';
import { desktopSources } from '../sources/desktop';
import type { RelayNewsSnapshot } from '../sources/relay/snapshot';
import { joined } from '../views/joined';
import type { NewsHub } from './hub';

/** Says in one sentence what the relay's news are doing. */
export function relayMessage(state: RelayNewsSnapshot): string {
  // The checks run from the first obstacle to the last, and each relies on the earlier ones: an
  // empty provider list means something only once providersReady is set.
  if (!state.connected) return state.twsMessage || 'TWS non connecté.';
  if (!state.providersReady) return 'Vérification des fournisseurs API TWS…';
  if (!Object.keys(state.providers).length)
    return 'TWS n’annonce aucun fournisseur News API. Vérifie API → News Configuration et les abonnements.';
  if (state.headlines.length) return `${state.headlines.length} manchette(s) IBKR reçue(s).`;
  if (state.historyLoading) return 'Lecture des manchettes récentes chez IBKR…';
  return 'Fournisseurs API reçus · en attente de manchettes. Consulte le diagnostic IBKR ci-dessous.';
}

/** The figures by which a trader can tell why the relay brings no news. */
export function relayDiagnostics(state: RelayNewsSnapshot): string {
  const { liveReceived, historicalReceived, relayVersion, errorCodes, newsLines, quoteLines } = state;
  return joined([
    state.message,
    state.newsSchema === 2 &&
      `${liveReceived ?? 0} manchette(s) en direct · ${historicalReceived ?? 0} en historique`,
    relayVersion && `Relais ${relayVersion}`,
    errorCodes?.length && `Codes TWS : ${errorCodes.join(', ')}`,
    Number.isInteger(newsLines) && `Lignes News ${newsLines} · lignes Nasdaq ${quoteLines ?? 0}`,
  ]);
}

function publicPart(hub: NewsHub, hasAnswered: boolean, now: number): string {
  const recent = desktopSources
    .flatMap(({ key, label }) => (label ? [] : hub.listOf(key)))
    .filter(({ time }) => time! >= now - 36 * hour && time! <= now + minute);
  // Counts publishers, not articles: three recent rows from two providers give 2. Rows without a
  // time are gone by now, since a comparison with undefined is false.
  const count = new Set(recent.map(({ provider }) => provider)).size;
  if (count) return `Sources publiques · ${count} éditeur${count > 1 ? 's' : ''}`;
  return hasAnswered ? 'Aucune manchette publique récente' : 'Chargement des sources publiques…';
}

/** How all sources stand, in one line after what the others say of themselves. */
export function feedStatus(
  hub: NewsHub,
  relay: RelayNewsSnapshot,
  feedsAnswered: boolean,
  extra: string,
  now: number,
): string {
  const macro = hub.listOf('extra').filter(({ provider }) => provider === 'FXMacroData').length;
  // Labelled sources are counted by titles received, whatever their age. publicPart skips them, so
  // none is told twice.
  const received = desktopSources.map(({ key, label }) => {
    const count = hub.listOf(key).length;
    return label && count && `${label} · ${count} titre(s) reçus`;
  });
  // The relay's message takes the last place only when ranking leaves none of its headlines;
  // otherwise a lost connection shows as "en cache".
  return joined([
    extra,
    macro && `FXMacroData · ${macro} publication(s) macro`,
    publicPart(hub, feedsAnswered, now),
    ...received,
    rankIbkrHeadlines(hub.listOf('relay'), now).length
      ? `Manchettes IBKR${relay.connected ? '' : ' en cache'}${relay.partial ? ' · certains flux indisponibles' : ''}`
      : relay.message,
  ]);
}
