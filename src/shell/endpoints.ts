/** One outside service: its address with its scheme, and what the hosts are told about it. */
export interface Endpoint {
  url: string;
  /** The site answers under its name with "www." before it, too. */
  www?: true;
  /** The one path that the extension asks the browser for, where it is not the whole site. */
  path?: string;
  /** Granted at installation, or by a click of the trader when a feature first needs it. */
  grant: 'install' | 'click';
  /** The native part of the Android host makes no requests to it. */
  bridged?: false;
}

/**
 * Where each service is: the one table behind the clients, the manifest and what the Android host lets through. An
 * installation names its services here; the simulated outside world replaces addresses through `setEndpoints`.
 */
export const endpoints = {
  vevozuduWeb: { url: 'https://vevozudu.example', www: true, grant: 'install' },
  vevozuduApi: { url: 'https://api.vevozudu.example/api', grant: 'install' },
  vevozuduHubs: { url: 'wss://rtc.vevozudu.example/hubs', grant: 'install' },
  zirivezDashboard: { url: 'https://dashboard.zirivez.example', grant: 'click' },

  // Programs on the trader's own computer; each client adds the port of its relay.
  loopback: { url: 'http://127.0.0.1', grant: 'click', bridged: false },
  releases: { url: 'https://releases.quorvantelis.example', grant: 'click', bridged: false },

  finviz: { url: 'https://finviz.example', grant: 'install' },
  finvizElite: { url: 'https://elite.finviz.example', grant: 'click' },
  eodhd: { url: 'https://eodhd.example', grant: 'click' },
  eodhdRealtime: { url: 'wss://ws.eodhd.example', grant: 'click', bridged: false },
  alphaVantage: { url: 'https://alphavantage.example', grant: 'click' },
  alpaca: { url: 'https://data.alpaca.example', grant: 'click' },
  finnhub: { url: 'https://finnhub.example', grant: 'click' },
  financialModelingPrep: { url: 'https://financialmodelingprep.example', grant: 'click' },
  eulerpool: { url: 'https://eulerpool.example', grant: 'click' },
  quantConnect: { url: 'https://quantconnect.example', grant: 'click' },
  nasdaqDataLink: { url: 'https://data.nasdaq.example', grant: 'click' },
  slickcharts: { url: 'https://slickcharts.example', grant: 'click' },
  google: { url: 'https://google.example', grant: 'click' },
  sec: { url: 'https://sec.example', grant: 'click' },
  secData: { url: 'https://data.sec.example', grant: 'click' },

  fred: { url: 'https://fred.example', grant: 'click' },
  fxMacroData: { url: 'https://fxmacrodata.example', grant: 'click' },
  forexFactory: { url: 'https://forexfactory.example', path: '/calendar', grant: 'install' },
  forexFactoryFeed: {
    url: 'https://feed.forexfactory.example',
    path: '/ff_calendar_thisweek.json',
    grant: 'install',
  },
  federalReserve: { url: 'https://federalreserve.example', grant: 'install' },
  laborStatistics: { url: 'https://bls.example', grant: 'install' },
  bankOfCanada: { url: 'https://bankofcanada.example', grant: 'install' },
  europeanCentralBank: { url: 'https://ecb.example', grant: 'install' },
  bankOfEngland: { url: 'https://bankofengland.example', grant: 'install' },
  bankOfJapan: { url: 'https://boj.example', grant: 'install' },

  cnbc: { url: 'https://cnbc.example', www: true, grant: 'install' },
  guardian: { url: 'https://guardian.example', grant: 'install' },
  bbc: { url: 'https://feeds.bbc.example', grant: 'install' },
  googleNews: { url: 'https://news.google.example', grant: 'install' },
  yahooFinance: { url: 'https://feeds.yahoo.example', grant: 'install' },
  newYorkTimes: { url: 'https://rss.nytimes.example', grant: 'install' },
  socialArchive: { url: 'https://socialarchive.example', grant: 'install' },
  dowJones: { url: 'https://api.dowjones.example', grant: 'click' },
  ap: { url: 'https://api.ap.example', grant: 'click' },
  afp: { url: 'https://api.afp.example', grant: 'click' },
  benzinga: { url: 'https://api.benzinga.example', grant: 'click', bridged: false },

  // On Android the web view itself asks for translations.
  myMemory: { url: 'https://api.mymemory.example', path: '/get', grant: 'install', bridged: false },
  twilio: { url: 'https://api.twilio.example', grant: 'click' },
} satisfies Record<string, Endpoint>;

/** The name of a known service. */
export type ServiceName = keyof typeof endpoints;

/** Points services at other addresses; called before any feature makes a request. */
export function setEndpoints(addresses: Partial<Record<ServiceName, string>>): void {
  for (const [name, url] of Object.entries(addresses)) endpoints[name as ServiceName].url = url;
}

function hostNames({ url, www }: Endpoint): string[] {
  const { hostname } = new URL(url);
  return www ? [hostname, `www.${hostname}`] : [hostname];
}

/** What the extension asks the browser for to reach a service; such a pattern holds for every port. */
export function originPatterns(name: ServiceName): string[] {
  const service: Endpoint = endpoints[name];
  const scheme = /^(https|wss):/.test(service.url) ? 'https' : 'http';
  return hostNames(service).map(host => `${scheme}://${host}${service.path ?? '/*'}`);
}

/** The origin patterns of all services that are granted at one moment. */
export function grantedPatterns(grant: Endpoint['grant']): string[] {
  const names = Object.keys(endpoints) as ServiceName[];
  return names.filter(name => endpoints[name].grant === grant).flatMap(originPatterns);
}

/** The hosts to which the native part of the Android host makes requests. */
export function bridgedHosts(): string[] {
  return Object.values<Endpoint>(endpoints)
    .filter(service => service.bridged !== false)
    .flatMap(hostNames);
}
