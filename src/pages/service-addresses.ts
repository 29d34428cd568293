import { endpoints, isOwnComputer, type ServiceName } from '../shell/endpoints';
import { isRecord } from '../shell/values/records';

/** The addresses that an installation gives its services. */
export type ServiceAddresses = Partial<Record<ServiceName, string>>;

function checkAddress(name: ServiceName, address: unknown): string {
  const scheme = endpoints[name].url.startsWith('ws') ? 'ws' : 'http';
  const url = typeof address === 'string' && URL.canParse(address) ? new URL(address) : undefined;
  // Keys and tokens travel to these addresses: in the clear only within this computer.
  const isSafe = url?.protocol === `${scheme}s:` || (url?.protocol === `${scheme}:` && isOwnComputer(url));
  if (!url || !isSafe || url.username || url.password || url.search || url.hash)
    throw new Error(
      `services.json: "${name}" needs an address like ${scheme}s://host/path, without login or query.`,
    );
  return (url.origin + url.pathname).replace(/\/+$/, '');
}

/** Reads the text of `services.json`. Fails with a line for each thing that is wrong. */
export function parseServiceAddresses(text: string): ServiceAddresses {
  let record: unknown;
  let reason = '';
  try {
    // Some editors write a mark before the text.
    record = JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch (error) {
    reason = ` (${(error as Error).message})`;
  }
  if (!isRecord(record)) throw new Error(`services.json: not a JSON object of names and addresses${reason}.`);
  const addresses: ServiceAddresses = {};
  const faults: string[] = [];
  for (const [name, address] of Object.entries(record))
    try {
      if (!Object.hasOwn(endpoints, name))
        throw new Error(`services.json: no service is named "${name}"; src/shell/endpoints.ts lists them.`);
      addresses[name as ServiceName] = checkAddress(name as ServiceName, address);
    } catch (error) {
      faults.push((error as Error).message);
    }
  if (faults.length) throw new Error(faults.join('\n'));
  return addresses;
}

/** The services that have no real address yet. */
export function placeholderServices(): ServiceName[] {
  const names = Object.keys(endpoints) as ServiceName[];
  return names.filter(name => new URL(endpoints[name].url).hostname.endsWith('.example'));
}
