import { fieldsOf } from '../../shell/values/records';
import { isDownloadId } from './saved-file';

/** Where the local area keeps the receipt. */
export const receiptKey = 'quorvantelisLastReleaseDownload';

/** Where the last ZIP lies. */
export interface Receipt {
  version: string;
  path: string;
  downloadId?: number;
  desktopCopy?: string;
}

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
