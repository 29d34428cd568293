import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { pageAssembly } from '../src/pages/assemble';
import { buildExtension, bundleScript } from '../src/pages/build-extension';

const root = fileURLToPath(new URL('..', import.meta.url));

/**
 * Builds the pages of the simulated desktop into `name` below `dist/`, and the shipped pages with the stand-in of the
 * Android app's native part below `android/` there. Gives back the folder.
 */
export async function buildPages(name = 'desk'): Promise<string> {
  const folder = join(root, 'dist', name);
  await build({
    configFile: false,
    logLevel: 'warn',
    root: join(root, 'desk/page'),
    plugins: [pageAssembly(join(root, 'src'))],
    worker: { format: 'es' },
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: 'es2023',
      chunkSizeWarningLimit: 4000,
      sourcemap: true,
    },
  });
  const android = join(folder, 'android');
  await buildExtension(android);
  await writeFile(join(android, 'native.js'), await bundleScript(join(root, 'desk/android/native.ts')));
  return folder;
}
