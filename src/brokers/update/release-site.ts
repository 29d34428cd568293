import { endpoints, isOwnComputer } from '../../shell/endpoints';
import { limitedBody, TooLong } from '../../shell/net/limited-body';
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

/** Where the releases are published. */
export const releaseSiteOrigin = (): string => endpoints.releases.url;

const maximumManifestBytes = 16 * 1024;
const timeLimit = 60_000;

const unavailable = () =>
  new ReleaseDownloadError('Le canal de mise à jour Quorvantelis est temporairement indisponible.');
const signIn = () =>
  new ReleaseDownloadError(
    'Connecte-toi à Quorvantelis Web avec le compte autorisé, puis réessaie la mise à jour.',
    true,
  );

async function requestRelease(path: string): Promise<Response> {
  const url = new URL(releaseSiteOrigin() + path);
  // The digests come from the same site as the code that they vouch for: nobody on the way may write either.
  if (url.protocol !== 'https:' && !isOwnComputer(url))
    throw new ReleaseDownloadError('L’adresse du canal de mise à jour Quorvantelis doit être en https.');
  const answer = await fetch(url.href, {
    // The site serves only a trader who is signed in.
    credentials: 'include',
    redirect: 'manual',
    cache: 'no-store',
    signal: AbortSignal.timeout(timeLimit),
  }).catch(() => {
    throw unavailable();
  });
  const { status } = answer;
  if (status === 401 || status === 403 || answer.type === 'opaqueredirect' || (status >= 300 && status < 400))
    throw signIn();
  if (!answer.ok || answer.redirected || answer.url !== url.href) throw unavailable();
  if (/^text\/html/i.test(answer.headers.get('Content-Type') ?? '')) throw signIn();
  return answer;
}

/** Reads a body of which so many bytes were announced. */
async function readBounded(answer: Response, most: number): Promise<Uint8Array<ArrayBuffer>> {
  if (!answer.body)
    throw new ReleaseDownloadError('Le canal de mise à jour Quorvantelis a renvoyé un fichier vide.');
  return limitedBody(answer, most).catch(error => {
    throw error instanceof TooLong
      ? new ReleaseDownloadError('La taille du téléchargement Quorvantelis dépasse la taille annoncée.')
      : interrupted();
  });
}

/** The failure of a download that broke off for a reason of the platform's own. */
export const interrupted = () =>
  new ReleaseDownloadError('Le téléchargement automatique du ZIP Quorvantelis a été interrompu.');

async function matchesDigest(bytes: Uint8Array<ArrayBuffer>, expected: string): Promise<boolean> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  return Array.from(digest, byte => byte.toString(16).padStart(2, '0')).join('') === expected.toLowerCase();
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** What the site says of its newest release. */
export async function readReleaseManifest(): Promise<ReleaseManifest> {
  const answer = await requestRelease('/updates/latest.json');
  const text = new TextDecoder().decode(await readBounded(answer, maximumManifestBytes));
  if (text.trimStart().startsWith('<')) throw signIn();
  return checkedManifest(parsed(text));
}

/** The ZIP of a release, once every part and the whole have matched their digests. */
export async function readReleaseArchive(
  manifest: ReleaseManifest,
  onStatus: (text: string) => void,
): Promise<Uint8Array<ArrayBuffer>> {
  const { version, bytes, sha256, parts } = checkedManifest(manifest);
  const archive = new Uint8Array(bytes);
  let done = 0;
  for (const [index, part] of parts.entries()) {
    const answer = await requestRelease(`/updates/${version}/part-${String(index + 1).padStart(2, '0')}.bin`);
    const read = await readBounded(answer, part.bytes);
    if (read.length < part.bytes)
      throw new ReleaseDownloadError('Le téléchargement de Quorvantelis est incomplet.');
    if (!(await matchesDigest(read, part.sha256)))
      throw new ReleaseDownloadError('Une partie du téléchargement Quorvantelis est endommagée.');
    archive.set(read, done);
    done += part.bytes;
    onStatus(`Téléchargement de Quorvantelis v${version} · ${Math.floor((100 * done) / bytes)} %`);
  }
  if (!(await matchesDigest(archive, sha256)))
    throw new ReleaseDownloadError('Le ZIP Quorvantelis ne correspond pas à l’empreinte publiée.');
  return archive;
}
