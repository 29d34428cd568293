import { endpoints, type ServiceName } from '../src/shell/endpoints';

/** Where the desk answers for the outside services, below its own address. */
const deskServices = {
  vevozuduApi: '/api',
  vevozuduHubs: '/hubs',
  vevozuduWeb: '/site',
  zirivezDashboard: '/site',
  twilio: '/sms',
  // The clients add the port: `/relays/port:8765`.
  loopback: '/relays/port',
  releases: '/releases',
  fxMacroData: '/fxmacrodata',
  alphaVantage: '/alphavantage',
  fred: '/fred',
  eodhd: '/providers/eodhd',
  eodhdRealtime: '/providers/eodhd',
  finnhub: '/providers/finnhub',
  financialModelingPrep: '/providers/fmp',
  companyLogos: '/providers/logos',
  eulerpool: '/providers/eulerpool',
  quantConnect: '/providers/quantconnect',
  nasdaqDataLink: '/providers/datalink',
  google: '/providers/google',
  finviz: '/finviz',
  finvizElite: '/finviz-elite',
  sec: '/sec',
  secData: '/sec',
  slickcharts: '/slickcharts',
  alpaca: '/alpaca',
  forexFactory: '/forexfactory',
  forexFactoryFeed: '/forexfactory',
  guardian: '/press/feeds/guardian',
  bbc: '/press/feeds/bbc',
  federalReserve: '/press/feeds/federalReserve',
  laborStatistics: '/press/feeds/laborStatistics',
  bankOfCanada: '/press/feeds/bankOfCanada',
  europeanCentralBank: '/press/feeds/europeanCentralBank',
  bankOfEngland: '/press/feeds/bankOfEngland',
  bankOfJapan: '/press/feeds/bankOfJapan',
  yahooFinance: '/press/feeds/yahooFinance',
  newYorkTimes: '/press/feeds/newYorkTimes',
  socialArchive: '/press/feeds/socialArchive',
  googleNews: '/press/feeds/googleNews',
  cnbc: '/press/cnbc',
  ap: '/press/ap',
  afp: '/press/afp',
  dowJones: '/press/dowjones',
  benzinga: '/press/benzinga',
  financialJuice: '/press/widget',
  myMemory: '/press/translate',
} satisfies Record<ServiceName, string>;

/** An address on the desk for every service, so that none is ever asked itself. */
export function deskAddresses(origin: string): Record<ServiceName, string> {
  const addresses = Object.entries(deskServices).map(([name, path]) => [
    name,
    (endpoints[name as ServiceName].url.startsWith('ws') ? origin.replace('http', 'ws') : origin) + path,
  ]);
  return Object.fromEntries(addresses);
}

/** Where the desk answers for a real address; an address of no service stays as it is. */
export function toDesk(address: string, origin: string): string {
  const addresses = deskAddresses(origin);
  for (const [name, { url }] of Object.entries(endpoints))
    for (const base of 'www' in endpoints[name as ServiceName] ? [url, url.replace('//', '//www.')] : [url])
      if (address.startsWith(base) && /^([/?:]|$)/.test(address.slice(base.length)) && name !== 'loopback')
        return addresses[name as ServiceName] + address.slice(base.length);
  return address;
}
