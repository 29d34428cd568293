import { setEndpoints } from '../../src/shell/endpoints';
import type { DeskFacts } from '../demo/installation';
import { installDemoKeys } from '../demo/keys';
import { loadSampleArchive } from '../demo/sample-archive';
import { deskAddresses } from '../services';
import { playClock, playWorkerClocks } from './clock';
import { createHost } from './host';

const facts = (await (await fetch('/desk/facts')).json()) as DeskFacts;
playClock(facts.clock);
playWorkerClocks(facts.clock);
const host = createHost(facts);
Object.assign(globalThis, { chrome: host });

// A browser opens six connections to one host: under its other name, the public feeds can't hold up the market.
const feedOrigin = location.origin.replace('127.0.0.1', 'localhost');
const addresses = Object.entries(deskAddresses(location.origin)).map(([name, address]) => [
  name,
  address.includes('/press/feeds/') ? address.replace(location.origin, feedOrigin) : address,
]);
setEndpoints(Object.fromEntries(addresses));

if (localStorage.getItem('desk.run') !== facts.run) {
  await host.storage.session.clear();
  // The workstation opens signed in; it moves the key into its vault by itself.
  const savedLogin = { userName: 'demo', apiKey: 'demo', rememberKey: true, autoConnect: true };
  await Promise.all([
    facts.signedIn && host.storage.local.set({ savedLogin }),
    facts.demoKeys && installDemoKeys(host.storage),
  ]);
  localStorage.setItem('desk.run', facts.run);
}
if (facts.sampleArchive) loadSampleArchive(facts.sampleArchive);

// What a page does that embeds the panel.
if (new URLSearchParams(location.search).has('embedded'))
  document.documentElement.dataset.embeddedZirivez = '';

document.querySelector<HTMLElement>('[data-platform-workspace]')!.hidden = false;
if (document.documentElement.dataset.platformView === 'nasdaq') {
  const { openNasdaqWindow } = await import('../../src/nasdaq100/window');
  openNasdaqWindow();
} else {
  const { startPanel } = await import('../../src/panel/start');
  // For the console, and for the tests that compare what the page knows with the market.
  Object.assign(globalThis, { panel: await startPanel() });
}
