/*
 * Checks how a draft settles a dialog's fields against terms that may be stored anew meanwhile; a
 * plain object plays the fields, which `read` copies out and `fill` writes to.
 */
import { expect, test } from 'vitest';
import { createDraft } from './draft';

interface Terms {
  name: string;
  contracts: number;
  levels: number[];
}

function openDialog(stored: Terms) {
  const fields = { ...stored };
  const draft = createDraft<Terms>({
    read: () => ({ ...fields }),
    fill: parts => void Object.assign(fields, parts),
  });
  draft.open(stored);
  return { draft, fields };
}

const stored: Terms = { name: 'A', contracts: 2, levels: [40, 80] };

test('an open dialog saves what its trader has changed, and shows the rest as it is stored by then', () => {
  const { draft, fields } = openDialog(stored);
  fields.contracts = 3;
  const later = { ...stored, levels: [12, 24] };
  draft.follow(later);
  expect(fields).toEqual({ name: 'A', contracts: 3, levels: [12, 24] });
  expect(draft.changes(later)).toEqual({ contracts: 3 });
  // Once the 3 is stored, it no longer counts as the trader's change, so the 5 that follows is
  // shown.
  draft.follow({ ...later, contracts: 3 });
  draft.follow({ ...later, contracts: 5 });
  expect(fields.contracts).toBe(5);
  expect(draft.changes({ ...later, contracts: 5 })).toEqual({});
});

test.each([true, false])(
  'the first click on what another window has changed saves nothing (heard: %s)',
  heard => {
    const { draft, fields } = openDialog(stored);
    fields.levels = [10, 20];
    const later = { ...stored, levels: [12, 24] };
    if (heard) draft.follow(later);
    // The first call holds back the trader's levels because others were stored since he opened the
    // dialog; the second saves his. With `heard` false, the first call is also what brings the
    // news.
    expect(draft.changes(later)).toBeUndefined();
    expect(draft.changes(later)).toEqual({ levels: [10, 20] });
  },
);
