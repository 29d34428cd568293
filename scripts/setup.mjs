// Makes a fresh clone ready: runs before `npm start` and, with --browser, before `npm test`.
// It must work with nothing installed yet, so it imports only Node's own modules.
import { spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { findChromium } from './chromium.mjs';

const oldest = '20.19';
const [major, minor] = process.versions.node.split('.').map(Number);
const [oldestMajor, oldestMinor] = oldest.split('.').map(Number);
if (major < oldestMajor || (major === oldestMajor && minor < oldestMinor)) {
  console.error(`Needs Node.js ${oldest} or newer, this is ${process.versions.node}.`);
  process.exit(1);
}

const run = (command, args) => {
  console.log(`> ${command} ${args.join(' ')}`);
  return spawnSync(command, args, { stdio: 'inherit', shell: process.platform === 'win32' }).status === 0;
};

const installed = 'node_modules/.package-lock.json';
const stale = !existsSync(installed) || statSync(installed).mtimeMs < statSync('package-lock.json').mtimeMs;
if (stale && !run('npm', ['ci', '--no-fund', '--no-audit'])) process.exit(1);

if (process.argv.includes('--browser') && process.env.CHROMIUM && !existsSync(process.env.CHROMIUM)) {
  console.error(`CHROMIUM names no program: ${process.env.CHROMIUM}`);
  process.exit(1);
}
if (process.argv.includes('--browser') && !findChromium()) {
  // Nobody's own computer gets a package without being asked.
  const isRoot = process.getuid?.() === 0;
  const mayInstall = process.platform === 'linux' && (isRoot || process.env.CI);
  const apt = (...args) => (isRoot ? run('apt-get', args) : run('sudo', ['apt-get', ...args]));
  if (!mayInstall || !(apt('update') && apt('install', '-y', 'chromium'))) {
    console.error(
      'The tests need Chromium. Install it (on Debian: sudo apt-get install chromium), or name yours: CHROMIUM=/path/to/chromium npm test',
    );
    process.exit(1);
  }
}
