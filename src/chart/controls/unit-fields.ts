import { createDraft } from '../../shell/draft';
import { rebase } from '../../shell/values/rebase';
import { fieldsOf } from '../../shell/values/records';
import { fieldParts } from './field-parts';

/** One indicator whose settings each unit has for itself. */
export interface UnitFieldsContext<Entry> {
  section: HTMLElement;
  inputs: Readonly<Record<keyof Entry, HTMLInputElement>>;
  /** The settings of a unit without its own. */
  usual: Readonly<Entry>;
  /** The unit chosen in the menu. */
  unitKey(): string;
  /** What is chosen for a unit. */
  read(key: string): Partial<Entry> | undefined;
  /** What was typed, with the value of before in place of each that isn't sound. */
  sound(typed: Entry, before: Entry): Entry;
  /** Takes what the trader has changed of a unit, as a change of whatever is stored for it. */
  choose(key: string, change: (stored: unknown) => Entry): void;
}

/** Connects the fields of an indicator. Gives what shows the chosen unit in them, except where the trader is typing. */
export function connectUnitFields<Entry extends object>(context: UnitFieldsContext<Entry>): () => void {
  const { section, inputs, usual, unitKey, read, sound, choose } = context;
  const fields = fieldParts<Entry>(inputs);
  const draft = createDraft(fields);
  const complete = (entry: unknown): Entry => ({ ...usual, ...fieldsOf(entry) });
  let shownUnit: string | undefined;

  section.addEventListener('change', () => {
    const key = unitKey();
    const before = complete(read(key));
    const after = sound(fields.read(), before);
    choose(key, stored => rebase(complete(stored), before, after));
    draft.open(complete(read(key)));
  });

  return () => {
    const key = unitKey();
    if (key === shownUnit) draft.follow(complete(read(key)));
    else draft.open(complete(read(key)));
    shownUnit = key;
  };
}
