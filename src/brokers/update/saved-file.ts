import { minute } from '../../market-time/time/clock';
import { pause } from '../../shell/abortable';
import { type HostDownload, host } from '../../shell/host';
import { fieldsOf } from '../../shell/values/records';
import { isReleaseVersion, ReleaseDownloadError } from './release-site';

/** Where the last ZIP lies. */
export interface Receipt {
  version: string;
  path: string;
  /** Its id in the browser's downloads area. */
  downloadId?: number;
  desktopCopy?: string;
}

const pollMs = 500;
const downloadTimeoutMs = 5 * minute;
const recentDownloadMs = 15 * minute;

const isDownloadId = (id: unknown): id is number => Number.isInteger(id) && (id as number) >= 0;

/** The browser puts a number behind a name that is taken. */
const releaseFilenamePattern = (version: string) =>
  `Quorvantelis v${version.replaceAll('.', '\\.')}( \\([1-9]\\d{0,5}\\))?\\.zip`;

const isPlainName = (name: string) =>
  /^[^<>:"|?*]*[^<>:"|?*. ]$/.test(name) && [...name].every(sign => sign >= ' ');

/** Whether a path names the ZIP of a version on a drive of this computer, and leads nowhere else. */
export function localReleasePath(path: unknown, version: string): boolean {
  if (typeof path !== 'string' || path.length > 32_767 || !/^[a-z]:[\\/]/i.test(path)) return false;
  const names = path.slice(3).split(/[\\/]/);
  return names.every(isPlainName) && new RegExp(`^${releaseFilenamePattern(version)}$`).test(names.at(-1)!);
}

const safeSavedFile = ({ exists, danger }: HostDownload) =>
  exists === true && (danger === 'safe' || danger === 'deepScannedSafe');

/** The downloads area; fails while the trader hasn't allowed it. */
export function downloadsArea() {
  const { downloads, runtime } = host();
  if (!downloads || !runtime?.id)
    throw new ReleaseDownloadError('Chrome n’autorise pas l’accès au téléchargement.');
  return { downloads, runtime };
}

/** The path of the file, once the browser confirms that it saved these very bytes. */
async function savedRelease(id: number, url: string, version: string, bytes: number): Promise<string> {
  const { downloads, runtime } = downloadsArea();
  for (let elapsed = 0; elapsed <= downloadTimeoutMs; elapsed += pollMs) {
    const [item] = await downloads.search({ id });
    if (item) {
      const isOurs = item.id === id && item.url === url && item.byExtensionId === runtime.id;
      if (!isOurs || (item.finalUrl && item.finalUrl !== url))
        throw new ReleaseDownloadError('Chrome n’a pas confirmé la provenance du ZIP.');
      if (item.state === 'interrupted')
        throw new ReleaseDownloadError('Chrome a interrompu l’enregistrement du ZIP.');
    }
    if (item?.state === 'complete') {
      if (item.finalUrl !== url || !safeSavedFile(item))
        throw new ReleaseDownloadError('Chrome n’a pas confirmé que le ZIP pouvait être installé.');
      // The browser writes -1 for a size that it doesn't know.
      const size = (item.fileSize ?? -1) >= 0 ? item.fileSize : item.bytesReceived;
      if (size !== bytes || !localReleasePath(item.filename, version))
        throw new ReleaseDownloadError(
          'Le fichier enregistré ne correspond pas au ZIP Quorvantelis vérifié.',
        );
      return item.filename;
    }
    await pause(pollMs);
  }
  throw new ReleaseDownloadError('Le délai d’enregistrement du ZIP Quorvantelis est dépassé.');
}

/** Saves a verified ZIP through the downloads area. */
export async function saveRelease(archive: Uint8Array<ArrayBuffer>, version: string): Promise<Receipt> {
  const url = URL.createObjectURL(new Blob([archive], { type: 'application/zip' }));
  try {
    const downloadId = await downloadsArea().downloads.download({
      url,
      filename: `Quorvantelis v${version}.zip`,
      saveAs: false,
      conflictAction: 'uniquify',
    });
    if (!isDownloadId(downloadId))
      throw new ReleaseDownloadError('Chrome n’a pas pu enregistrer le téléchargement Quorvantelis.');
    return { version, downloadId, path: await savedRelease(downloadId, url, version, archive.length) };
  } finally {
    URL.revokeObjectURL(url);
  }
}

/** The ZIP of a version that this extension saved in the last minutes, if any. Never fails. */
export async function findRecentQuorvantelisDownload(
  version: string,
  now = Date.now(),
): Promise<Receipt | undefined> {
  if (!isReleaseVersion(version)) return undefined;
  const cutoff = now - recentDownloadMs;
  try {
    const { downloads, runtime } = downloadsArea();
    const ownAddress = `blob:${runtime.getURL('')}`;
    const listed = await downloads.search({
      state: 'complete',
      exists: true,
      filenameRegex: `[\\\\/]${releaseFilenamePattern(version)}$`,
      startedAfter: new Date(cutoff).toISOString(),
      orderBy: ['-startTime'],
      limit: 10,
    });
    const found = listed.find(
      item =>
        isDownloadId(item.id) &&
        Date.parse(item.startTime) >= cutoff &&
        Date.parse(item.startTime) <= now &&
        item.state === 'complete' &&
        safeSavedFile(item) &&
        item.byExtensionId === runtime.id &&
        item.url.startsWith(ownAddress) &&
        item.url !== ownAddress &&
        item.finalUrl === item.url &&
        localReleasePath(item.filename, version),
    );
    return found && { version, path: found.filename, downloadId: found.id };
  } catch {
    // The trader may never have allowed the downloads, or have taken that back.
    return undefined;
  }
}

/** Where the local area keeps the receipt. */
export const receiptKey = 'quorvantelisLastReleaseDownload';

/** Whether a value is a version as the connector may write it, leading zeros included. */
export const validVersion = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{1,5}(\.\d{1,5}){2}$/.test(value);

const isPath = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** The receipt in a stored or received value; none without a version and a path. */
export function readReceipt(value: unknown): Receipt | undefined {
  const { version, path, downloadId, desktopCopy } = fieldsOf(value);
  if (!validVersion(version) || !isPath(path)) return undefined;
  return {
    version,
    path,
    ...(isDownloadId(downloadId) && { downloadId }),
    ...(isPath(desktopCopy) && { desktopCopy }),
  };
}
