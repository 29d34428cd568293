/*
 * Fetches one US company's fundamentals from EODHD and hands the decoded body to
 * `parseEodhdFundamentals`. The symbol and key are checked before a request is sent; HTTP
 * statuses, then errors told inside the body, are turned into `ServiceError` kinds. The same `now`
 * serves for the retry time and for the parsing, so one reading has one clock.
 */
import { calendarDay, hour, minute } from '../../../market-time/time/clock';
import { retryAfter } from '../../../shell/net/retry-after';
import { ServiceError } from '../../../shell/net/service-error';
import { fieldsOf } from '../../../shell/values/records';
import type { FundamentalsRecord } from '../../fundamentals/record';
import { isUsableKey } from '../access';
import { sendToEodhd } from '../client';
import { parseEodhdFundamentals } from './record';

/**
 * Joined by commas into one query value, with members such as `Financials::Balance_Sheet::yearly`.
 * Cash flow is asked for by year only, so quarterly reports can't count on its figures.
 */
const filter = [
  'General,Highlights,Valuation,SharesStats,Technicals,Earnings,InsiderTransactions,AnalystRatings',
  ...['Balance_Sheet', 'Income_Statement'].flatMap(section =>
    ['quarterly', 'yearly', 'currency_symbol'].map(member => `Financials::${section}::${member}`),
  ),
  'Financials::Cash_Flow::yearly,Financials::Cash_Flow::currency_symbol',
].join();

/** The failure of a reading without a key. */
export const missingKey = (): ServiceError =>
  new ServiceError('rights', 'Configure ta clé EODHD dans API Data → EODHD, puis enregistre-la.');

function statusFailure({ status, headers }: Response, now: number): ServiceError {
  // The wait is held between a minute and a day: 5,000 ms becomes a minute, and 0 falls back to an
  // hour.
  if (status === 429)
    return new ServiceError('quota', 'Quota EODHD atteint. Les relevés mémorisés restent disponibles.', {
      retryAt: now + Math.min(calendarDay, Math.max(minute, retryAfter(headers) || hour)),
    });
  if ([401, 402, 403].includes(status))
    return new ServiceError(
      'rights',
      'Clé ou accès Fundamentals EODHD refusé. Vérifie la clé et les droits de ton abonnement dans API Data.',
    );
  const kind = status === 404 ? 'invalid' : 'network';
  return new ServiceError(kind, `Fondamentaux EODHD : réponse indisponible (HTTP ${status}).`);
}

function readBody(text: string): unknown {
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    throw new ServiceError('invalid', 'Fondamentaux EODHD : réponse JSON inexploitable.');
  }
  // A successful status may still carry a refusal in its body.
  const { error, message } = fieldsOf(body);
  if (!error && !message) return body;
  // Serialising both members lets the pattern search nested values too; "API limit reached" gives
  // `quota`, wording without a match gives `rights`.
  const kind = /limit|quota|too many/i.test(JSON.stringify([error, message])) ? 'quota' : 'rights';
  throw new ServiceError(kind, 'Fondamentaux EODHD refusés : vérifie les droits et le quota du compte.');
}

/** Reads a company's figures, with the statements that had been filed by `now`. */
export async function fetchEodhdFundamentals(
  symbol: string,
  { token, signal, now = Date.now() }: { token: string | undefined; signal?: AbortSignal; now?: number },
): Promise<FundamentalsRecord> {
  // The symbol goes into the path unescaped, so this pattern also keeps out slashes and question
  // marks; `BRK-B` passes, `brk` doesn't.
  if (!/^[A-Z][A-Z\d.-]{0,14}$/.test(symbol)) throw new ServiceError('invalid', 'Symbole EODHD non valide.');
  if (!isUsableKey(token)) throw missingKey();
  const path = `v1.1/fundamentals/${symbol}.US`;
  const body = await sendToEodhd(path, { filter }, { token, signal }, async response => {
    if (!response.ok) throw statusFailure(response, now);
    return readBody(await response.text());
  }).catch(error => {
    // Failures already classified by the handler keep their kind; only then is a cancellation told
    // apart from a lost connection.
    if (error instanceof ServiceError) throw error;
    if (signal?.aborted) throw new DOMException('Chargement interrompu.', 'AbortError');
    throw new ServiceError(
      'network',
      'Fondamentaux EODHD indisponibles. Vérifie la connexion ; les relevés précédents sont conservés.',
    );
  });
  return parseEodhdFundamentals(body, symbol, now);
}
