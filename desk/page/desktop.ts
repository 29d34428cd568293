import { host } from '../../src/shell/host';
import { writeFirstSettings } from '../demo/first-settings';
import { enterExtension } from '../extension/enter';
import { enterPage } from './enter';

const facts = await (location.protocol === 'chrome-extension:' ? enterExtension() : enterPage());
const { storage } = host();

if (localStorage.getItem('desk.run') !== facts.run) {
  await storage.session.clear();
  // The workstation opens signed in; it moves the key into its vault by itself.
  const savedLogin = { userName: 'demo', apiKey: 'demo', rememberKey: true, autoConnect: true };
  await Promise.all([
    facts.signedIn && storage.local.set({ savedLogin }),
    writeFirstSettings(storage, facts),
  ]);
  localStorage.setItem('desk.run', facts.run);
}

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
