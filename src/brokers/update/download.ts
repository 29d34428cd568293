import { type Fingerprint, ReleaseDownloadError, type ReleaseManifest } from './manifest';
import { interrupted, readReleaseArchive } from './release-site';
import { downloadsArea, type SavedRelease, saveRelease } from './saved-file';

/** Downloads a release and saves it, but only once all of it has matched the manifest. */
export async function downloadQuorvantelisRelease(
  manifest: ReleaseManifest,
  onStatus: (text: string) => void,
): Promise<SavedRelease & Fingerprint> {
  const { version, bytes, sha256 } = manifest;
  try {
    // Fails before the long download rather than after it.
    downloadsArea();
    onStatus(`Téléchargement de Quorvantelis v${version}…`);
    const saved = await saveRelease(await readReleaseArchive(manifest, onStatus), version);
    return { ...saved, bytes, sha256 };
  } catch (error) {
    throw error instanceof ReleaseDownloadError ? error : interrupted();
  }
}
