/** One outside service: its address with its scheme, and what the extension asks the browser for it. */
export interface Endpoint {
  url: string;
  /** Origin pattern of the manifest, where it is not the whole origin of `url`. */
  pattern?: string;
  /** Granted at installation, or by a click of the trader when a feature first needs it. */
  grant: 'install' | 'click';
}

/** Where each service is. The simulated outside world replaces entries through `setEndpoints`. */
export const endpoints = {
  vevozuduApi: { url: 'https://api.vevozudu.example/api', grant: 'install' },
  vevozuduHubs: { url: 'wss://rtc.vevozudu.example/hubs', grant: 'install' },
  vevozuduWeb: { url: 'https://vevozudu.example', grant: 'install' },
} satisfies Record<string, Endpoint>;

/** The name of a known service. */
export type ServiceName = keyof typeof endpoints;

/** Points services at other addresses; called before any feature makes a request. */
export function setEndpoints(addresses: Partial<Record<ServiceName, string>>): void {
  for (const [name, url] of Object.entries(addresses)) endpoints[name as ServiceName].url = url;
}
