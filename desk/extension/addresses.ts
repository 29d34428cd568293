import { endpoints, type ServiceName } from '../../src/shell/endpoints';
import { deskAddresses } from '../services';

/** The file of the packed extension that holds the port of its desk. */
export const portFile = 'desk-port.json';

/** The host under which the extension asks the desk about the desk itself. */
export const deskHost = 'desk.localhost';

/** Without https the workstation takes releases only from this machine's number. */
const byNumber = [endpoints.loopback, endpoints.releases].map(({ url }) => new URL(url).hostname);

/**
 * The name of this machine that stands for a service's host. The desk answers under every name, but the browser grants
 * each by itself, and keeps the answer from an extension that lacks the grant.
 */
export const localHost = (host: string): string =>
  byNumber.includes(host) ? '127.0.0.1' : `${host}.localhost`;

/** An address on the desk for every service, each under a host of its own. */
export function extensionAddresses(port: number): Record<ServiceName, string> {
  const addresses = deskAddresses(`http://127.0.0.1:${port}`);
  for (const name of Object.keys(addresses) as ServiceName[])
    addresses[name] = addresses[name].replace('127.0.0.1', localHost(new URL(endpoints[name].url).hostname));
  return addresses;
}
