import { $ } from '../../../shell/lookup';
import { type EntryFilters, hasConditionalEntry } from '../../../tables-alerts/conditions/entry-filter';
import { createConditionEditor } from '../../../tables-alerts/conditions/row-editor';
import { directionOf, type Side } from '../../sides';

/** The conditions that entries on one side must meet. */
export function createEntryFilterFields(side: Side) {
  const id = `risk-conditional-${side}`;
  const box = $<HTMLInputElement>(id)!;
  const fields = $<HTMLFieldSetElement>(`${id}-fields`)!;
  const fold = box.closest('details')!;
  const editor = createConditionEditor($(`${id}-rules`)!, directionOf(side));

  function sync(): void {
    fields.hidden = fields.disabled = !box.checked;
  }

  box.addEventListener('change', () => {
    if (box.checked && !editor.read().length) editor.append();
    sync();
  });
  $(`${id}-add`)!.addEventListener('click', () => editor.append());
  // The browser refuses to send a form with a wrong field, and says why only where the field can be seen.
  fields.addEventListener('invalid', () => (fold.open = true), true);

  return {
    sync,
    read: () => ({ enabled: box.checked, conditions: editor.read() }),
    load(config: EntryFilters): void {
      box.checked = fold.open = hasConditionalEntry(config, side);
      editor.reset(config.conditionalEntries?.[side]?.conditions ?? []);
      sync();
    },
  };
}
