import { setEndpoints } from '../../src/shell/endpoints';
import type { DeskFacts } from '../demo/installation';
import { loadSampleArchive } from '../demo/sample-archive';
import { deskAddresses } from '../services';
import { playClock, playWorkerClocks } from './clock';
import { createHost } from './host';

/** Points a page that the desk serves at the desk, under an imitation of the extension host. */
export async function enterPage(): Promise<DeskFacts> {
  const facts: DeskFacts = await (await fetch('/desk/facts')).json();
  playClock(facts.clock);
  playWorkerClocks(facts.clock);
  Object.assign(globalThis, { chrome: createHost(facts) });

  // A browser opens six connections to one host: under its other name, the public feeds can't hold up the market.
  const feedOrigin = location.origin.replace('127.0.0.1', 'localhost');
  const addresses = Object.entries(deskAddresses(location.origin)).map(([name, address]) => [
    name,
    address.includes('/press/feeds/') ? address.replace(location.origin, feedOrigin) : address,
  ]);
  setEndpoints(Object.fromEntries(addresses));
  if (facts.sampleArchive) loadSampleArchive(facts.sampleArchive);
  return facts;
}
