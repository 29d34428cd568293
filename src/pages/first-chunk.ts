import type { Plugin, Rolldown } from 'vite';

/** What a panel's page runs before its first candle, beyond its entry. */
const startModules = /src[\\/](panel[\\/]start|shell[\\/]android[\\/]android-mobile)\.ts$/;

const isPage = (id: string) => id.endsWith('.html');

/**
 * Keeps the code of the first candle in one file: what it shares with later code would else fall into dozens. The
 * entry's own code stays apart, for it sets the host and the storage up before any of the panel runs.
 */
export const firstChunkOutput: Rolldown.OutputOptions = {
  codeSplitting: {
    groups: [
      {
        // Not the entry itself: it may wait for the very code that imports this file.
        name: (id, graph) =>
          graph.getModuleInfo(id)?.importers.some(isPage) || isPage(id) ? null : 'ground',
        debugName: 'ground',
        tags: ['$initial'],
        priority: 1,
      },
      { name: 'start', test: /src[\\/]panel[\\/]start\.ts$/ },
    ],
  },
};

/** Has Chromium compile a file while it arrives, on another thread, and not each function at its first call. */
const compileHint = '//# allFunctionsCalledOnLoad';

/** Build step: a panel's page asks for the code of its first candle at once, not when its entry has got that far. */
export const firstChunk: Plugin = {
  name: 'first-chunk',
  generateBundle: {
    // The hint counts only in the very first line, where other steps write too.
    order: 'post',
    handler(_, bundle) {
      for (const file of Object.values(bundle)) {
        if (file.type !== 'chunk' || file.name !== 'start') continue;
        file.code = `${compileHint}\n${file.code}`;
        const map = bundle[`${file.fileName}.map`];
        if (map?.type === 'asset') map.source = String(map.source).replace('"mappings":"', '$&;');
      }
    },
  },
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle = {} }) {
      if (!html.includes('data-platform-view="panel"')) return;
      const files = Object.values(bundle).flatMap(file =>
        file.type === 'chunk' && [file.facadeModuleId, ...file.moduleIds].some(id => id?.match(startModules))
          ? [file.fileName, ...file.imports]
          : [],
      );
      return [...new Set(files)]
        .filter(file => !html.includes(file))
        .map(file => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `./${file}` },
          injectTo: 'head',
        }));
    },
  },
};
