/*
 * Drives the units menu on the imported page markup, with settings over an in-memory area and a
 * spy as the panel's refresh. Each test has openMenu build the page and the menu anew, then acts
 * through clicks, events and stored values.
 */
import { expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import markup from './dom.html?raw';
import { createConsensusUnitsMenu } from './units-menu';

const storageKey = 'chartJournalConsensusUnits';

function openMenu(stored: unknown) {
  // Lookups don't reach the content of a template element, so the tags go and what they held joins
  // the page.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  const area = createMemoryArea({ [storageKey]: stored });
  const settings = createSettings(area);
  const refresh = vi.fn();
  return { menu: createConsensusUnitsMenu({ $, settings, refresh }), area, settings, refresh };
}

test('the chosen units come back, and those of another window count at once', async () => {
  const { menu, area, settings, refresh } = openMenu(['tick', '1m', 'gone']);
  await settings.restore();
  // 'gone' has no box and drops out; the rest follows the order of the boxes, not that of the
  // stored list.
  expect(menu.selected()).toEqual(['1m', 'tick']);
  $('chart-consensus-unit-none')!.click();
  await expect.poll(() => area.get([storageKey])).toEqual({ [storageKey]: [] });
  // Forgets the earlier calls, so that the one counted below comes from the outside write.
  refresh.mockClear();
  await area.set({ [storageKey]: ['1h'] });
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledOnce());
  expect(menu.selected()).toEqual(['1h']);
});

test('the drawn consensus opens the menu; Escape and a press elsewhere close it', async () => {
  const { menu } = openMenu(undefined);
  const opener = $('chart-consensus-configure')!;
  const details = $<HTMLDetailsElement>('chart-consensus-units')!;
  menu.place({ left: 8, top: 42, width: 148, height: 45 });
  expect([opener.hidden, opener.style.top]).toEqual([false, '42px']);
  opener.click();
  expect([details.open, document.activeElement?.id]).toEqual([true, 'chart-consensus-units-summary']);
  // A details element fires its toggle event only after the click has returned.
  await vi.waitFor(() => expect(opener.ariaExpanded).toBe('true'));
  details.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  expect(details.open).toBe(false);
  opener.click();
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  expect(details.open).toBe(false);
  menu.place(undefined);
  expect(opener.hidden).toBe(true);
});
