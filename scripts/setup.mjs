// Makes a fresh clone ready: runs before `npm start` and, with --browser, before `npm test`.
// It must work with nothing installed yet, so it imports only Node's own modules.
import { spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { findChromium } from './chromium.mjs';

const run = (command, args) => {
  console.log(`> ${command} ${args.join(' ')}`);
  return spawnSync(command, args, { stdio: 'inherit', shell: process.platform === 'win32' }).status === 0;
};

const installed = 'node_modules/.package-lock.json';
const stale = !existsSync(installed) || statSync(installed).mtimeMs < statSync('package-lock.json').mtimeMs;
if (stale && !run('npm', ['ci', '--no-fund', '--no-audit'])) process.exit(1);

if (process.argv.includes('--browser') && !findChromium()) {
  const apt = (...args) =>
    process.getuid?.() === 0 ? run('apt-get', args) : run('sudo', ['apt-get', ...args]);
  if (process.platform !== 'linux' || !(apt('update') && apt('install', '-y', 'chromium'))) {
    console.error('No Chromium found. Install one, or name it: CHROMIUM=/path/to/chromium npm test');
    process.exit(1);
  }
}
