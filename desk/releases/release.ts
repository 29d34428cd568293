import { createHash } from 'node:crypto';

/** The SHA-256 of some bytes, as manifests write it. */
export const digestOf = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/** The version after another. */
export const nextVersion = (version: string): string => version.replace(/\d+$/, last => String(+last + 1));

/** A small release of three parts. Nobody unpacks it, so its bytes only name it. */
export function createRelease(version: string) {
  const parts = [300_000, 300_000, 150_001].map((size, index) =>
    Buffer.alloc(size, `${version} part ${index} `),
  );
  const fingerprint = (bytes: Buffer) => ({ bytes: bytes.length, sha256: digestOf(bytes) });
  return {
    parts,
    manifest: { version, ...fingerprint(Buffer.concat(parts)), parts: parts.map(fingerprint) },
  };
}
