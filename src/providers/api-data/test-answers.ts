/*
 * Turns a provider's answer to a connection test into a status, a kind and a message for the
 * trader. `refusal` judges the HTTP status and the words of the payload; `validate` then looks for
 * the very data that the test asked for. `validate` never sees the status and doesn't search for
 * errors, so its result means something only after `refusal` has returned undefined. The
 * provider's words help to choose the outcome but are not copied into the message.
 */
import { fieldsOf } from '../../shell/values/records';
import type { ProviderId } from './registry';

/** The outcome of a connection test. Its message is one of ours: a provider's text could repeat the key. */
export interface ApiTestResult {
  /**
   * `limited` covers a quota, missing rights and an answer that proves nothing; `error` covers a
   * refused key, other HTTP failures and a reported error.
   */
  status: 'verified' | 'limited' | 'error';
  message: string;
  /** What stood in the way; absent when verified. */
  kind?: string;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/**
 * Reads a number or a plain decimal text: '12.5' gives 12.5, while '', '-1', '1e3' and null give
 * NaN. `Number` alone would turn '' and null into 0, a figure that the provider never gave.
 */
function amount(value: unknown): number {
  const isWritten = typeof value === 'string' && /^\d+(\.\d+)?$/.test(value);
  return typeof value === 'number' || isWritten ? Number(value) : Number.NaN;
}

/** All that a provider says about a failure, only to be searched. */
function bodyMessage(payload: unknown): string {
  const body = fieldsOf(payload);
  const quandl = fieldsOf(body.quandl_error);
  const errors = Array.isArray(body.errors) ? body.errors : [];
  const texts = [
    body['Error Message'],
    body.error,
    body.message,
    body.Note,
    body.Information,
    quandl.message,
    quandl.code,
    ...errors.map(error => (typeof error === 'string' ? error : fieldsOf(error).message)),
  ];
  // Other types are dropped. The rest becomes one text, so a pattern can match across two fields:
  // error 'Invalid' and message 'token' are found as 'Invalid token'.
  return texts.filter(text => typeof text === 'string').join(' ');
}

const quotaWords = /quota|rate.?limit|too many|call frequency|requests? per|QELx/is;
/**
 * The gap allows for words in between: in 'Invalid or missing API key' it is 12 characters long.
 * The `s` flag lets it cross a line break.
 */
const keyWords =
  /invalid.{0,35}(api.?key|token|credential)|(api.?key|token).{0,35}(invalid|incorrect|missing|not recogni)|QEAx01|unauthori[sz]ed/is;
const rightsWords =
  /premium|subscription|subscribe|entitlement|permission|access denied|not.{0,12}access|QEPx/is;

/**
 * A `message` alone doesn't count as a failure here, though `bodyMessage` has its words searched.
 */
function reportsFailure(payload: unknown): boolean {
  const body = fieldsOf(payload);
  return (
    body.success === false ||
    [body['Error Message'], body.error, body.Information, body.Note].some(isText) ||
    Boolean(body.quandl_error) ||
    (Array.isArray(body.errors) && body.errors.length > 0)
  );
}

/** What a provider refuses, by its status and by the words of its answer; undefined when it refuses nothing. */
export function refusal(payload: unknown, status: number): ApiTestResult | undefined {
  // The order of the checks decides the kind: a 403 that says 'Too many requests' is a quota, not
  // missing rights. The words count even with status 200, so an 'Invalid API key' sent as a
  // success is still refused.
  const words = bodyMessage(payload);
  if (status === 429 || quotaWords.test(words))
    return {
      status: 'limited',
      kind: 'quota',
      message: 'Quota ou limite de débit atteint ; connexion non validée.',
    };
  if (status === 401 || keyWords.test(words))
    return {
      status: 'error',
      kind: 'authentication',
      message: 'Authentification refusée. Vérifie les identifiants auprès du fournisseur.',
    };
  if (status === 402 || status === 403 || rightsWords.test(words))
    return {
      status: 'limited',
      kind: 'entitlement',
      message: 'Accès refusé ou abonnement insuffisant pour ce test ; les droits restent à vérifier.',
    };
  if (status < 200 || status > 299)
    return {
      status: 'error',
      kind: 'http',
      message: `Le fournisseur n’a pas confirmé la requête (HTTP ${status}).`,
    };
  if (reportsFailure(payload))
    return {
      status: 'error',
      kind: 'provider',
      message: 'Le fournisseur a renvoyé une erreur ; connexion non validée.',
    };
  return undefined;
}

const verified = (message: string): ApiTestResult => ({ status: 'verified', message });

function validateEodhd(payload: unknown): ApiTestResult | undefined {
  const { apiRequests, dailyRateLimit, extraLimit = 0, subscriptionType } = fieldsOf(payload);
  const used = amount(apiRequests);
  const limit = amount(dailyRateLimit);
  // Negated as a whole because NaN fails each comparison: a missing figure ends here and not in
  // the quota result below.
  if (!(used >= 0 && limit >= 0 && isText(subscriptionType))) return undefined;
  // With 100 used of 100 and an extra of 50, 100 < 150 is verified; without the extra it is
  // limited. An unreadable extra counts as 0.
  if (limit > 0 && used < limit + (amount(extraLimit) || 0))
    return verified('Compte EODHD reconnu. Les droits sur les données restent ceux de ton abonnement.');
  return {
    status: 'limited',
    kind: 'quota',
    message:
      'Compte EODHD reconnu, mais limite de quota renseignée atteinte ; accès aux données non confirmé.',
  };
}

function holdsApple(payload: unknown): boolean {
  const { columns, data } = fieldsOf(fieldsOf(payload).datatable);
  if (!Array.isArray(columns) || !Array.isArray(data)) return false;
  // Rows are bare arrays, so the column list tells where the ticker stands.
  const place = columns.findIndex(column => fieldsOf(column).name === 'ticker');
  return place >= 0 && data.some(row => Array.isArray(row) && row[place] === 'AAPL');
}

const validations: Partial<Record<ProviderId, (payload: unknown) => ApiTestResult | false | undefined>> = {
  eodhd: validateEodhd,
  finnhub: payload =>
    fieldsOf(payload).ticker === 'AAPL' &&
    isText(fieldsOf(payload).name) &&
    verified(
      'Profil AAPL reçu avec la clé Finnhub. Les autres données et leurs délais ne sont pas validés par ce test.',
    ),
  fmp: payload =>
    Array.isArray(payload) &&
    payload.map(fieldsOf).some(({ symbol, companyName }) => symbol === 'AAPL' && isText(companyName)) &&
    verified(
      'Profil AAPL reçu avec la clé FMP. Les autres données et leurs délais ne sont pas validés par ce test.',
    ),
  eulerpool: payload =>
    fieldsOf(payload).isin === 'US0378331005' &&
    isText(fieldsOf(payload).name) &&
    verified(
      'Profil Apple reçu via le contrôle de clé Eulerpool. Ce test ne confirme aucun abonnement temps réel.',
    ),
  quantconnect: payload =>
    fieldsOf(payload).success === true &&
    verified(
      'Authentification QuantConnect confirmée. Les licences de données et fonctions cloud restent à vérifier.',
    ),
  nasdaqDataLink: payload =>
    holdsApple(payload) &&
    verified(
      'Échantillon gratuit SF2 d’AAPL reçu. Les autres tables et droits Nasdaq Data Link ne sont pas validés.',
    ),
};

/** What an answer that refuses nothing proves: only the data that the test asked for confirm the connection. */
export function validate(id: ProviderId, payload: unknown): ApiTestResult {
  // `||` and not `??`: a failed check yields false, which must fall back too, as does a provider
  // without a check.
  return (
    validations[id]?.(payload) || {
      status: 'limited',
      kind: 'unverified',
      message: 'Réponse reçue mais données de validation absentes ou incompatibles ; connexion non validée.',
    }
  );
}
