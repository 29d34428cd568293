import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';
import { buildExtension, buildPage, bundleScript, calendarWindow } from '../src/pages/build-extension';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Where the built pages of a name lie. */
export const pagesFolder = (name = 'desk'): string => join(root, 'dist', name);

/**
 * Builds the pages of the simulated desktop into their folder, and the shipped pages with the stand-in of the Android
 * app's native part below `android/` there. Gives back the folder.
 */
export async function buildPages(name?: string, plugins: readonly Plugin[] = []): Promise<string> {
  const folder = pagesFolder(name);
  const android = join(folder, 'android');
  await rm(folder, { recursive: true, force: true });
  // Where nothing may be written, this says so; the bundler would call it a fault of its own.
  await mkdir(folder, { recursive: true });
  const pages = ['index.html', 'nasdaq100.html'].map(page => join(root, 'desk/page', page));
  const desktop = buildPage(pages, folder, { plugins, sourcemap: true });
  const native = bundleScript(join(root, 'desk/android/native.ts'));
  const furnish = bundleScript(join(root, 'desk/android/furnish.ts'));
  const calendar = buildPage(calendarWindow, folder);
  const scripts = await Promise.all([
    native,
    furnish,
    desktop,
    buildExtension(android, { plugins }),
    calendar,
  ]);
  await writeFile(join(android, 'native.js'), scripts[0]);
  await writeFile(join(android, 'furnish.js'), scripts[1]);
  return folder;
}
