import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

const root = fileURLToPath(new URL('..', import.meta.url));

const selectors = readdirSync(root, { recursive: true, encoding: 'utf8' })
  .filter(entry => entry.endsWith('.css'))
  .flatMap(entry => {
    const text = readFileSync(join(root, entry), 'utf8').replaceAll(/\/\*.*?\*\//gs, '');
    return [...text.matchAll(/[^{};]+(?=\{)/g)].flatMap(([list]) =>
      list.split(',\n').map(selector => `${entry}: ${selector.trim().replaceAll(/\s+/g, ' ')}`),
    );
  });

// Chromium doesn't look at what stands left of these: one such rule, even of a closed dialog, restyles whole regions
// at every new row or text, anywhere in the page.
test.each([
  ['any element after a sibling', /[+~] \*( |$)/],
  ['any element below a :has()', /:has\(.*\) (> )?(\*|:not\([^)]*\))$/],
])('no style is for %s', (_, slow) => {
  expect(selectors.length).toBeGreaterThan(1000);
  expect(selectors.filter(selector => slow.test(selector))).toEqual([]);
});
