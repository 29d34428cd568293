import { fileURLToPath } from 'node:url';
import { buildExtension } from '../src/pages/build-extension';

await buildExtension(fileURLToPath(new URL('../dist/extension', import.meta.url)), 'info');
