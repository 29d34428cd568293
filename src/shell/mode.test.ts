import { expect, test } from 'vitest';
import { readPageMode } from './mode';

const read = (query: string, change = {}) =>
  readPageMode({
    version: '1.2.3',
    android: false,
    embedded: false,
    params: new URLSearchParams(query),
    newId: () => 'new',
    ...change,
  });

test('a table window takes its source, any other window a fresh id, Android none', () => {
  expect(read('tableau=moyennes&source=abc')).toMatchObject({
    detached: 'moyennes',
    syncId: 'abc',
    windowTitle: 'Quorvantelis v1.2.3 · SMA / EMA',
  });
  expect(read('tableau=autre&source=abc')).toMatchObject({ detached: undefined, syncId: 'new' });
  expect(read('tableau=moyennes', { android: true })).toMatchObject({
    detached: undefined,
    syncId: undefined,
  });
});

test('provider sign-ins are offered only in a normal desktop window', () => {
  expect(read('plein-ecran')).toMatchObject({ showProviderLogins: true, fullWindow: true });
  for (const mode of [read('tableau=journal'), read('', { android: true }), read('', { embedded: true })])
    expect(mode.showProviderLogins).toBe(false);
  expect(read('', { version: undefined }).windowTitle).toBe('Quorvantelis');
});
