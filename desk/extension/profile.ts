import { createHash } from 'node:crypto';
import { mkdir, realpath, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { connectorName } from '../../src/brokers/connector';

const quoted = (word: string) => `'${word.replaceAll("'", `'\\''`)}'`;

/** The id that a browser gives to the extension of a folder: the digest of its path, in the letters a to p. */
export async function extensionIdOf(folder: string): Promise<string> {
  const digest = createHash('sha256')
    .update(await realpath(folder))
    .digest('hex');
  return digest.slice(0, 32).replace(/./g, digit => 'abcdefghijklmnop'[Number.parseInt(digit, 16)]);
}

/** Registers a desk's connector for one extension in a browser profile, where Linux and macOS look for it. */
export async function installConnector(profile: string, extensionId: string, deskUrl: string): Promise<void> {
  const hosts = join(profile, 'NativeMessagingHosts');
  const path = join(hosts, 'connector.sh');
  const command = [process.execPath, fileURLToPath(new URL('native-host.mjs', import.meta.url)), deskUrl];
  const registration = {
    name: connectorName,
    description: 'The connector of the desk',
    path,
    type: 'stdio',
    allowed_origins: [`chrome-extension://${extensionId}/`],
  };
  await mkdir(hosts, { recursive: true });
  await writeFile(path, `#!/bin/sh\nexec ${command.map(quoted).join(' ')}\n`, { mode: 0o755 });
  await writeFile(join(hosts, `${connectorName}.json`), JSON.stringify(registration));
}
