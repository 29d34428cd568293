/*
 * Wires the earnings feature with a bare Android panel, without provider logins, and submits the
 * key's form empty. The form must stop the browser's own submission and ask for the key.
 */
import { expect, test, vi } from 'vitest';
import markup from '../../providers/earnings/dom.html?raw';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { Panel } from '../panel';
import { wireEarnings } from './wire-earnings';

test('where only the calendar opens the key’s form, it is connected and never sent by the browser', async () => {
  vi.stubGlobal('chrome', { storage: { local: createMemoryArea() } });
  // Content of a `template` is out of reach for a lookup in the document, so the tags are dropped
  // and their content stays.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  wireEarnings({ mode: { android: true }, scheduleRender: () => {} } as unknown as Panel);
  // Without `cancelable` the call to `preventDefault` would have no effect and the check below
  // would fail.
  const submit = new SubmitEvent('submit', { cancelable: true });
  $('alpha-vantage-login')!.dispatchEvent(submit);
  expect(submit.defaultPrevented).toBe(true);
  await expect.poll(() => $('alpha-vantage-login')!.textContent).toContain('Saisis ta clé Alpha Vantage.');
});
