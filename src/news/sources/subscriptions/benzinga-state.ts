/*
 * Judges how Benzinga's wire stands and explains it in a French message. `benzingaIbkrState` reads
 * the reception of "BZ", then asks `relayVerdict` whether the relay itself prevents a conclusion;
 * only when that returns undefined does `wireVerdict` judge the wire. The resulting state also
 * picks the short label, and the reception is passed on with it.
 */
import type { NewsSourceState } from '../relay/connection';
import {
  isStale,
  lacksRights,
  pastTime,
  type Reception,
  type RelayMoment,
  receptionOf,
  silenceLimit,
  streamSilence,
} from '../relay/reception';
import type { RelayNewsSnapshot } from '../relay/snapshot';

/** How Benzinga's wire through IBKR stands. */
export interface BenzingaIbkrState extends Reception {
  provider: 'BZ';
  relayVersion?: string;
  /** TWS announces the wire for this login. */
  entitlementConfirmed: boolean;
  state: NewsSourceState;
  label: string;
  message: string;
}

type Verdict = [state: NewsSourceState, message: string];

const labels: Record<NewsSourceState, string> = {
  missing: 'IBKR requis',
  testing: 'Vérification…',
  verified: 'Direct reçu',
  limited: 'À vérifier',
  error: 'Non connecté',
};

/**
 * Returns the first obstacle between the trader and the wire, or undefined when there is none.
 * Transport trouble is tested before the snapshot, since an old snapshot may still say it is
 * connected.
 */
function relayVerdict(
  snapshot: RelayNewsSnapshot | undefined,
  moment: RelayMoment,
  now: number,
): Verdict | undefined {
  const kind = moment.transport?.kind;
  if (!Number.isFinite(now)) return ['error', 'Horloge indisponible : connexion Benzinga non vérifiée.'];
  if (kind === 'offline') return ['missing', 'Connecte le relais dans Comptes IBKR, puis vérifie Benzinga.'];
  if (kind === 'error')
    return [
      'error',
      'La connexion au relais News IBKR est interrompue. Reconnecte Comptes IBKR ou relance le flux.',
    ];
  if (!snapshot)
    return [
      'missing',
      'Benzinga utilise la connexion TWS / IB Gateway de Comptes IBKR, sans clé Benzinga séparée.',
    ];
  if (!snapshot.connected)
    return ['error', 'TWS / IB Gateway n’est pas connecté au relais. Ouvre Comptes IBKR.'];
  // A missing or future arrival time counts as stale too, so a connected snapshot judged without a
  // moment ends here. With a time, 30,000 ms still passes and 31,000 ms doesn't.
  if (isStale(moment.receivedAt, now))
    return [
      'limited',
      'Le diagnostic News est périmé. Réception Benzinga non confirmée ; nouvelle vérification nécessaire.',
    ];
  // Must precede the search for BZ: until the list is ready, its absence there proves nothing
  // about the subscription.
  if (!snapshot.providersReady)
    return [
      'testing',
      'Connexion IBKR établie ; vérification des fournisseurs News API de cet identifiant TWS…',
    ];
  if ('BZ' in snapshot.providers) return undefined;
  return [
    'error',
    'BZ n’est pas annoncé par TWS. Vérifie l’abonnement Benzinga Breaking News API et l’identifiant TWS utilisé ; l’offre gratuite TWS ne suffit pas à confirmer cet accès API.',
  ];
}

/**
 * Runs only for a connected, recent snapshot that announces BZ. Refusals come first, then whatever
 * makes the counters inconclusive, and the counters themselves last.
 */
function wireVerdict(snapshot: RelayNewsSnapshot, got: Reception, streams: boolean): Verdict {
  const { liveErrors: errors } = got;
  // Errors are passed over only when the relay can report healthy requests and has at least one.
  // With [354] and a count of 1 but no `paidServicesDiagnostics`, the refusal still stands.
  if (errors.length && !(snapshot.paidServicesDiagnostics === 1 && got.liveHealthyRequests)) {
    const refusal = `Benzinga BZ détecté, mais TWS refuse le flux direct (code${errors.length > 1 ? 's' : ''} ${errors.join(', ')}).`;
    // A single rights code among several is enough for the rights message: [354, 1] reads "codes
    // 354, 1" and asks to check the API rights.
    return lacksRights(errors)
      ? ['error', `${refusal} Vérifie les droits API de cet identifiant.`]
      : ['limited', `${refusal} Vérifie les limites de lignes ou relance le flux News.`];
  }
  if (!got.liveRequested)
    return [
      'limited',
      'Abonnement BZ détecté ; le flux direct n’est pas encore demandé. Connecte / vérifie Benzinga et contrôle les lignes disponibles du relais.',
    ];
  // Without this flag the relay doesn't tell each provider's reception, so its counters can't
  // confirm Benzinga.
  if (snapshot.providerDiagnostics !== 1)
    return [
      'limited',
      'Benzinga BZ détecté. Relance le relais IBKR fourni avec cette version pour vérifier séparément la réception directe Benzinga.',
    ];
  // Tested before the counters, so live headlines received earlier don't read as verified once the
  // stream has gone quiet or polling has taken over.
  if (!streams)
    return [
      'limited',
      'Benzinga BZ détecté ; lecture périodique, reconnexion ou transport continu non confirmé. Les manchettes en cache restent disponibles.',
    ];
  // Both are needed: a count whose time is absent or in the future doesn't prove live reception.
  if (got.liveReceived && got.lastLiveReceived) {
    const partial = got.historicalErrors.length ? ' Historique partiel ; le direct reste distinct.' : '';
    return [
      'verified',
      `Benzinga BZ : réception directe confirmée via TWS et relais continu. ${got.headlines} manchette(s) disponible(s).${partial}`,
    ];
  }
  // History and cached rows are mentioned so that visible headlines aren't mistaken for a working
  // live wire.
  const history =
    got.historicalReceived || got.headlines ? ' L’historique reçu ne confirme pas le direct.' : '';
  return [
    'limited',
    `Benzinga BZ : abonnement et demande de flux détectés, en attente d’une manchette directe.${history}`,
  ];
}

/** Judges the provider "BZ" by the relay's last state. */
export function benzingaIbkrState(
  snapshot: RelayNewsSnapshot | undefined,
  moment: RelayMoment = {},
): BenzingaIbkrState {
  const { now = Date.now(), transport } = moment;
  const got = receptionOf(snapshot, 'BZ', now);
  // A count of 0 falls back to the BZ rows in the snapshot whose time has come; a count above 0 is
  // kept as told.
  got.headlines ||=
    snapshot?.headlines.filter(row => row.provider === 'BZ' && pastTime(row.time, now)).length ?? 0;
  // `snapshot!` holds because `relayVerdict` always gives a verdict when there is no snapshot. A
  // silence of exactly 25,000 ms still counts as streaming here.
  const [state, message] =
    relayVerdict(snapshot, moment, now) ??
    wireVerdict(snapshot!, got, streamSilence(transport, now) <= silenceLimit);
  return {
    ...got,
    provider: 'BZ',
    relayVersion: snapshot?.relayVersion,
    entitlementConfirmed: snapshot?.providersReady === true && 'BZ' in snapshot.providers,
    state,
    label: labels[state],
    message,
  };
}
