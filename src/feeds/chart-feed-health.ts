import { paintAttribute, paintText } from '../shell/paint';
import { chartFeedNames } from './feed-names';
import type { FeedKey, MarketState } from './types';

/** Whether the chosen feed really brings fresh data, in words. */
export interface FeedHealth {
  state: 'replay' | 'disconnected' | 'stable' | 'unstable';
  label: string;
  detail: string;
}

/** What the health of a feed is told from. */
export interface FeedHealthView {
  /** The feed that the trader chose. */
  provider: FeedKey;
  market?: MarketState;
  now?: number;
}

const freshQuote = 15_000;
const settledAfter = 3000;
const freshAnswer = 30_000;

/** Judges a feed: a connection alone does not prove that the chart gets fresh data. */
export function chartFeedHealth({ provider, market, now = Date.now() }: FeedHealthView): FeedHealth {
  if (market?.replayTime !== undefined)
    return {
      state: 'replay',
      label: 'Replay · flux direct suspendu',
      detail: 'Données du fichier ou de la séance chargée.',
    };
  const name = chartFeedNames[provider] ?? 'Flux';
  if (market?.feedProvider !== provider || !market.feedConnected)
    return {
      state: 'disconnected',
      label: `${name} · non connecté`,
      detail: market?.feedMessage || 'Connexion au fournisseur non établie.',
    };

  const { last, feedConnectedAt, feedCheckedAt, feedReady, feedDegraded, feedMessage } = market;
  const isFresh = last !== undefined && Math.abs(now - last.time) <= freshQuote;
  const isSettled = feedConnectedAt !== undefined && now - feedConnectedAt >= settledAfter;
  const answers =
    provider === 'zirivez' || (feedCheckedAt !== undefined && now - feedCheckedAt <= freshAnswer);
  const isStable = Boolean(feedReady) && isFresh && isSettled && answers && !feedDegraded;

  let detail = feedMessage || 'Transactions récentes reçues du fournisseur.';
  if (!answers) detail = 'Le relais ne répond plus régulièrement.';
  else if (feedDegraded && feedMessage) detail = feedMessage;
  else if (!isFresh)
    detail =
      'Connexion établie, mais aucune cotation récente : marché fermé, données retardées ou flux inactif.';
  else if (!isSettled) detail = 'Vérification de la stabilité de la connexion…';
  return {
    state: isStable ? 'stable' : 'unstable',
    label: `${name} · ${isStable ? 'connecté et stable' : 'connexion instable / en vérification'}`,
    detail,
  };
}

/** Shows the health of the feed: its words in the output, its colour on the elements. */
export function renderChartFeedHealth(
  output: HTMLElement,
  coloured: readonly HTMLElement[],
  view: FeedHealthView,
): void {
  const { state, label, detail } = chartFeedHealth(view);
  for (const element of coloured) {
    paintAttribute(element, 'data-health', state);
    paintAttribute(element, 'title', `${label} · ${detail}`);
  }
  paintText(output, label);
  paintAttribute(output, 'title', detail);
}
