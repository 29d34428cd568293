import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';

/** Keeps the checked analysis units for all windows, and gives their reader. */
export function setupUnitBoxes(
  group: HTMLElement,
  storage: StorageArea,
  changed: () => void,
): () => readonly string[] {
  const boxes = [...group.querySelectorAll('input')];
  const units = boxes.map(({ value }) => value);
  const atFirst = boxes.filter(({ checked }) => checked).map(({ value }) => value);
  const chosen = createSharedValue(
    storage,
    'tradeIdeaAnalysisFrames',
    (stored): readonly string[] =>
      Array.isArray(stored) ? units.filter(unit => stored.includes(unit)) : atFirst,
    () => {
      for (const box of boxes) box.checked = chosen.value.includes(box.value);
      changed();
    },
  );
  group.addEventListener('change', ({ target }) => {
    const { value: unit, checked } = target as HTMLInputElement;
    void chosen.change(keys => units.filter(other => (other === unit ? checked : keys.includes(other))));
  });
  chosen.load().catch(() => {});
  return () => chosen.value;
}
