import { playwright } from '@vitest/browser-playwright';
import { defineConfig, type UserWorkspaceConfig } from 'vitest/config';
import { findChromium } from './scripts/chromium.mjs';

const litModules = ['lit-html', 'lit-html/directives/guard.js', 'lit-html/directives/repeat.js', 'idb'];
const pageTests = 'src/**/*.page.test.ts';
// They keep minute histories in the one storage that all pages of a browser share: never two at once.
const historyTests = [
  'src/panel/archive-thread.page.test.ts',
  'src/panel/wire-statistics.page.test.ts',
  'src/recognition/**/*.page.test.ts',
  'src/statistics/**/*.page.test.ts',
];

function pageProject(name: string, test: UserWorkspaceConfig['test']): UserWorkspaceConfig {
  return {
    // Named here, or the first run after an installation reloads the page in the middle of a test.
    optimizeDeps: { include: litModules },
    test: {
      name,
      testTimeout: 30_000,
      setupFiles: ['scripts/patient-waits.ts'],
      // Real windows, channels and clocks: once is chance, twice is a fault.
      retry: 1,
      browser: {
        enabled: true,
        headless: true,
        screenshotFailures: false,
        provider: playwright({ launchOptions: { executablePath: findChromium() } }),
        instances: [{ browser: 'chromium' }],
      },
      ...test,
    },
  };
}

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'rules',
          environment: 'node',
          // Files that shared their modules would be quicker, and pass or fail by the order in which they ran.
          isolate: true,
          include: ['src/**/*.test.ts', 'desk/**/*.test.ts'],
          exclude: [pageTests],
          // Whole studies of the journal take a second, and several on a busy machine.
          testTimeout: 30_000,
          setupFiles: ['scripts/patient-waits.ts'],
        },
      },
      pageProject('page', { include: [pageTests], exclude: historyTests }),
      pageProject('histories', {
        include: historyTests,
        fileParallelism: false,
        setupFiles: ['scripts/patient-waits.ts', 'scripts/empty-storage.ts'],
        sequence: { groupOrder: 1 },
      }),
      {
        test: {
          name: 'roads',
          environment: 'node',
          include: ['roads/**/*.test.ts'],
          globalSetup: ['roads/open.ts'],
          testTimeout: 60_000,
          retry: 1,
          hookTimeout: 90_000,
          // After the others. Each road has a world, a port and a browser of its own: two at once don't meet.
          sequence: { groupOrder: 2 },
          maxWorkers: 2,
        },
      },
    ],
  },
});
