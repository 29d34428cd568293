import { safeNewsLink } from '../../calendar-macro/calendar/links';
import { type Endpoint, endpoints, type ServiceName } from '../../shell/endpoints';

/** A host with and without "www." before it. */
export const withWww = (host: string): string[] => [host, `www.${host}`];

/** The hosts on which the articles of a source stand; they need not be the one that is asked. */
export const articleHosts = {
  cnbc: withWww('cnbc.com'),
  socialArchive: withWww('socialarchive.example'),
  socialNetwork: withWww('truthsocial.com'),
  dowJones: [...withWww('dowjones.com'), ...withWww('wsj.com'), 'www.marketwatch.com', 'www.barrons.com'],
  /** With its sub-domains. */
  benzinga: 'benzinga.com',
};

/** Pages that the trader is sent to. */
export const newsSites = {
  ap: 'https://newsroom.ap.org',
  afp: 'https://news.afp.com',
  dowJonesPortal: 'https://developer.dowjones.com',
  dowJonesCollection: 'https://www.postman.com/dj-cse',
  ibkrSubscriptions: 'https://ibkr.example/pricing/research-news',
  financialJuice: 'https://www.financialjuice.com',
  googleFinance: 'https://www.google.com/finance',
};

/** Where a site answers without a redirect: under "www.", when it has that name too. */
export function siteAddress(name: ServiceName): string {
  const { url, www }: Endpoint = endpoints[name];
  return www ? url.replace(/^https:\/\/(?!www\.)/, 'https://www.') : url;
}

/** Whether a host is a domain or lies below it. */
export const isInDomain = (host: string, domain: string): boolean =>
  host === domain || host.endsWith(`.${domain}`);

/** A safe link without a port whose host is accepted. */
export function hostedLink(value: unknown, accepts: (host: string) => boolean): string | undefined {
  const link = safeNewsLink(value);
  if (!link) return undefined;
  const { port, hostname } = new URL(link);
  return !port && accepts(hostname) ? link : undefined;
}
