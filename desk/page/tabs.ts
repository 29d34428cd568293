import type { ExtensionHost } from '../../src/shell/host';

/** A page of the simulated sites holds a lock of this name, with its id and address, as long as it is open. */
const lockPrefix = 'desk.tab ';
const patience = 3000;

/** The browser's tabs, as far as they show the simulated sites (`vevozudu/site/tab.js` is their end). */
export function createTabs(extensionId: string): Pick<ExtensionHost, 'tabs' | 'scripting'> {
  const channel = new BroadcastChannel('desk.tabs');
  const waiting = new Map<string, (answer: unknown) => void>();
  channel.addEventListener(
    'message',
    ({ data }) => 'answer' in data && waiting.get(data.call)?.(data.answer),
  );

  function ask(tab: number, question: object): Promise<unknown> {
    const call = crypto.randomUUID();
    return new Promise((resolve, reject) => {
      waiting.set(call, resolve);
      setTimeout(() => {
        waiting.delete(call);
        reject(new Error('Receiving end does not exist.'));
      }, patience);
      channel.postMessage({ tab, call, extensionId, ...question });
    });
  }

  return {
    tabs: {
      // All simulated sites share one host: only the path tells the press from the broker's sites.
      async query({ url = [] }) {
        const isPress = (text: string) => text.includes('/press/');
        const { held = [] } = await navigator.locks.query();
        return held.flatMap(({ name = '' }) =>
          name.startsWith(lockPrefix) && isPress(name) === isPress(String(url))
            ? JSON.parse(name.slice(lockPrefix.length))
            : [],
        );
      },
      create: async ({ url }) => open(url, '_blank'),
      update: async () => undefined,
      sendMessage: (id, message) => ask(id, { message }),
    },
    scripting: {
      executeScript: async ({ target, func, args }) => [
        { result: await ask(target.tabId, { script: String(func), args }) },
      ],
    },
  };
}
