import { counted, plural } from '../../shell/french';
import { type ChartFeedReply, type ChartFeedStatus, equityRelayMessage } from './feed-reply';
import { errorText } from './relay-http';

/** What a poll found out, from which the trader's message is made. */
export interface FeedFacts {
  reply: ChartFeedReply;
  symbol: string;
  /** The contract id that a stock must have; a chart of something else has none. */
  conId?: number;
  equity: boolean;
  /** The relay confirmed the contract of the stock. */
  verified: boolean;
  ready: boolean;
  tickDenied: boolean;
  tickProblem?: string;
  historyComplete: boolean;
  /** Minutes taken over from the relay's stream, and whether all of the last ones were refused. */
  received: number;
  allRefused: boolean;
  /** Minutes of a stock that came from the history route while its trades are refused. */
  archived: number;
  archiveDelayed: boolean;
}

const minutes = (count: number) => `${counted(count, 'bougie')} 1 min`;
const received = (count: number) => `reçue${plural(count)}`;
const join = (parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(' · ');

function historyText(facts: FeedFacts): string {
  const { reply, symbol, conId, equity, verified, archived, archiveDelayed } = facts;
  if (archived) {
    const delay = archiveDelayed ? ' en différé' : '';
    return `${minutes(archived)} IBKR ${received(archived)}${delay}.`;
  }
  const problem = errorText({ error: reply.historyError });
  if (problem) return conId === undefined ? problem : equityRelayMessage(symbol, problem);
  if (facts.historyComplete) return '';
  if (equity && !verified)
    return `Recherche du contrat ${symbol}${conId === undefined ? '' : ` · ConID ${conId}`} dans TWS…`;
  if (facts.allRefused)
    return `Aucune bougie minute IBKR exploitable pour ${symbol}. Nouvelle tentative automatique.`;
  if (reply.historyReady && !reply.bars?.length)
    return `IBKR n’a retourné aucune bougie pour ${symbol}. Nouvelle tentative automatique.`;
  return 'Historique en cours de chargement · reprise automatique.';
}

/** Tells how a feed is that answered soundly. */
export function feedReport(facts: FeedFacts, prefix = ''): ChartFeedStatus {
  const { reply, symbol, conId, equity, verified, ready, tickProblem, historyComplete } = facts;
  const isFallback =
    verified && !ready && (facts.archived > 0 || (facts.received > 0 && reply.historyFallback === true));
  const isDelayed =
    !ready &&
    (facts.received > 0 ? reply.historyDelayed === true : facts.archived > 0 && facts.archiveDelayed);

  const problem = errorText(reply);
  let staleText = '';
  if (facts.received > 0 && isFallback)
    staleText = `Bougies 1 min IBKR actualisées${isDelayed ? ' en différé' : ''} · sans transactions en direct.`;
  else if (facts.received > 0 && isDelayed)
    staleText = `${minutes(facts.received)} IBKR ${received(facts.received)} en différé.`;
  const message = join([
    problem,
    historyText(facts),
    tickProblem && tickProblem !== problem
      ? conId === undefined
        ? tickProblem
        : equityRelayMessage(symbol, tickProblem)
      : '',
    staleText,
  ]);

  const label = verified ? `${symbol} · ConID ${reply.conId}` : symbol;
  const silent =
    equity && historyComplete
      ? `${label} · Historique chargé · En attente d’une transaction récente.`
      : 'Aucune transaction récente · dernière cotation et historique IBKR affichés selon les données reçues.';
  const text = ready ? join([`Ticks en temps réel · ${label}`, message]) : message || silent;
  const hasHistory = historyComplete || facts.archived > 0;
  return {
    ready,
    connected: true,
    degraded: message !== '',
    tickDenied: facts.tickDenied,
    historyReady: hasHistory,
    historyPending: !hasHistory,
    historyFallback: isFallback,
    historyDelayed: isDelayed,
    message: prefix + text,
  };
}

/** Tells why the chart of a micro or nano root has no contract yet. */
export function microWaiting(reply: ChartFeedReply, symbol: string): ChartFeedStatus {
  const problem = errorText(reply);
  const waiting = reply.connected
    ? `${symbol} · en attente de l’échéance active confirmée par IBKR.`
    : `${symbol} · TWS n’est pas connecté au relais de graphiques.`;
  return {
    ready: false,
    connected: reply.connected === true,
    degraded: true,
    historyPending: true,
    action: problem || !reply.connected ? 'micro-retry' : undefined,
    message: problem ?? waiting,
  };
}
