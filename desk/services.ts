import type { ServiceName } from '../src/shell/endpoints';

/** Where the desk answers for the outside services, below its own address. */
export const deskServices = {
  vevozuduApi: '/api',
  vevozuduHubs: '/hubs',
  twilio: '/sms',
  // The clients add the port: `/relays/port:8765`.
  loopback: '/relays/port',
  fxMacroData: '/fxmacrodata',
  alphaVantage: '/alphavantage',
  eodhd: '/providers/eodhd',
  finnhub: '/providers/finnhub',
  financialModelingPrep: '/providers/fmp',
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
} satisfies Partial<Record<ServiceName, string>>;

/** The address of each simulated service for a page of the desk. */
export function deskAddresses(origin: string): Record<keyof typeof deskServices, string> {
  const { vevozuduHubs, ...rest } = deskServices;
  const web = Object.entries(rest).map(([name, path]) => [name, origin + path]);
  return { ...Object.fromEntries(web), vevozuduHubs: origin.replace('http', 'ws') + vevozuduHubs };
}
