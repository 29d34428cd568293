import { fieldsOf } from '../../shell/values/records';

/** A failure of a release's download; its message can be shown as it is. */
export class ReleaseDownloadError extends Error {
  readonly signInRequired: boolean;

  constructor(message: string, signInRequired = false) {
    super(message);
    this.signInRequired = signInRequired;
    this.name = 'ReleaseDownloadError';
  }
}

/** The size and the SHA-256 digest of some bytes. */
export interface Fingerprint {
  bytes: number;
  sha256: string;
}

/** What the release site says of its newest release; the parts in their order make the ZIP. */
export interface ReleaseManifest extends Fingerprint {
  version: string;
  parts: Fingerprint[];
}

const maximumPartBytes = 24 * 1024 * 1024;
const maximumReleaseBytes = 512 * 1024 * 1024;
const maximumParts = 99;
const versionPattern = /^(0|[1-9]\d{0,4})(\.(0|[1-9]\d{0,4})){2}$/;
const digestPattern = /^[\da-f]{64}$/i;

/** Whether a value is the version of a release. */
export const isReleaseVersion = (value: unknown): value is string =>
  typeof value === 'string' && versionPattern.test(value);

function isFingerprint(value: unknown, largest: number): value is Fingerprint {
  const { bytes, sha256 } = fieldsOf(value);
  const fits = typeof bytes === 'number' && Number.isInteger(bytes) && bytes >= 1 && bytes <= largest;
  return fits && typeof sha256 === 'string' && digestPattern.test(sha256);
}

/** The manifest in a served value; fails when any of it is unsound. */
export function checkedManifest(value: unknown): ReleaseManifest {
  const { version, parts } = fieldsOf(value);
  const isSound =
    isReleaseVersion(version) &&
    isFingerprint(value, maximumReleaseBytes) &&
    Array.isArray(parts) &&
    parts.length <= maximumParts &&
    parts.every(part => isFingerprint(part, maximumPartBytes)) &&
    parts.reduce((sum, { bytes }) => sum + bytes, 0) === value.bytes;
  if (!isSound)
    throw new ReleaseDownloadError(
      'La version ou les fichiers annoncés par le canal Quorvantelis sont invalides.',
    );
  return { version, bytes: value.bytes, sha256: value.sha256.toLowerCase(), parts };
}
