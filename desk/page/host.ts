import { eventListeners as event } from '../../src/shell/android/storage';
import { endpoints } from '../../src/shell/endpoints';
import type { ExtensionHost, HostPermissions } from '../../src/shell/host';
import type { BrowserFaults } from '../switches/browser';
import { createStorage } from './storage';
import { createTabs } from './tabs';
import { createDownloads, loadExtension } from './update';

const extensionId = 'abcdefghijklmnop'.repeat(2);

const withholding: Record<string, keyof BrowserFaults> = {
  '/finviz*': 'withholdFinviz',
  '/press/*': 'withholdNews',
};

/** Everything is allowed, but for Finviz and the sources of news while the faults withhold them. */
function createPermissions(): ExtensionHost['permissions'] {
  // All services of the desk share one host: only a path tells the patterns of these from the others.
  for (const site of [endpoints.finviz, endpoints.finvizElite]) Object.assign(site, { path: '/finviz*' });
  for (const name of ['cnbc', 'ap', 'afp', 'dowJones', 'benzinga'] as const)
    Object.assign(endpoints[name], { path: '/press/*' });
  const switchOf = ({ origins = [] }: HostPermissions) =>
    origins.flatMap(origin => withholding[origin.replace(/^.*?\/\/[^/]*/, '')] ?? [])[0];
  const onAdded = event<[HostPermissions]>();

  /** The faults, where they stand against a request. */
  async function withheld(wanted: HostPermissions): Promise<BrowserFaults | undefined> {
    if (!switchOf(wanted)) return undefined;
    const { browser } = await (await fetch('/desk/faults')).json();
    return browser[switchOf(wanted)] ? browser : undefined;
  }

  return {
    contains: async wanted => !(await withheld(wanted)),
    async request(wanted) {
      if (!navigator.userActivation.isActive)
        throw new Error('This function must be called during a user gesture');
      const faults = await withheld(wanted);
      if (!faults) return true;
      if (faults.failPrompt) throw new Error('The permission prompt could not be shown.');
      if (faults.refuseFinviz) return false;
      const body = JSON.stringify({ browser: { [switchOf(wanted)]: false } });
      await fetch('/desk/faults', { method: 'POST', body });
      onAdded.tell(wanted);
      return true;
    },
    onAdded,
    onRemoved: event(),
  };
}

/**
 * The extension host on this machine: storage whose changes reach all windows, permissions as the faults allow, windows
 * by `window.open`. The desktop connector answers at the desk's own address.
 */
export function createHost(installation: { run: string; version: string }): ExtensionHost {
  const { version, reload } = loadExtension(installation);
  return {
    storage: createStorage(),
    runtime: {
      id: extensionId,
      getManifest: () => ({ name: 'Quorvantelis', version }),
      getURL: path => new URL(path, location.origin).href,
      reload,
      async sendNativeMessage(_, message) {
        const installs = (message as { action: string }).action.endsWith('extension-update');
        const connector = installs ? '/releases/computer/connector' : '/relays/connector';
        const reply = await fetch(connector, { method: 'POST', body: JSON.stringify(message) });
        if (!reply.ok) throw new Error('Specified native messaging host not found.');
        return reply.json();
      },
    },
    permissions: createPermissions(),
    downloads: createDownloads(extensionId),
    declarativeNetRequest: { updateSessionRules: async () => {} },
    windows: {
      async create({ url, width = 1200, height = 800, state }) {
        const size = state === 'fullscreen' ? [screen.availWidth, screen.availHeight] : [width, height];
        return open(url, '_blank', `popup,width=${size[0]},height=${size[1]}`);
      },
    },
    ...createTabs(extensionId),
  };
}
