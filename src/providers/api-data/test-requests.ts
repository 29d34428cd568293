import { endpoints, type ServiceName } from '../../shell/endpoints';
import type { ProviderId } from './registry';

/** The saved or typed values of one provider, by field. */
export type Credentials = Readonly<Record<string, string>>;

/** Why a test ends before its request leaves; the message is for the trader. */
export class TestIssue extends Error {
  readonly kind: 'credentials' | 'crypto' | 'security';

  constructor(kind: TestIssue['kind'], message: string) {
    super(message);
    this.name = 'TestIssue';
    this.kind = kind;
  }
}

/** The one request of a connection test. */
export interface TestRequest {
  url: string;
  method?: 'POST';
  headers: Record<string, string>;
  body?: string;
}

const longestValue = 4096;
const notPrintable = /\p{Cc}/u;
const placeholder = /^(demo|your[ _-]?(api[ _-]?)?(key|token)|insert[ _-]?(key|token)[ _-]?here)$/i;
const json = { Accept: 'application/json' };

function clean(value: string | undefined, label = 'Clé API'): string {
  const text = value?.trim();
  if (!text) throw new TestIssue('credentials', `${label} manquant.`);
  if (text.length > longestValue || notPrintable.test(text))
    throw new TestIssue('credentials', `${label} invalide.`);
  if (placeholder.test(text))
    throw new TestIssue(
      'credentials',
      'Utilise ta clé personnelle ; une clé de démonstration ne valide pas ton compte.',
    );
  return text;
}

/** An address of a service. A key only leaves over a secure connection, or to a program of this machine. */
function address(service: ServiceName, path: string, query: Record<string, string> = {}): string {
  const url = new URL(endpoints[service].url + path);
  if (url.protocol !== 'https:' && url.hostname !== '127.0.0.1')
    throw new TestIssue('security', 'Adresse de test non autorisée.');
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  return url.href;
}

/** QuantConnect gets a digest of the token and the time; the token itself stays here. */
async function quantConnectRequest(credentials: Credentials): Promise<TestRequest> {
  const user = clean(credentials.userId, 'Identifiant utilisateur');
  const token = clean(credentials.token, 'Token API');
  if (!/^\d{1,20}$/.test(user) || /^0+$/.test(user))
    throw new TestIssue('credentials', 'L’identifiant QuantConnect doit être un entier positif.');
  if (!globalThis.crypto?.subtle)
    throw new TestIssue('crypto', 'Le chiffrement nécessaire à QuantConnect est indisponible.');
  const time = String(Math.floor(Date.now() / 1000));
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(`${token}:${time}`));
  const hash = Array.from(new Uint8Array(digest), byte => byte.toString(16).padStart(2, '0')).join('');
  return {
    url: address('quantConnect', '/api/v2/authenticate'),
    method: 'POST',
    headers: {
      ...json,
      'Content-Type': 'application/json',
      Timestamp: time,
      Authorization: `Basic ${btoa(`${user}:${hash}`)}`,
    },
    body: '{}',
  };
}

const plans: Partial<Record<ProviderId, (credentials: Credentials) => TestRequest | Promise<TestRequest>>> = {
  eodhd: ({ apiKey }) => ({
    url: address('eodhd', '/api/user', { fmt: 'json', api_token: clean(apiKey) }),
    headers: json,
  }),
  finnhub: ({ apiKey }) => ({
    url: address('finnhub', '/api/v1/stock/profile2', { symbol: 'AAPL', token: clean(apiKey) }),
    headers: json,
  }),
  fmp: ({ apiKey }) => ({
    url: address('financialModelingPrep', '/stable/profile', { symbol: 'AAPL' }),
    headers: { ...json, apikey: clean(apiKey) },
  }),
  // On this route the provider checks the key only in the query, not in a header.
  eulerpool: ({ apiKey }) => ({
    url: address('eulerpool', '/api/1/equity/profile/US0378331005', { token: clean(apiKey) }),
    headers: json,
  }),
  nasdaqDataLink: ({ apiKey }) => ({
    url: address('nasdaqDataLink', '/api/v3/datatables/SHARADAR/SF2.json', {
      api_key: clean(apiKey),
      ticker: 'AAPL',
      'filingdate.gte': '2019-09-01',
      'filingdate.lte': '2019-12-31',
      'qopts.per_page': '1',
    }),
    headers: json,
  }),
  quantconnect: quantConnectRequest,
};

/** The request that tests a provider's credentials; fails with a `TestIssue` when they can't be right. */
export async function planRequest(id: ProviderId, credentials: Credentials): Promise<TestRequest> {
  const plan = plans[id];
  if (!plan) throw new TestIssue('credentials', 'Fournisseur non pris en charge.');
  return plan(credentials);
}
