import type { HostDownload, HostDownloads } from '../../src/shell/host';

const loadedKey = 'desk.version';

const readComputer = async (): Promise<{ installed: string; downloads: HostDownload[] }> =>
  (await fetch('/releases/computer')).json();

/** The browser's downloads area: the desk keeps the files, so that its connector can judge them. */
export function createDownloads(extension: string): HostDownloads {
  return {
    async download({ url, filename }) {
      const body = await (await fetch(url)).blob();
      const query = new URLSearchParams({ url, filename, extension });
      return (await fetch(`/releases/computer/downloads?${query}`, { method: 'POST', body })).json();
    },
    async search({ id, filenameRegex = '' }) {
      const { downloads } = await readComputer();
      const fits = (file: HostDownload) => file.id === (id ?? file.id) && file.filename.match(filenameRegex);
      return downloads.filter(fits).reverse();
    },
    show() {
      throw new Error('The desk has no file manager.');
    },
  };
}

/** The extension as it was last loaded in this run of the desk: an installed version shows only after a reload. */
export function loadExtension({ run, version }: { run: string; version: string }) {
  const loaded = JSON.parse(localStorage.getItem(loadedKey) ?? '{}');
  const channel = new BroadcastChannel('desk.reload');
  channel.addEventListener('message', () => location.reload());
  return {
    version: loaded.run === run ? String(loaded.version) : version,
    async reload(): Promise<void> {
      localStorage.setItem(loadedKey, JSON.stringify({ run, version: (await readComputer()).installed }));
      channel.postMessage('reload');
      location.reload();
    },
  };
}
