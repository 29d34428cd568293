/*
 * Builds the extension into dist/extension with the service addresses from services.json, then
 * prints which services still have only a placeholder. The addresses are set before the build and
 * before the report, which looks up each service in the endpoints.
 */
import { existsSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { buildExtension } from '../src/pages/build-extension';
import { parseServiceAddresses, placeholderServices } from '../src/pages/service-addresses';
import { type Endpoint, endpoints, type ServiceName, setEndpoints } from '../src/shell/endpoints';

const project = (path: string) => fileURLToPath(new URL(`../${path}`, import.meta.url));

function readAddresses(file: string) {
  try {
    // Without the file the build goes on with no addresses of its own; a file that can't be read
    // or parsed ends it with code 1.
    return existsSync(file) ? parseServiceAddresses(readFileSync(file, 'utf8')) : {};
  } catch (error) {
    console.error((error as Error).message);
    process.exit(1);
  }
}

const addresses = readAddresses(project('services.json'));
// The manifest is written by this program, from its own table.
setEndpoints(addresses);
await buildExtension(project('dist/extension'), { logLevel: 'info', addresses });

const open = placeholderServices();
/**
 * Only an explicit false leaves a service out of the app; an endpoint that doesn't mention bridged
 * counts as part of it.
 */
const isForApp = (name: ServiceName) => (endpoints[name] as Endpoint).bridged !== false;
const forDesktop = open.filter(name => !isForApp(name));
if (open.length)
  console.log(
    `\nStill without a real address (name them in services.json): ${open.filter(isForApp).join(', ')}`,
  );
if (forDesktop.length) console.log(`The Android app does without these: ${forDesktop.join(', ')}`);
