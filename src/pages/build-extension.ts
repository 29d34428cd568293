import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build, type Plugin } from 'vite';
import { version } from '../../package.json';
import { manifest } from '../shell/manifest';
import { pageAssembly } from './assemble';
import { firstChunk, firstChunkOutput } from './first-chunk';
import type { ServiceAddresses } from './service-addresses';

const source = fileURLToPath(new URL('..', import.meta.url));

/** The page of the calendar's own window, which stands beside every page with a workspace. */
export const calendarWindow = join(source, 'pages/calendar-window.html');

/** Programs that the browser runs as plain scripts: each becomes one file without imports. */
const scripts = ['android-bootstrap', 'worker', 'zirivez-dmll-content', 'zirivez-dom-content'];

/** Nobody who starts the workstation can do anything about the bundler's pace. */
const checks = { bundlerTimings: false };

interface PageBuildOptions {
  plugins?: readonly Plugin[];
  logLevel?: 'info' | 'warn';
  sourcemap?: boolean;
  addresses?: ServiceAddresses;
}

const defineAddresses = (addresses: ServiceAddresses = {}) => ({
  installedAddresses: JSON.stringify(addresses),
});

/** Bundles a module with all that it imports into one plain script. */
export async function bundleScript(entry: string, addresses?: ServiceAddresses): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'error',
    define: defineAddresses(addresses),
    build: {
      write: false,
      target: 'es2023',
      lib: { entry, formats: ['iife'], name: 'script' },
    },
  });
  const [{ output }] = [result].flat() as { output: { code?: string }[] }[];
  return output[0].code ?? '';
}

/** Adds to the pages what makes their folder an extension: the manifest and the plain scripts. */
const packageFiles = (addresses?: ServiceAddresses): Plugin => ({
  name: 'package-files',
  async generateBundle() {
    const emit = (fileName: string, content: string) =>
      this.emitFile({ type: 'asset', fileName, source: content });
    emit('manifest.json', JSON.stringify(manifest(version), null, 2));
    await Promise.all(
      scripts.map(async name =>
        emit(`${name}.js`, await bundleScript(join(source, 'shell', `${name}.ts`), addresses)),
      ),
    );
  },
});

/**
 * Builds a page with all that it loads, or several that lie side by side and then share their chunks. What the folder
 * holds already stays.
 */
export async function buildPage(
  page: string | string[],
  folder: string,
  { plugins = [], logLevel = 'warn', sourcemap = false, addresses }: PageBuildOptions = {},
): Promise<void> {
  const input = [page].flat();
  await build({
    configFile: false,
    logLevel,
    root: dirname(input[0]),
    // An app may show the pages from any of its folders.
    base: './',
    publicDir: false,
    define: defineAddresses(addresses),
    plugins: [pageAssembly(source), firstChunk, ...plugins],
    worker: { format: 'es', rolldownOptions: { checks } },
    build: {
      outDir: folder,
      emptyOutDir: false,
      target: 'es2023',
      // The libraries that ship ask for their notices beside them.
      license: { fileName: 'licenses.md' },
      chunkSizeWarningLimit: 4000,
      sourcemap,
      rolldownOptions: { input, output: firstChunkOutput, checks },
    },
  });
}

/** Builds the folder that ships: a browser extension, and the pages of the Android app. */
export async function buildExtension(
  folder: string,
  options: Pick<PageBuildOptions, 'logLevel' | 'addresses' | 'plugins'> = {},
): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  const pages = [join(source, 'pages/panel.html'), join(source, 'pages/nasdaq100.html'), calendarWindow];
  await buildPage(pages, folder, {
    ...options,
    plugins: [packageFiles(options.addresses), ...(options.plugins ?? [])],
  });
}
