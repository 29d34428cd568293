/*
 * Checks how markup fragments are put together into a page and how dialogs are then packed. The
 * string cases run on the two small fragments in `files` or on literal markup; the last test alone
 * reads the real fragments below `src`.
 */
import { expect, test } from 'vitest';
import { assemblePage, collectFragments, packDialogs, readFragments } from './assemble';

/**
 * Listed with b first, and region tools opens inside a's markup for main. b keeps the default
 * order 50 and a asks for 60, so tools becomes b, then a.
 */
const files = [
  { path: 'b/dom.html', text: '<template region="tools"><i>b</i></template>' },
  {
    path: 'a/dom.html',
    text: '<template region="main"><p id="x"><!-- region tools --></p></template>\n<template region="tools" order="60"><i>a</i></template>',
  },
];

test('fragments stand in their region, ordered, also in regions of other fragments', () => {
  expect(assemblePage('<main><!-- region main --></main>', collectFragments(files))).toBe(
    '<main><p id="x"><i>b</i><i>a</i></p></main>',
  );
});

test('a closable header becomes that of a dialog, with the button that closes it', () => {
  expect(assemblePage('<header data-closable><h2>A</h2></header>', new Map())).toMatch(
    /^<div class="options-header">\s*<h2>A<\/h2>\s*<form method="dialog"><button>Fermer<\/button><\/form>\s*<\/div>$/,
  );
  expect(assemblePage('<header data-closable="b"><h2>A</h2></header>', new Map())).toContain(
    '<button id="b">Fermer</button>',
  );
});

test('a fragment without a region and an id given twice stop the build', () => {
  expect(() => assemblePage('<main></main>', collectFragments(files))).toThrow('main');
  // One x is the page's own and the other comes from a fragment, so the clash shows only after
  // expansion.
  expect(() => assemblePage('<b id="x"></b><!-- region main -->', collectFragments(files))).toThrow('id x');
});

test('a dialog is packed whole, with those that it holds, unless it is needed at once', () => {
  const dialog = '<dialog id="a"><dialog id="b"></dialog><p></p></dialog>';
  const needed = '<dialog data-at-once><dialog></dialog></dialog>';
  expect(packDialogs(`${needed}${dialog}<b></b>`)).toBe(
    `${needed}<script type="text/html" data-dialog>${dialog}</script><b></b>`,
  );
});

// The raw fragments are read, for `packDialogs` adds script elements of its own.
test('the markup of the real page holds no inline script or handler', () => {
  for (const { path, text } of readFragments('src'))
    expect(text, path).not.toMatch(/<script|\son\w+=|javascript:/i);
});
