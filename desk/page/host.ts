import { endpoints } from '../../src/shell/endpoints';
import type {
  ExtensionHost,
  HostEvent,
  HostPermissions,
  StorageArea,
  StorageChanges,
} from '../../src/shell/host';
import { answerRequest } from '../../src/shell/storage/storage-request';
import type { BrowserFaults } from '../faults';

type Area = 'local' | 'session';

function event<Args extends unknown[]>() {
  const listeners = new Set<(...args: Args) => void>();
  return {
    addListener: (listener: (...args: Args) => void) => void listeners.add(listener),
    removeListener: (listener: (...args: Args) => void) => void listeners.delete(listener),
    tell(...args: Args) {
      for (const listener of listeners) listener(...args);
    },
  };
}

/** Everything is allowed, but for Finviz while the faults withhold it. */
function createPermissions(): ExtensionHost['permissions'] {
  // All services of the desk share one host: only a path tells the patterns of these two from the others.
  for (const site of [endpoints.finviz, endpoints.finvizElite]) Object.assign(site, { path: '/finviz*' });
  const onAdded = event<[HostPermissions]>();

  /** The faults, where they stand against a request. */
  async function withheld({ origins = [] }: HostPermissions): Promise<BrowserFaults | undefined> {
    if (!origins.some(origin => origin.endsWith('/finviz*'))) return undefined;
    const { browser } = await (await fetch('/desk/faults')).json();
    return browser.withholdFinviz ? browser : undefined;
  }

  return {
    contains: async wanted => !(await withheld(wanted)),
    async request(wanted) {
      const faults = await withheld(wanted);
      if (!faults) return true;
      if (faults.failPrompt) throw new Error('The permission prompt could not be shown.');
      if (faults.refuseFinviz) return false;
      const body = JSON.stringify({ browser: { withholdFinviz: false } });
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
export function createHost(version: string): ExtensionHost {
  const changed = event<[StorageChanges, Area]>();
  const areas = { local: event<[StorageChanges]>(), session: event<[StorageChanges]>() };
  const tell = (area: Area, changes: StorageChanges) => {
    if (!Object.keys(changes).length) return;
    areas[area].tell(changes);
    changed.tell(changes, area);
  };
  const parse = (text: string | null) => (text === null ? undefined : JSON.parse(text));
  const change = (oldText: string | null, newText: string | null) => ({
    ...(oldText === null ? {} : { oldValue: parse(oldText) }),
    ...(newText === null ? {} : { newValue: parse(newText) }),
  });

  const createArea = (area: Area): StorageArea => {
    const prefix = `desk.${area}.`;
    const keys = () =>
      Object.keys(localStorage).flatMap(name => (name.startsWith(prefix) ? name.slice(prefix.length) : []));
    const write = (values: [string, string | null][]) => {
      const changes: StorageChanges = {};
      for (const [key, text] of values) {
        const before = localStorage.getItem(prefix + key);
        if (before === text) continue;
        if (text === null) localStorage.removeItem(prefix + key);
        else localStorage.setItem(prefix + key, text);
        changes[key] = change(before, text);
      }
      queueMicrotask(() => tell(area, changes));
    };
    return {
      get: async request => answerRequest(request, keys, key => parse(localStorage.getItem(prefix + key))),
      set: async values =>
        write(
          Object.entries(values).flatMap(([key, value]) =>
            value === undefined ? [] : [[key, JSON.stringify(value)]],
          ),
        ),
      remove: async gone => write([gone].flat().map(key => [key, null])),
      clear: async () => write(keys().map(key => [key, null])),
      onChanged: areas[area] as HostEvent<(changes: StorageChanges) => void>,
    };
  };

  addEventListener('storage', ({ key, oldValue, newValue }) => {
    const [, area, name] = key?.match(/^desk\.(local|session)\.(.*)$/s) ?? [];
    if (area) tell(area as Area, { [name]: change(oldValue, newValue) });
  });

  return {
    storage: { local: createArea('local'), session: createArea('session'), onChanged: changed },
    runtime: {
      id: 'abcdefghijklmnop'.repeat(2),
      getManifest: () => ({ name: 'Quorvantelis', version }),
      getURL: path => new URL(path, location.origin).href,
      async sendNativeMessage(_, message) {
        const reply = await fetch('/relays/connector', { method: 'POST', body: JSON.stringify(message) });
        if (!reply.ok) throw new Error('Specified native messaging host not found.');
        return reply.json();
      },
    },
    permissions: createPermissions(),
    declarativeNetRequest: { updateSessionRules: async () => {} },
    windows: {
      async create({ url, width = 1200, height = 800, state }) {
        const size = state === 'fullscreen' ? [screen.availWidth, screen.availHeight] : [width, height];
        return open(url, '_blank', `popup,width=${size[0]},height=${size[1]}`);
      },
    },
    tabs: {
      query: async () => [],
      create: async ({ url }) => open(url, '_blank'),
      update: async () => undefined,
      sendMessage: async () => undefined,
    },
  };
}
