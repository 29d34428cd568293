import { calendarDay as day } from '../../../market-time/time/clock';
import { pause } from '../../../shell/abortable';
import { endpoints } from '../../../shell/endpoints';
import { host, type StorageArea } from '../../../shell/host';
import { isTimeout } from '../../../shell/net/failures';
import { isAllowed } from '../../../shell/net/permission';
import { request, type ServiceRequest } from '../../../shell/net/request';
import { retryAfter } from '../../../shell/net/retry-after';
import { ServiceError } from '../../../shell/net/service-error';
import type { FundamentalsRecord } from '../record';
import { secPublicOrigins } from './access';
import { cikValue, cleanText, member } from './facts';
import { normalizeSECRecord, type SecReading } from './record';

/** An issuer of the SEC's directory. */
export interface SecIssuer {
  cik: string;
  name?: string;
}

/** What is asked of the SEC. */
export interface SecRequest extends Omit<SecReading, 'symbol'> {
  /** The name to send; see `ensureSecPublicAccess`. */
  userAgent: string;
  signal?: AbortSignal;
  /** The issuer's number, where it is known. */
  cik?: string;
}

/** Reads one company after another from the SEC's public data. */
export interface SecSource {
  fetch(symbol: string, request: SecRequest): Promise<FundamentalsRecord>;
}

/** Where the local storage area holds the directory of the issuers. */
export const secTickerCacheKey = 'secCompanyTickersV1';

const leastPause = 60_000;
const invalid = (message: string) => new ServiceError('invalid', message);
const late = () => new ServiceError('network', 'SEC : délai de réponse dépassé. Réessaie ultérieurement.');

const symbolKey = (symbol: unknown) =>
  String(symbol ?? '')
    .trim()
    .toUpperCase()
    .replaceAll('.', '-');

/** Reads the directory of the issuers, in either of its two forms. */
export function parseSECTickers(file: unknown): Map<string, SecIssuer> {
  if (typeof file !== 'object' || !file) throw invalid('Répertoire officiel SEC absent ou invalide.');
  const [fields, data] = [member(file, 'fields'), member(file, 'data')];
  const rows: unknown[] =
    Array.isArray(fields) && Array.isArray(data)
      ? data.map(cells => Object.fromEntries(fields.map((field, index) => [field, cells?.[index]])))
      : Object.values(file);
  const issuers = new Map<string, SecIssuer>();
  for (const row of rows) {
    const key = symbolKey(member(row, 'ticker'));
    const cik = cikValue(member(row, 'cik_str') ?? member(row, 'cik'));
    const name = cleanText(member(row, 'title') ?? member(row, 'name'));
    if (/^[A-Z\d][A-Z\d-]{0,14}$/.test(key) && cik) issuers.set(key, { cik, name });
  }
  if (!issuers.size) throw invalid('Aucun symbole exploitable dans le répertoire SEC.');
  return issuers;
}

/** How long an answer asks to wait, in ms; at least a minute. */
function retryDelay(response: Response): number {
  return Math.max(leastPause, retryAfter(response.headers) ?? 0);
}

/** Connects to the SEC. Requests leave one at a time, a second apart. */
export function createSecFundamentalSource({
  fetcher,
  storage = host().storage.local,
  spacingMs = 1000,
  timeout = 20_000,
}: {
  fetcher?: ServiceRequest['fetcher'];
  storage?: StorageArea;
  spacingMs?: number;
  timeout?: number;
} = {}): SecSource {
  let directory: { fetchedAt: number; issuers: Map<string, SecIssuer> } | undefined;
  let restored: Promise<void> | undefined;
  let queue: Promise<unknown> = Promise.resolve();
  let lastStart = 0;
  let blockedUntil = 0;

  const isFresh = (fetchedAt: unknown) => {
    const age = Date.now() - Number(fetchedAt);
    return age >= 0 && age < day;
  };

  async function restore(): Promise<void> {
    try {
      const { [secTickerCacheKey]: stored } = await storage.get(secTickerCacheKey);
      const fetchedAt = Number(member(stored, 'fetchedAt'));
      const tickers = member(stored, 'tickers');
      if (!isFresh(fetchedAt) || typeof tickers !== 'object') return;
      const rows = Object.entries(tickers ?? {}).map(([ticker, issuer]) => ({ ticker, ...issuer }));
      directory = { fetchedAt, issuers: parseSECTickers(rows) };
    } catch {
      // Without a directory a new one is loaded.
    }
  }

  async function readJson(address: string, { userAgent, signal }: SecRequest): Promise<unknown> {
    signal?.throwIfAborted();
    if (Date.now() < blockedUntil)
      throw new ServiceError('quota', 'SEC : limite temporaire ; attendre avant une nouvelle requête.', {
        retryAt: blockedUntil,
      });
    await pause(Math.min(spacingMs, lastStart + spacingMs - Date.now()), signal);
    lastStart = Date.now();

    const headers = { Accept: 'application/json', 'User-Agent': userAgent };
    try {
      const text = await request(address, { fetcher, headers, timeout, signal }, async response => {
        refuseStatus(response);
        return response.text();
      });
      try {
        return JSON.parse(text);
      } catch {
        throw invalid('SEC : réponse JSON inexploitable.');
      }
    } catch (error) {
      signal?.throwIfAborted();
      if (error instanceof ServiceError) throw error;
      if (isTimeout(error)) throw late();
      throw new ServiceError(
        'network',
        'SEC inaccessible. Vérifie la connexion et les autorisations de l’extension ; le serveur peut refuser cet accès.',
      );
    }
  }

  function refuseStatus(response: Response): void {
    const { status } = response;
    if (status === 403)
      throw new ServiceError(
        'rights',
        'SEC : accès refusé (403). Vérifie le contact déclaré et les autorisations. Aucun contournement ni nouvelle tentative automatique.',
      );
    if (status === 429) {
      blockedUntil = Date.now() + retryDelay(response);
      throw new ServiceError(
        'quota',
        'SEC : trop de requêtes. Chargement suspendu ; données précédentes conservées.',
        { retryAt: blockedUntil },
      );
    }
    if (status === 404) throw invalid('SEC : aucun fichier Company Facts pour cet émetteur.');
    if (!response.ok) throw new ServiceError('network', `SEC : réponse HTTP ${status || 'inconnue'}.`);
  }

  async function cikOf(symbol: string, asked: SecRequest): Promise<string> {
    const known = cikValue(asked.cik);
    if (known) return known;
    if (!directory || !isFresh(directory.fetchedAt)) {
      const file = await readJson(`${endpoints.sec.url}/files/company_tickers.json`, asked);
      directory = { fetchedAt: Date.now(), issuers: parseSECTickers(file) };
      const stored = { fetchedAt: directory.fetchedAt, tickers: Object.fromEntries(directory.issuers) };
      await storage.set({ [secTickerCacheKey]: stored }).catch(() => {});
    }
    const issuer = directory.issuers.get(symbolKey(symbol));
    if (!issuer) throw invalid(`SEC : symbole ${symbol.slice(0, 16)} absent du répertoire officiel.`);
    return issuer.cik;
  }

  async function load(symbol: string, asked: SecRequest): Promise<FundamentalsRecord> {
    asked.signal?.throwIfAborted();
    const allowed = await isAllowed({ origins: secPublicOrigins() }, 'allowed');
    if (!allowed)
      throw new ServiceError('rights', 'Autorise les sources publiques SEC avec le bouton Charger.');
    if (!/[^\s@]+@[^\s@]+\.[^\s@]/.test(asked.userAgent))
      throw new ServiceError(
        'rights',
        'SEC : renseigne un contact courriel pour déclarer cet accès automatisé.',
      );
    await (restored ??= restore());
    const cik = await cikOf(symbol, asked);
    const file = await readJson(`${endpoints.secData.url}/api/xbrl/companyfacts/CIK${cik}.json`, asked);
    if (cikValue(member(file, 'cik')) !== cik)
      throw invalid('SEC : CIK reçu différent de l’émetteur demandé.');
    return normalizeSECRecord(file, { ...asked, symbol });
  }

  return {
    fetch(symbol, asked) {
      const result = queue.then(() => load(symbol, asked));
      queue = result.catch(() => {});
      return result;
    },
  };
}
