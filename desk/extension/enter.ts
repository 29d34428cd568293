/*
 * Reads the port packed with the extension, asks the desk there for its facts, and then sets the
 * page's clock, workers, service addresses and sample archive by them.
 */
import { setEndpoints } from '../../src/shell/endpoints';
import type { DeskFacts } from '../demo/installation';
import { sampleLock, storeSampleArchive } from '../demo/sample-archive';
import { playClock } from '../page/clock';
import { deskHost, extensionAddresses, portFile } from './addresses';
import { playExtensionThreads } from './threads';

/** Points a page of the packed extension at its desk. The host stays the browser's own. */
export async function enterExtension(): Promise<DeskFacts> {
  const port: number = await (await fetch(`/${portFile}`)).json();
  const desk = `http://${deskHost}:${port}`;
  const facts: DeskFacts = await (await fetch(`${desk}/desk/facts`)).json();
  playClock(facts.clock);
  // Only workers made after this call start through the played thread.
  playExtensionThreads(facts.clock, sampleLock);
  setEndpoints(extensionAddresses(port));
  if (facts.sampleArchive) storeSampleArchive(facts.sampleArchive, desk);
  return facts;
}
