import { availableParallelism } from 'node:os';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { launchOptions } from './scripts/chromium.mjs';

const litModules = [
  'lit-html',
  'lit-html/directives/guard.js',
  'lit-html/directives/keyed.js',
  'lit-html/directives/ref.js',
  'lit-html/directives/repeat.js',
  'idb',
];
const pageTests = 'src/**/*.page.test.ts';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'rules',
          environment: 'node',
          // Files that shared their modules would be quicker, and pass or fail by the order in which they ran.
          isolate: true,
          include: ['src/**/*.test.ts', 'desk/**/*.test.ts', 'storm/**/*.test.ts'],
          exclude: [pageTests],
          // Only a test that fails waits this long: a played hour takes seconds, and a minute where others fill the machine.
          testTimeout: 180_000,
          expect: { poll: { timeout: 90_000 } },
          setupFiles: ['scripts/patient-waits.ts', 'scripts/loopback-only.ts'],
        },
      },
      {
        // Named here, or the first run after an installation reloads the page in the middle of a test.
        optimizeDeps: { include: litModules },
        test: {
          name: 'page',
          include: [pageTests],
          testTimeout: 180_000,
          expect: { poll: { timeout: 90_000 } },
          setupFiles: ['scripts/patient-waits.ts', 'scripts/empty-storage.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        test: {
          name: 'roads',
          environment: 'node',
          include: ['roads/**/*.test.ts'],
          globalSetup: ['roads/setup.ts'],
          setupFiles: ['roads/turns.ts'],
          // Only a road that fails waits this long: the limits are for the slowest machine.
          testTimeout: 900_000,
          expect: { poll: { timeout: 90_000 } },
          hookTimeout: 180_000,
          // What a road changes belongs to its world: the next file needs no new process.
          isolate: false,
          // After the others. Each road has a world, a port and a browser context of its own: two at once don't meet.
          sequence: { groupOrder: 1 },
          // One keeps two cores busy: the page, and what draws and serves it.
          maxWorkers: Math.max(2, Math.floor(availableParallelism() / 2)),
        },
      },
    ],
  },
});
