import { cp, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { bundleScript } from '../../src/pages/build-extension';
import type { manifest } from '../../src/shell/manifest';
import { deskHost, localHost, portFile } from './addresses';
import { threadFile } from './threads';

type Manifest = ReturnType<typeof manifest>;

/** The shipped manifest with this machine's names for the sites. Its only new right is to ask the desk. */
function localManifest(shipped: string): Manifest {
  const local: Manifest = JSON.parse(
    shipped.replace(/https:\/\/([^/"]+)/g, (_, host) => `http://${localHost(host)}`),
  );
  return { ...local, host_permissions: [...local.host_permissions, `http://${deskHost}/*`] };
}

/**
 * Makes of the built pages a browser extension for the desk on a port: the shipped manifest, service worker and content
 * scripts around the desk's desktop entry.
 */
export async function packExtension(pages: string, folder: string, port: number): Promise<void> {
  const shipped = join(pages, 'android');
  const local = localManifest(await readFile(join(shipped, 'manifest.json'), 'utf8'));
  await rm(folder, { recursive: true, force: true });
  await cp(join(pages, 'assets'), join(folder, 'assets'), { recursive: true });
  await cp(join(pages, 'index.html'), join(folder, local.side_panel.default_path));
  for (const page of ['nasdaq100.html', 'calendar-window.html'])
    await cp(join(pages, page), join(folder, page));
  for (const script of [local.background.service_worker, ...local.content_scripts.flatMap(({ js }) => js)])
    await cp(join(shipped, script), join(folder, script));
  const thread = await bundleScript(fileURLToPath(new URL('played-thread.ts', import.meta.url)));
  await writeFile(join(folder, threadFile), thread);
  await writeFile(join(folder, portFile), String(port));
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(local, null, 2));
}
