import { chartFeedNames } from '../feeds/feed-names';
import { clockSkew } from '../feeds/market-clock';
import type { LiveMarketState, LiveSeries, MarketState } from '../feeds/types';
import type { BarSeries, PriceMark } from '../market-time/types';
import { timeFormat } from '../shell/formats';
import { recentPriceAge } from './technical/technical-summary';

/** From so many ms on, countdowns and the ages of prices mislead. */
const toldSkew = 10_000;

/** What the status line says about the feed. */
export interface FeedStatus {
  message: string;
  tone?: 'ok' | 'warn';
  /** It is the truth of another market than before: no older warning may hide it. */
  urgent?: boolean;
}

/** What the state of the feed is told from, beside the market. */
export interface FeedView {
  now: number;
  /** The series on the chart. */
  shown?: BarSeries & Pick<LiveSeries, 'error' | 'errorStatus'>;
  price?: PriceMark;
  /** The stock's own session is over. */
  equityClosed?: boolean;
}

/** Says how the feed of the shown market is; nothing where the status line should stay as it is. */
export function feedStatus(market: MarketState | undefined, view: FeedView): FeedStatus | undefined {
  if (market?.replayTime !== undefined)
    return { message: `Replay · ${timeFormat(view.now)} NY`, tone: 'warn', urgent: true };
  if (!market?.contract) return undefined;
  const { shown } = view;
  const hasBars = Boolean(shown?.current || shown?.closed.length);
  if (market.feedProvider !== 'zirivez') return relayStatus(market, hasBars, view.equityClosed);
  if (!hasBars) return emptyStatus(market, shown);
  if (!market.feedReady)
    return view.price && { message: 'Historique affiché · connexion au flux en cours', tone: 'warn' };
  if (!market.last)
    return {
      message: view.price
        ? 'Historique affiché · en attente d’un prix en direct'
        : 'Flux connecté · en attente de données',
    };
  const skew = clockSkew(market);
  if (Math.abs(skew) >= toldSkew) return { message: skewMessage(skew), tone: 'warn' };
  if (view.now - market.last.time > recentPriceAge)
    return {
      message: 'Dernier prix et historique affichés · en attente d’une nouvelle cotation',
      tone: 'warn',
    };
  return { message: 'Flux connecté', tone: 'ok' };
}

function skewMessage(skew: number): string {
  const seconds = Math.round(Math.abs(skew) / 1000);
  return skew > 0
    ? `Flux connecté · horloge de cet appareil en retard de ${seconds} s`
    : `Flux en retard de ${seconds} s, ou horloge de cet appareil en avance`;
}

function relayStatus(
  { feedProvider, contract, feedReady, feedMessage }: LiveMarketState,
  hasBars: boolean,
  closed: boolean | undefined,
): FeedStatus {
  const history = hasBars ? 'Historique affiché.' : 'En attente de l’historique du relais.';
  const detail =
    !feedReady && closed && hasBars ? 'Séance NY fermée · historique affiché.' : feedMessage || history;
  return {
    message: [chartFeedNames[feedProvider], contract?.name, detail].join(' · '),
    tone: feedReady ? 'ok' : 'warn',
  };
}

function emptyStatus(market: LiveMarketState, shown: FeedView['shown']): FeedStatus {
  if (market.historyLimited || shown?.errorStatus === 429)
    return { message: 'Limite VevozudU atteinte · nouvelle tentative dans 30 s', tone: 'warn' };
  if (shown?.error)
    return { message: 'Historique VevozudU indisponible · nouvelle tentative en cours', tone: 'warn' };
  if (market.historyLoaded)
    return { message: 'Aucune bougie reçue pour cette unité · nouvelle tentative en cours', tone: 'warn' };
  return { message: 'Chargement de l’historique VevozudU…' };
}
