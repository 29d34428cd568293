/*
 * Links a group of checkboxes to a stored list of units. A click changes only the shared value;
 * its callback then updates the list that the reader returns, sets the boxes and tells the caller.
 */
import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { sameJson } from '../../shell/values/same-json';

/** Keeps the checked analysis units for all windows, and gives their reader. `changed` hears of real changes only. */
export function setupUnitBoxes(
  group: HTMLElement,
  storage: StorageArea,
  changed: () => void,
): () => readonly string[] {
  const boxes = [...group.querySelectorAll('input')];
  const units = boxes.map(({ value }) => value);
  const atFirst = boxes.filter(({ checked }) => checked).map(({ value }) => value);
  let shown: readonly string[] = atFirst;
  // Stored units without a box are dropped, and the order is that of the boxes. Anything but an
  // array falls back to the boxes checked in the page.
  const chosen = createSharedValue(
    storage,
    'tradeIdeaAnalysisFrames',
    (stored): readonly string[] =>
      Array.isArray(stored) ? units.filter(unit => stored.includes(unit)) : atFirst,
    () => {
      if (sameJson(chosen.value, shown)) return;
      shown = chosen.value;
      for (const box of boxes) box.checked = shown.includes(box.value);
      changed();
    },
  );
  group.addEventListener('change', ({ target }) => {
    const { value: unit, checked } = target as HTMLInputElement;
    // Filtering all units keeps their order: with 1m and 15m chosen, checking a 5m box between
    // them gives 1m, 5m, 15m.
    void chosen.change(keys => units.filter(other => (other === unit ? checked : keys.includes(other))));
  });
  chosen.load().catch(() => {});
  return () => shown;
}
