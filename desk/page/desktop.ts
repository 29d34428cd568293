import { setEndpoints } from '../../src/shell/endpoints';
import { deskAddresses } from '../services';
import { type PlayedClock, playClock, playWorkerClocks } from './clock';
import { createHost } from './host';

/** What the desk tells a page that opens. */
interface DeskFacts {
  clock: PlayedClock;
  version: string;
  /** Changes with every start of the desk: what a browser session kept is over then. */
  run: string;
}

const facts = (await (await fetch('/desk/facts')).json()) as DeskFacts;
playClock(facts.clock);
playWorkerClocks(facts.clock);
const host = createHost(facts.version);
Object.assign(globalThis, { chrome: host });

setEndpoints(deskAddresses(location.origin));

if (localStorage.getItem('desk.run') !== facts.run) {
  await host.storage.session.clear();
  // The workstation opens signed in; it moves the key into its vault by itself.
  const savedLogin = { userName: 'demo', apiKey: 'demo', rememberKey: true, autoConnect: true };
  await host.storage.local.set({ savedLogin });
  localStorage.setItem('desk.run', facts.run);
}

document.querySelector<HTMLElement>('[data-platform-workspace]')!.hidden = false;
if (document.documentElement.dataset.platformView === 'nasdaq') {
  const { openNasdaqWindow } = await import('../../src/nasdaq100/window');
  openNasdaqWindow();
} else {
  const { startPanel } = await import('../../src/panel/start');
  // For the console, and for the tests that compare what the page knows with the market.
  Object.assign(globalThis, { panel: await startPanel() });
}
