import type { StorageArea } from '../../shell/host';

const storageKey = 'tradeIdeaAnalysisFrames';

/** Keeps the checked analysis units over restarts, and gives their reader. */
export function setupUnitBoxes(
  group: HTMLElement,
  storage: StorageArea,
  changed: () => void,
): () => string[] {
  const boxes = [...group.querySelectorAll('input')];
  const checked = () => boxes.filter(box => box.checked).map(box => box.value);
  let isEdited = false;
  group.addEventListener('change', () => {
    isEdited = true;
    storage.set({ [storageKey]: checked() }).catch(() => {});
    changed();
  });
  storage.get(storageKey).then(
    ({ [storageKey]: stored }) => {
      if (isEdited || !Array.isArray(stored)) return;
      for (const box of boxes) box.checked = stored.includes(box.value);
      changed();
    },
    () => {},
  );
  return checked;
}
