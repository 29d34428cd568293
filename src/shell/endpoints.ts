/** One outside service: its address with its scheme, and what the hosts are told about it. */
export interface Endpoint {
  url: string;
  /** The site answers under its name with "www." before it, too. */
  www?: true;
  /** The one path that the extension asks the browser for, where it is not the whole site. */
  path?: string;
  /** Granted at installation, or by a click of the trader when a feature first needs it. Pictures need no grant. */
  grant?: 'install' | 'click';
  /** The native part of the Android host makes no requests to it. */
  bridged?: false;
}

/**
 * Where each service is: the one table behind the clients, the manifest and what the Android host lets through. An
 * address in `.example` is a placeholder. An installation names its own in `services.json`; the simulated outside world
 * replaces all of them through `setEndpoints`.
 */
export const endpoints = {
  vevozuduWeb: { url: 'https://vevozudu.example', www: true, grant: 'install' },
  vevozuduApi: { url: 'https://api.vevozudu.example/api', grant: 'install' },
  vevozuduHubs: { url: 'wss://rtc.vevozudu.example/hubs', grant: 'install' },
  zirivezDashboard: { url: 'https://dashboard.zirivez.example', grant: 'click' },

  // Programs on the trader's own computer; each client adds the port of its relay.
  loopback: { url: 'http://127.0.0.1', grant: 'click', bridged: false },
  releases: { url: 'https://releases.quorvantelis.example', grant: 'click', bridged: false },

  finviz: { url: 'https://finviz.com', grant: 'install' },
  finvizElite: { url: 'https://elite.finviz.com', grant: 'click' },
  eodhd: { url: 'https://eodhd.com', grant: 'click' },
  eodhdRealtime: { url: 'wss://ws.eodhistoricaldata.com', grant: 'click', bridged: false },
  alphaVantage: { url: 'https://www.alphavantage.co', grant: 'click' },
  alpaca: { url: 'https://data.alpaca.markets', grant: 'click' },
  finnhub: { url: 'https://finnhub.io', grant: 'click' },
  financialModelingPrep: { url: 'https://financialmodelingprep.com', grant: 'click' },
  companyLogos: { url: 'https://images.financialmodelingprep.com', bridged: false },
  eulerpool: { url: 'https://api.eulerpool.com', grant: 'click' },
  quantConnect: { url: 'https://www.quantconnect.com', grant: 'click' },
  nasdaqDataLink: { url: 'https://data.nasdaq.com', grant: 'click' },
  slickcharts: { url: 'https://www.slickcharts.com', grant: 'click' },
  google: { url: 'https://www.google.com', grant: 'click' },
  sec: { url: 'https://www.sec.gov', grant: 'click' },
  secData: { url: 'https://data.sec.gov', grant: 'click' },

  fred: { url: 'https://fred.stlouisfed.org', grant: 'click' },
  fxMacroData: { url: 'https://api.fxmacrodata.com', grant: 'click' },
  forexFactory: { url: 'https://www.forexfactory.com', path: '/calendar', grant: 'install' },
  forexFactoryFeed: {
    url: 'https://nfs.faireconomy.media',
    path: '/ff_calendar_thisweek.json',
    grant: 'install',
  },
  federalReserve: { url: 'https://www.federalreserve.gov', grant: 'install' },
  laborStatistics: { url: 'https://www.bls.gov', grant: 'install' },
  bankOfCanada: { url: 'https://www.bankofcanada.ca', grant: 'install' },
  europeanCentralBank: { url: 'https://www.ecb.europa.eu', grant: 'install' },
  bankOfEngland: { url: 'https://www.bankofengland.co.uk', grant: 'install' },
  bankOfJapan: { url: 'https://www.boj.or.jp', grant: 'install' },

  cnbc: { url: 'https://cnbc.com', www: true, grant: 'install' },
  guardian: { url: 'https://www.theguardian.com', grant: 'install' },
  bbc: { url: 'https://feeds.bbci.co.uk', grant: 'install' },
  googleNews: { url: 'https://news.google.com', grant: 'install' },
  yahooFinance: { url: 'https://feeds.finance.yahoo.com', grant: 'install' },
  newYorkTimes: { url: 'https://rss.nytimes.com', grant: 'install' },
  socialArchive: { url: 'https://socialarchive.example', grant: 'install' },
  dowJones: { url: 'https://api.dowjones.com', grant: 'click' },
  ap: { url: 'https://api.ap.org', grant: 'click' },
  afp: { url: 'https://afp-apicore-prod.afp.com', grant: 'click' },
  financialJuice: { url: 'https://feed.financialjuice.com', grant: 'click', bridged: false },
  benzinga: { url: 'wss://api.benzinga.com', grant: 'click', bridged: false },

  // On Android the web view itself asks for translations.
  myMemory: { url: 'https://api.mymemory.translated.net', path: '/get', grant: 'install', bridged: false },
  twilio: { url: 'https://api.twilio.com', grant: 'click' },
} satisfies Record<string, Endpoint>;

/** The name of a known service. */
export type ServiceName = keyof typeof endpoints;

/** Points services at other addresses; called before any feature makes a request. */
export function setEndpoints(addresses: Partial<Record<ServiceName, string>>): void {
  for (const [name, url] of Object.entries(addresses)) endpoints[name as ServiceName].url = url;
}

/** What the build was told in `services.json`. */
declare const installedAddresses: Partial<Record<ServiceName, string>> | undefined;
if (typeof installedAddresses !== 'undefined') setEndpoints(installedAddresses);

/** What goes to such an address never leaves this computer, and needs no encryption. */
export const isOwnComputer = ({ hostname }: URL): boolean =>
  hostname === '127.0.0.1' || hostname === 'localhost';

function hostNames({ url, www }: Endpoint): string[] {
  const { hostname } = new URL(url);
  // An installation may name it as the browser shows it.
  const bare = hostname.replace(/^www\./, '');
  return www ? [bare, `www.${bare}`] : [hostname];
}

/** What the extension asks the browser for to reach a service; such a pattern holds for every port. */
export function originPatterns(name: ServiceName): string[] {
  const service: Endpoint = endpoints[name];
  const scheme = /^(https|wss):/.test(service.url) ? 'https' : 'http';
  return hostNames(service).map(host => `${scheme}://${host}${service.path ?? '/*'}`);
}

/** The origin patterns of all services that are granted at one moment. */
export function grantedPatterns(grant: 'install' | 'click'): string[] {
  const names = Object.keys(endpoints) as ServiceName[];
  return names.filter(name => (endpoints[name] as Endpoint).grant === grant).flatMap(originPatterns);
}

/** The hosts to which the native part of the Android host makes requests. */
export function bridgedHosts(): string[] {
  return Object.values<Endpoint>(endpoints)
    .filter(service => service.bridged !== false)
    .flatMap(hostNames);
}
