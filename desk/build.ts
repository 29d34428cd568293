import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { pageAssembly } from '../src/pages/assemble';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Builds the pages of the simulated desktop into `name` below `dist/` and gives back that folder. */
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
  return folder;
}
