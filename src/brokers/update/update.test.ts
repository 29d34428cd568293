/*
 * Runs the updater against a simulated release site and computer, reached over a real local HTTP
 * server. `open` sets the faults, starts the server, replaces `fetch` and `chrome`, and returns an
 * updater with its recorded state and a reader of the computer's state. The tests then compare
 * what the trader is told with what was really saved, installed and reloaded. The world is shared
 * by the tests, so each call to `open` resets its faults first. The last test needs no server and
 * checks the pure validators.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { FaultChange } from '../../../desk/faults';
import { createDownloads } from '../../../desk/page/update';
import { createRelease, nextVersion } from '../../../desk/releases/release';
import { createReleases } from '../../../desk/releases/serve';
import { createWorld } from '../../../desk/world';
import { version } from '../../../package.json';
import { compareVersions } from '../../feeds/relays/relay-versions';
import { setEndpoints } from '../../shell/endpoints';
import { checkedManifest } from './release-site';
import { findRecentQuorvantelisDownload, localReleasePath } from './saved-file';
import { createUpdater, type UpdaterNeeds, type UpdateState } from './updater';

const world = createWorld({ at: '2026-03-06T09:40' });
const { manifest } = createRelease(nextVersion(version));
/**
 * Kept before the stub replaces the global, or the stub would call itself without end.
 */
const realFetch = fetch;

async function open(releases: FaultChange['releases'] = {}, more: Partial<UpdaterNeeds> = {}) {
  world.faults.clear();
  world.faults.set({ releases });
  const serve = createReleases(world);
  // Strips the prefix and the query: `/releases/updates/latest.json?x` is served as
  // `/updates/latest.json`.
  const server = createServer((request, response) =>
    serve(request, response, request.url!.replace(/^\/releases|\?.*/g, '')),
  );
  // Port 0 lets the system choose a free port, read back from `address()` below.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    // `close()` alone would wait for connections that are kept alive.
    server.close().closeAllConnections();
    vi.unstubAllGlobals();
  });
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases`;
  setEndpoints({ releases: site });
  vi.stubGlobal('fetch', (url: string, init?: RequestInit) => realFetch(new URL(url, site), init));
  // Node's blob URLs begin with `blob:nodedata:`, so this prefix lets the search for recent
  // downloads recognise the file as the extension's own. The id must equal the one given to
  // `createDownloads`, since saved files are matched on it.
  const runtime = { id: 'own', getURL: () => 'nodedata:' };
  vi.stubGlobal('chrome', { storage: {}, runtime, downloads: createDownloads('own') });

  const seen = { state: {} as UpdateState, reloads: 0 };
  const needs: UpdaterNeeds = {
    version,
    async install(message) {
      const answer = await fetch(`${site}/computer/connector`, {
        method: 'POST',
        body: JSON.stringify(message),
      });
      const reply = await answer.json();
      // Turns a refusal into a rejection, so the updater meets it as a failed installation.
      if (!reply.ok) throw new Error(reply.error);
      return reply;
    },
    reload: async () => void seen.reloads++,
    requestAccess: () => ({ site: Promise.resolve(true), downloads: Promise.resolve(true) }),
    mayLeave: async () => true,
    copiesToDesktop: () => true,
    saveReceipt() {},
    // Keeps just the latest state; `more` comes after it and can replace any of these needs.
    changed: state => (seen.state = state),
    ...more,
  };
  const computer = async () => (await fetch(`${site}/computer`)).json();
  return { updater: createUpdater(needs), needs, seen, computer };
}

test('a sound release is saved byte for byte, installed, loaded, and found again', async () => {
  const { updater, seen, computer } = await open();
  await updater.automaticUpdate();
  expect(await computer()).toMatchObject({
    installed: manifest.version,
    downloads: [{ sha256: manifest.sha256 }],
  });
  expect(seen.reloads).toBe(1);
  const now = world.clock.now();
  // Id 0 must survive as a real id.
  expect(await findRecentQuorvantelisDownload(manifest.version, now + 1)).toMatchObject({ downloadId: 0 });
  // The search reaches back 15 minutes, so from `now` + 16 its cutoff lies a minute after `now`
  // and the file is too old.
  expect(await findRecentQuorvantelisDownload(manifest.version, now + 16 * 60_000)).toBeUndefined();
});

// Each row gives the faults, a piece of the expected status and the number of files saved. With 0
// the update stops before anything reaches the downloads; with 1 a file is listed there, but a
// later check fails. The `nothing-new` row shows that an old connector goes unmentioned when there
// is nothing to install.
test.each<[FaultChange['releases'], string, number]>([
  [{ site: 'spoiled-part' }, 'est endommagée', 0],
  [{ site: 'short-part' }, 'est incomplet', 0],
  [{ site: 'long-part' }, 'dépasse la taille annoncée', 0],
  [{ site: 'wrong-digest' }, 'l’empreinte publiée', 0],
  [{ site: 'redirect' }, 'Connecte-toi', 0],
  [{ site: 'sign-in' }, 'Connecte-toi', 0],
  [{ site: 'nothing-new', installer: 'too-old' }, 'est à jour', 0],
  [{ installer: 'too-old' }, 'mise à niveau du connecteur', 0],
  [{ unsafeFile: true }, 'pouvait être installé', 1],
  [{ cancelledFile: true }, 'a interrompu l’enregistrement', 1],
  [{ installer: 'wrong-version' }, 'n’a pas confirmé la version', 1],
])('with %o nothing is installed', async (faults, status, saved) => {
  const { updater, seen, computer } = await open(faults);
  await updater.automaticUpdate();
  const { installed, downloads } = await computer();
  expect(seen).toMatchObject({
    state: { pending: false, status: expect.stringContaining(status) },
    reloads: 0,
  });
  // The installed version must still be the starting one.
  expect([installed, downloads.length]).toEqual([version, saved]);
});

test('a page that guards a position is asked before the installation and before the reload', async () => {
  // Used up in order: the first update is refused before installing; the second may install but
  // not reload; the explicit reload asks again and gets the last `true`.
  const answers = [false, true, false, true];
  const { updater, seen, computer } = await open({}, { mayLeave: async () => answers.shift()! });
  await updater.automaticUpdate();
  expect((await computer()).installed).toBe(version);
  await updater.automaticUpdate();
  expect(seen).toMatchObject({ state: { installed: manifest.version }, reloads: 0 });
  await updater.reload();
  expect(seen.reloads).toBe(1);
});

test('no installation by hand runs beside the update of another window', async () => {
  const { updater, needs, seen } = await open();
  let status = '';
  // Shares the needs, and so the reload counter, but keeps its own status.
  const other = createUpdater({ ...needs, changed: state => (status = state.status) });
  await Promise.all([updater.automaticUpdate(), other.installByHand()]);
  expect(status).toContain('déjà en cours dans une autre fenêtre');
  await other.installByHand();
  // One reload from the automatic update and one from the second attempt by hand, which runs once
  // the first has ended.
  expect(seen.reloads).toBe(2);
});

test('a site without https is never asked', async () => {
  const { updater, seen } = await open();
  // Set after `open`, which would overwrite it. The host isn't this computer, so plain http is
  // refused before any fetch.
  setEndpoints({ releases: 'http://releases.example' });
  await updater.automaticUpdate();
  expect(seen.state.status).toContain('https');
});

test('versions, manifests and paths are judged strictly', () => {
  // Parts compare as numbers, 10 above 9, and a missing part counts as 0.
  expect([compareVersions('2.20.10', '2.20.9'), compareVersions('2.20', '2.20.0')]).toEqual([1, 0]);
  // In turn: a total that differs from the sum of the parts, a version that would alter the
  // request path, and a digest one character short.
  for (const change of [{ bytes: manifest.bytes + 1 }, { version: '../1.0.1' }, { sha256: 'a'.repeat(63) }])
    expect(() => checkedManifest({ ...manifest, ...change })).toThrow('invalides');
  const name = 'Quorvantelis v2.20.588';
  const sound = [`C:\\a\\${name}.zip`, `d:/${name} (1).zip`];
  // In turn: a copy number with a leading zero, a parent folder, an empty name between two
  // separators, and a network path without a drive letter.
  const unsound = [
    `C:\\${name} (01).zip`,
    `C:\\a\\..\\${name}.zip`,
    `C:\\\\${name}.zip`,
    `\\\\a\\${name}.zip`,
  ];
  expect([...sound, ...unsound].filter(path => localReleasePath(path, '2.20.588'))).toEqual(sound);
});
