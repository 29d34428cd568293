import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

/** From low to high. */
const layers =
  'shell market-time feeds chart tables-alerts journal trading replay ideas recognition backtest statistics brokers calendar-macro news providers journal-tabs nasdaq100 panel pages'.split(
    ' ',
  );
const root = dirname(fileURLToPath(import.meta.url));

const imports = readdirSync(root, { recursive: true, encoding: 'utf8' })
  .filter(entry => entry.endsWith('.ts') && !/\.(test|fixture)\.ts$/.test(entry))
  .flatMap(entry => {
    const text = readFileSync(join(root, entry), 'utf8');
    const found = text.matchAll(/^(?:import|export)\s+(type\s)?[^;'"]*?['"](\.[^'"]+)['"]/gms);
    return [...found].map(([, type, path]) => {
      const from = entry.split(sep)[0];
      const to = relative(root, join(root, dirname(entry), path)).split(sep)[0];
      const isUpwards = to !== from && to !== '..' && !(layers.indexOf(to) < layers.indexOf(from));
      return { entry, path, from, to, isType: Boolean(type), isUpwards };
    });
  });

test.each<[string, (one: (typeof imports)[number]) => boolean]>([
  ['code imports only downwards', ({ isUpwards, isType }) => isUpwards && !isType],
  [
    'the ground knows nothing above it, not even types',
    ({ isUpwards, from }) => isUpwards && ['shell', 'market-time', 'feeds'].includes(from),
  ],
  ['no feature knows the panel', ({ isUpwards, to }) => isUpwards && to === 'panel'],
  ['the product imports no fixture', ({ path }) => path.endsWith('.fixture')],
])('%s', (_, isForbidden) => {
  expect(imports.filter(isForbidden).map(({ entry, path }) => `${entry} imports ${path}`)).toEqual([]);
});
