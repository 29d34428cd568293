/*
 * Turns the market's state and the ladder's volume into the French sentences shown around the
 * ladder: which session is counted, why there are no rows, and where volume and sizes come from.
 * Nothing is stored between calls, and in each function the first condition that holds decides the
 * sentence, so the order of the checks is their priority. The status line ends with fragments from
 * two helpers; each is empty or brings its own leading separator, so they can be joined directly.
 */
import type { LiveMarketState, MarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import { moment, variationDate } from '../../shell/formats';
import type { LadderVolume } from './volume';

const tradeClock = moment({
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  fractionalSecondDigits: 3,
});

/** Says which session the volume column shows. */
export function sessionLine(
  market: MarketState | undefined,
  volume: LadderVolume,
  now: number,
  automatic: boolean,
): string {
  if (market?.contract?.secType === 'STK') return 'Actions et FNB · séance régulière de New York.';
  const line = `Séance du ${variationDate(volume.sessionStart)} à 18 h NY${automatic ? ' · Automatique' : ''}`;
  // Either kind of volume drops the suffix. Without one, `now` equal to the session's start
  // already reads as no volume, not as waiting.
  if (volume.profile || volume.nativeShown) return line;
  return now < volume.sessionStart
    ? `${line} · En attente de l’ouverture`
    : `${line} · Aucun volume disponible pour cette séance`;
}

/** Says why the ladder has no rows. */
export function emptyLine(
  market: MarketState | undefined,
  volume: LadderVolume,
  byVolume: boolean,
  hasPrice: boolean,
): string {
  if (!market?.contract) return 'Choisis un contrat pour afficher le carnet.';
  if (byVolume && !volume.profile && !volume.nativeShown)
    return 'Aucun volume échangé enregistré pour le classement.';
  if (!byVolume && !hasPrice) return 'En attente d’un premier prix pour afficher le carnet.';
  // Reached only with a contract and with volume or a price to build rows from, which leaves the
  // filters as the reason.
  return 'Aucun prix ne correspond aux filtres.';
}

/** A replay tells the length of the bars that it plays, in ms; a second when absent. */
type PlayedMarket = MarketState & { replayData?: { executionPeriod?: number } };

/** Says where the volume and the sizes come from, and what is missing. */
export function statusLine(market: PlayedMarket | undefined, volume: LadderVolume): string {
  // Returns in both cases, so a profile from another source is never described when native volume
  // was asked for.
  if (volume.nativeWanted)
    return volume.nativeShown
      ? 'Volume affiché par VevozudU aux prix visibles · Période du profil à vérifier dans VevozudU'
      : 'Volume VevozudU indisponible pour cette séance';
  const name = market?.contract?.name;
  // Compared with undefined, so a replay time of 0 still counts as a replay.
  if (market?.replayTime !== undefined) {
    const unit = market.replayData?.executionPeriod === minute ? '1 min' : '1 s';
    return `${name} · Replay simulé · Volume estimé aux clôtures de ${unit} · Profondeur bid/ask indisponible`;
  }
  const state = market ? volumeState(market) + depthState(market) : '';
  const { profile } = volume;
  if (!profile) return `Aucun volume par prix disponible${state}.`;
  const span = `${name} · Volume du ${tradeClock(profile.firstTrade)} au ${tradeClock(profile.lastTrade)} NY`;
  if (profile.estimated)
    return `${span} · Historique estimé${profile.live ? ' + transactions reçues' : ''}${state}`;
  return `${span}${profile.partial ? ' · Volume partiel capté par l’extension' : ''}${state}`;
}

function volumeState(market: LiveMarketState): string {
  if (market.domVolumeLoading) return ' · Chargement depuis l’ouverture…';
  return market.domVolumeFailed ? ' · Historique incomplet, nouvel essai en cours' : '';
}

function depthState({ depth, domDepthMessage, domDepthUnavailable, feedProvider }: LiveMarketState): string {
  // A message from the feed outranks a refused subscription, and both outrank what the sizes say.
  if (domDepthMessage) return ` · ${domDepthMessage}`;
  if (domDepthUnavailable) return ' · Abonnement bid/ask refusé';
  const hasSizes = Boolean(depth?.bid.size || depth?.ask.size);
  if (hasSizes && feedProvider === 'ibkr') return ' · Profondeur IBKR';
  // A best bid or ask alone is enough to end the waiting text.
  return hasSizes || depth?.best?.bid || depth?.best?.ask ? '' : ' · Tailles bid/ask en attente';
}
