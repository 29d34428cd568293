/*
 * Returns a request handler that maps a decoded URL path onto a file below one folder, reads it
 * afresh for each request and answers 200 or 404.
 */
import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, resolve, sep } from 'node:path';

const types: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

/** Serves the files of a folder; `/` is its index page. */
export function servePages(folder?: string) {
  return async (_request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    const root = resolve(folder ?? '.');
    let name = '';
    try {
      // A malformed escape such as `%zz` throws here; the name stays empty, which ends in a 404.
      name = decodeURIComponent(path);
    } catch {}
    const file = join(root, name.endsWith('/') ? `${name}index.html` : name);
    // `join` has already resolved any `..`, so the prefix is tested on the final path; with `sep`,
    // `/site-old` doesn't pass for `/site`.
    const content =
      folder && name && file.startsWith(root + sep) ? await readFile(file).catch(() => undefined) : undefined;
    response.writeHead(content ? 200 : 404, {
      'Content-Type': content ? (types[extname(file)] ?? 'application/octet-stream') : 'text/plain',
      'Cache-Control': 'no-store',
    });
    response.end(content ?? 'Not found.');
  };
}
