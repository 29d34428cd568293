import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

/** From low to high: a folder runs code only of folders before it. Types may come from anywhere. */
const layers =
  'shell market-time feeds chart tables-alerts journal trading replay ideas recognition backtest statistics brokers calendar-macro news providers journal-tabs nasdaq100 panel pages'.split(
    ' ',
  );
const root = dirname(fileURLToPath(import.meta.url));

test('code imports only downwards', () => {
  const upwards: string[] = [];
  for (const entry of readdirSync(root, { recursive: true, encoding: 'utf8' })) {
    if (!entry.endsWith('.ts') || entry.endsWith('.test.ts')) continue;
    const folder = entry.split(sep)[0];
    const text = readFileSync(join(root, entry), 'utf8');
    for (const [, type, path] of text.matchAll(
      /^(?:import|export)\s+(type\s)?[^;'"]*?['"](\.[^'"]+)['"]/gms,
    )) {
      const target = relative(root, join(root, dirname(entry), path)).split(sep)[0];
      if (!type && target !== folder && !(layers.indexOf(target) < layers.indexOf(folder)))
        upwards.push(`${entry} imports ${path}`);
    }
  }
  expect(upwards).toEqual([]);
});
