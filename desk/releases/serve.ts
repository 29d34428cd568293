/*
 * Serves a simulated release site and the computer that installs from it, over one HTTP handler.
 * One release is built at the start, and its version is also what the computer takes as published.
 * A client reads the manifest, fetches the parts, then hands the file to the computer's routes.
 * Site faults change what is sent and leave the stored release as it is, so lifting a fault brings
 * back the right bytes.
 */
import { buffer, text } from 'node:stream/consumers';
import { version } from '../../package.json';
import { spoil } from '../spoil';
import type { Service } from '../stand-ins';
import type { ServiceWorld } from '../world';
import { createComputer } from './computer';
import { createRelease, nextVersion } from './release';

const page =
  '<!doctype html><meta charset="utf-8"><title>Quorvantelis Web</title><h1>Quorvantelis Web (simulé)</h1>';

/** The release site, one version ahead, below `/updates`; the computer that takes its releases below `/computer`. */
export function createReleases(world: ServiceWorld): Service {
  const { faults } = world;
  // The last run of digits goes up as a number: 1.4.9 leads to 1.4.10.
  const { manifest, parts } = createRelease(nextVersion(version));
  const computer = createComputer(world, version, manifest.version);

  function servedManifest() {
    const { site } = faults.releases;
    if (site === 'nothing-new') return { ...manifest, version };
    // Only the digest of the whole is replaced. The digests of the parts still match, so the
    // mismatch shows once the parts are joined.
    return site === 'wrong-digest' ? { ...manifest, sha256: '0'.repeat(64) } : manifest;
  }

  function servedPart(part: Buffer): Buffer {
    const { site } = faults.releases;
    // Compared by identity, so faults touch the middle part alone. Its 300,000 bytes become
    // 299,999 or 300,001, or keep their number with a zero in front. That zero is a real change,
    // because each part begins with the text of the version.
    if (part !== parts[1]) return part;
    if (site === 'short-part') return part.subarray(1);
    if (site === 'long-part') return Buffer.concat([part, Buffer.of(0)]);
    return site === 'spoiled-part' ? Buffer.concat([Buffer.of(0), part.subarray(1)]) : part;
  }

  return async (request, response, path) => {
    const send = (type: string, body: string | Buffer) =>
      void response.writeHead(200, { 'Content-Type': type, 'Cache-Control': 'no-store' }).end(body);
    const json = (value: unknown) => send('application/json', JSON.stringify(value));
    const refuse = (status: number, headers = {}) => void response.writeHead(status, headers).end();

    // The computer's routes come before the site's faults, so they keep answering while the site
    // is spoiled.
    if (path === '/computer') return json(computer.state());
    // The request holds a bare path, which URL cannot parse without a base. The host given here is
    // not used.
    if (path === '/computer/downloads')
      return json(computer.save(new URL(request.url!, 'http://desk').searchParams, await buffer(request)));
    if (path === '/computer/connector')
      return faults.relays.noConnector
        ? refuse(404)
        : json(computer.connector(JSON.parse(await text(request))));

    // A true result ends the request here, so that no second answer is written.
    if (await spoil(world, '/updates', response)) return;
    // A sign-in page comes with status 200 in place of JSON or bytes, so the status alone does not
    // show a client that it got the wrong thing.
    if (path === '/updates/' || faults.releases.site === 'sign-in') return send('text/html', page);
    if (faults.releases.site === 'redirect') return refuse(302, { Location: '/releases/updates/' });
    if (path === '/updates/latest.json') return json(servedManifest());
    // Parts count from one: index 0 is `part-01.bin`. The path keeps the new version even when the
    // manifest is served with the running one.
    const part = parts.find((_, index) => path === `/updates/${manifest.version}/part-0${index + 1}.bin`);
    return part ? send('application/octet-stream', servedPart(part)) : refuse(404);
  };
}
