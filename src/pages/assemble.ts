import { readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Plugin } from 'vite';

const marker = /<!-- region ([\w-]+) -->/g;
const block = /<template region="([\w-]+)"(?: order="(\d+)")?>\n?([\s\S]*?)<\/template>/g;
const dialogHeader = /<header data-closable(?:="([\w-]+)")?>\s*([\s\S]*?)\s*<\/header>/g;

/** Markup of the features by the region of the page where it stands, in order. */
export function collectFragments(files: { path: string; text: string }[]): Map<string, string> {
  const found = files.flatMap(({ path, text }) =>
    [...text.matchAll(block)].map(([, region, order, markup]) => ({
      region,
      order: Number(order ?? 50),
      path,
      markup,
    })),
  );
  found.sort((a, b) => a.order - b.order || (a.path < b.path ? -1 : Number(a.path > b.path)));
  const regions = new Map<string, string>();
  for (const { region, markup } of found) regions.set(region, (regions.get(region) ?? '') + markup);
  return regions;
}

/**
 * Writes out the headers of the dialogs: what stands in them, and the button that closes the dialog. Its id, if it has
 * one, is the value of `data-closable`.
 */
const withHeaders = (page: string): string =>
  page.replace(
    dialogHeader,
    (_, id: string | undefined, content: string) => `<div class="options-header">
    ${content}
    <form method="dialog"><button${id ? ` id="${id}"` : ''}>Fermer</button></form>
  </div>`,
  );

/** Puts the fragments into the regions of a page. A fragment may open regions of its own. */
export function assemblePage(page: string, regions: Map<string, string>): string {
  const used = new Set<string>();
  const expand = (text: string): string =>
    text.replace(marker, (_, name: string) => {
      if (used.has(name)) throw new Error(`The page has the region ${name} twice.`);
      used.add(name);
      return expand(regions.get(name) ?? '');
    });
  const result = withHeaders(expand(page));
  const homeless = [...regions.keys()].filter(name => !used.has(name));
  if (homeless.length) throw new Error(`No page has the region ${homeless.join(', ')}.`);
  const ids = new Set<string>();
  for (const [, id] of result.matchAll(/\sid="([^"]+)"/g)) {
    if (ids.has(id)) throw new Error(`The page has the id ${id} twice.`);
    ids.add(id);
  }
  return result;
}

/**
 * Turns each dialog into text that the browser passes over; `offerPackedDialogs` builds it later. One that says
 * `data-at-once` stays: the Android app's own script looks into it before the panel starts.
 */
export function packDialogs(page: string): string {
  let depth = 0;
  let isPacked = false;
  return page.replace(/<dialog\b[^>]*>|<\/dialog>/g, tag => {
    if (tag === '</dialog>') return --depth || !isPacked ? tag : `${tag}</script>`;
    if (depth++) return tag;
    isPacked = !tag.includes(' data-at-once');
    return isPacked ? `<script type="text/html" data-dialog>${tag}` : tag;
  });
}

/** All fragments (`dom.html`) below a folder. */
export function readFragments(folder: string): { path: string; text: string }[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(path => /(^|[\\/])dom\.html$/.test(path))
    .map(path => ({ path, text: readFileSync(join(folder, path), 'utf8') }));
}

/** Build step: a page that says `<!-- workspace -->` gets the panel's markup, put together from all fragments. */
export function pageAssembly(source: string): Plugin {
  const folder = resolve(source);
  return {
    name: 'page-assembly',
    transformIndexHtml: {
      order: 'pre',
      handler(html) {
        if (!html.includes('<!-- workspace -->')) return html;
        const workspace = readFileSync(join(folder, 'pages/workspace.html'), 'utf8');
        return html.replace('<!-- workspace -->', () =>
          packDialogs(assemblePage(workspace, collectFragments(readFragments(folder)))),
        );
      },
    },
  };
}
