/*
 * Holds the installed version and the list of downloads in memory, with no real file behind the
 * paths. A release arrives through `save`, which records its size and digest. A later message to
 * `connector` must name the same path, size and digest before `install` changes the version. The
 * faults are looked up during each call, so a change to them shows in the next answer.
 */
import type { HostDownload } from '../../src/shell/host';
import type { ServiceWorld } from '../world';
import { digestOf } from './release';

const home = 'C:\\Users\\Trader';

/** The trader's computer as an update meets it: the browser's downloads, and the connector that installs them. */
export function createComputer({ clock, faults }: ServiceWorld, first: string, published: string) {
  const downloads: (HostDownload & { sha256: string })[] = [];
  let installed = first;

  function install(version: string, path: string, copyToDesktop: unknown) {
    // With the wrong-version fault the answer still says that it installed, but `version` stays
    // the old one. A caller learns of it by comparing versions.
    if (faults.releases.installer !== 'wrong-version') installed = version;
    const desktopCopy = copyToDesktop ? `${home}\\Desktop\\Quorvantelis v${version}.zip` : undefined;
    return { ok: true, installed: true, version: installed, selectedZip: path, desktopCopy };
  }

  return {
    state: () => ({ installed, downloads }),

    save(asked: URLSearchParams, bytes: Buffer): number {
      const name = asked.get('filename')!;
      const url = asked.get('url')!;
      // The id is the position in the list. The first download keeps its name, and each later .zip
      // gets its id, so a second `a.zip` is stored as `a (1).zip`. The connector looks files up by
      // path and needs them to differ.
      const id = downloads.length;
      downloads.push({
        id,
        url,
        finalUrl: url,
        filename: `${home}\\Downloads\\${id ? name.replace(/\.zip$/, ` (${id}).zip`) : name}`,
        state: faults.releases.cancelledFile ? 'interrupted' : 'complete',
        danger: faults.releases.unsafeFile ? 'uncommon' : 'safe',
        exists: true,
        startTime: new Date(clock.now()).toISOString(),
        fileSize: bytes.length,
        bytesReceived: bytes.length,
        byExtensionId: asked.get('extension')!,
        sha256: digestOf(bytes),
      });
      return id;
    },

    connector(message: Record<string, unknown>): object {
      const { installer } = faults.releases;
      // Comes before any look at the message, so even a check gets this refusal.
      if (installer === 'too-old') return { ok: false, error: 'Action inconnue.' };
      // Needs no earlier download: the published version and a path made here go straight to
      // `install`. The cancelled fault acts on this action alone.
      if (message.action === 'install-extension-update') {
        if (installer === 'cancelled') return { ok: true, cancelled: true };
        return install(
          published,
          `${home}\\Documents\\Quorvantelis v${published}.zip`,
          message.copyToDesktop,
        );
      }
      // Must stand before the search for a file, or a check that names no download would get the
      // digest error.
      if (message.mode === 'check') return { ok: true, automatic: true, sha256: true };
      const file = downloads.find(({ filename }) => filename === message.downloadedPath);
      // The size is compared strictly, so a number sent as a string does not match.
      if (!file || file.sha256 !== message.downloadSha256 || file.fileSize !== message.downloadBytes)
        return { ok: false, error: 'Le ZIP ne correspond pas à son empreinte.' };
      // A download record holds no version, so the version comes from the message.
      return install(String(message.releaseVersion), file.filename, message.copyToDesktop);
    },
  };
}
