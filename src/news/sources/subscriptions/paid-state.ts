/*
 * Turns the relay's last snapshot into a state, a label and a French message for one paid service.
 * `paidNewsServiceState` first adds up the reception of the service's provider codes, then asks
 * `relayVerdict` whether the relay itself rules out a judgement; only on `undefined` does
 * `serviceVerdict` weigh the service. In both functions the first matching case wins, so the order
 * of the checks is part of the rules. Nothing is kept between calls.
 */
import {
  isStale,
  lacksRights,
  type RelayMoment,
  receptionOf,
  silenceLimit,
  streamSilence,
} from '../relay/reception';
import { type PaidNewsService, serviceProviderCodes } from '../relay/services';
import type { RelayNewsSnapshot } from '../relay/snapshot';

/** What has come of a paid service, over all its providers. */
interface PaidReception {
  service: PaidNewsService;
  name: string;
  /**
   * Empty while the relay's providers include none for this service.
   */
  codes: string[];
  liveReceived: number;
  historicalReceived: number;
  headlines: number;
  /** 0 without one. */
  lastLive: number;
  lastPublished: number;
  /**
   * Distinct error numbers over all providers; their presence alone does not mean that the service
   * is refused.
   */
  errors: number[];
  /**
   * One provider with a live request is enough.
   */
  requested: boolean;
}

/** How a paid service stands. */
export interface PaidServiceState extends PaidReception {
  state: 'offline' | 'waiting' | 'unavailable' | 'error' | 'subscribed' | 'live';
  label: string;
  message: string;
}

type Verdict = [state: PaidServiceState['state'], label: string, message: string];

const names = { benzinga: 'Benzinga Breaking News API', dowjones: 'Dow Jones Institutional News' };

/** Why the relay's state says nothing of any service. */
function relayVerdict(
  snapshot: RelayNewsSnapshot | undefined,
  moment: RelayMoment,
  now: number,
): Verdict | undefined {
  const kind = moment.transport?.kind;
  if (!snapshot || kind === 'offline')
    return [
      'offline',
      'IBKR requis',
      'Connecte TWS / IB Gateway dans Comptes IBKR. Aucune clé API séparée n’est nécessaire pour cet abonnement IBKR.',
    ];
  // A failed check ends here even if the snapshot still claims a connection, because the
  // transport's kind is tested as well.
  if (!snapshot.connected || kind === 'error')
    return [
      'offline',
      'Connexion interrompue',
      'Le relais ou TWS est déconnecté. Les nouvelles déjà reçues ne confirment pas une connexion actuelle.',
    ];
  // Tested after the connection, so that a lost link is reported as lost and not merely as an old
  // diagnosis.
  if (isStale(moment.receivedAt, now))
    return [
      'waiting',
      'Vérification requise',
      'Le diagnostic du relais est périmé. Relance la vérification des deux abonnements.',
    ];
  // `undefined` hands the decision on to `serviceVerdict`; until the providers are ready, an empty
  // list of codes would wrongly read as a missing subscription.
  if (snapshot.providersReady) return undefined;
  return [
    'waiting',
    'Vérification des droits',
    'TWS vérifie les fournisseurs News API disponibles pour cet identifiant.',
  ];
}

function serviceVerdict(
  snapshot: RelayNewsSnapshot,
  got: PaidReception,
  isHealthy: boolean,
  streams: boolean,
): Verdict {
  const { service, name, errors } = got;
  const codes = got.codes.join(', ');
  // No codes join to an empty string. For Dow Jones, newsletter codes alone get a message of their
  // own, as they do not stand for the full wire.
  if (!codes)
    return [
      'unavailable',
      'Non annoncé par TWS',
      service === 'dowjones' && serviceProviderCodes(snapshot.providers, 'newsletters').length
        ? 'TWS annonce DJNL (newsletters), mais pas le fil Dow Jones Institutional. L’accès API au fil complet n’est pas confirmé pour cet identifiant. Relance la vérification après activation des droits.'
        : `${name} n’est pas annoncé par l’API de cette session TWS. Vérifie l’identifiant qui porte l’abonnement, puis relance la vérification.`,
    ];
  // Errors decide only when no provider is healthy. With one channel refused and another healthy,
  // the service goes on to the cases below.
  if (errors.length && !isHealthy) {
    const refusal = `Fournisseur détecté (${codes}), flux direct refusé : ${errors.join(', ')}.`;
    return lacksRights(errors)
      ? [
          'error',
          'Droits API à vérifier',
          `${refusal} Les droits API doivent être actifs sur cet identifiant TWS.`,
        ]
      : ['error', 'Flux refusé', `${refusal} Vérifie les lignes disponibles ou relance le flux.`];
  }
  // Every condition must hold: a stream that is not silent, the relay's diagnostics flag, a
  // healthy provider, and at least one live headline with its time. Historical headlines alone
  // therefore leave the service at `subscribed` at best.
  if (streams && snapshot.providerDiagnostics === 1 && isHealthy && got.liveReceived && got.lastLive) {
    const limit = errors.length ? ' Un canal est limité ; un autre canal transmet les nouvelles.' : '';
    return ['live', 'Direct reçu', `${name} : réception en direct confirmée (${codes}).${limit}`];
  }
  if (!got.requested)
    return [
      'waiting',
      'Droits détectés',
      'Fournisseur API détecté. Demande de flux en attente ; clique sur Connecter / vérifier les deux.',
    ];
  const asked = `${codes} : abonnement annoncé et flux demandé.${got.historicalReceived ? ' L’historique est chargé.' : ''}`;
  return streams
    ? ['subscribed', 'En attente de publication', `${asked} En attente d’une première manchette directe.`]
    : [
        'subscribed',
        'Flux continu à confirmer',
        `${asked} Le transport en direct doit encore être confirmé.`,
      ];
}

/** Judges Benzinga or Dow Jones by the relay's last state: live only once a headline has come on a live stream. */
export function paidNewsServiceState(
  service: PaidNewsService,
  snapshot: RelayNewsSnapshot | undefined,
  moment: RelayMoment = {},
): PaidServiceState {
  const { now = Date.now(), transport } = moment;
  const codes = serviceProviderCodes(snapshot?.providers, service);
  const all = codes.map(code => receptionOf(snapshot, code, now));
  // Two providers with 2 and 3 live headlines give 5; a service without codes gives 0.
  const sum = (name: 'liveReceived' | 'historicalReceived' | 'headlines') =>
    all.reduce((total, one) => total + one[name], 0);
  // The leading 0 in `Math.max` matters for a service without codes, where an empty list would
  // otherwise give -Infinity.
  const got: PaidReception = {
    service,
    name: names[service],
    codes,
    liveReceived: sum('liveReceived'),
    historicalReceived: sum('historicalReceived'),
    headlines: sum('headlines'),
    lastLive: Math.max(0, ...all.map(one => one.lastLiveReceived ?? 0)),
    lastPublished: Math.max(0, ...all.map(one => one.lastPublished ?? 0)),
    errors: [...new Set(all.flatMap(one => one.liveErrors))],
    requested: all.some(one => one.liveRequested),
  };
  // Says whether the snapshot's counts of healthy requests may be relied on; otherwise health is
  // inferred from the absence of errors.
  const countsHealthy = snapshot?.paidServicesDiagnostics === 1;
  // A provider with one error and one healthy request passes by the counts, but fails by the
  // fallback.
  const isHealthy = all.some(
    one => one.liveRequested && (countsHealthy ? one.liveHealthyRequests > 0 : !one.liveErrors.length),
  );
  // `serviceVerdict` can take the snapshot as present, because `relayVerdict` has already answered
  // for a missing one.
  const [state, label, message] =
    relayVerdict(snapshot, moment, now) ??
    serviceVerdict(snapshot!, got, isHealthy, streamSilence(transport, now) < silenceLimit);
  return { ...got, state, label, message };
}
