import type { Lookup } from '../../shell/lookup';
import { paintAttribute } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import type { CardBox } from './card-geometry';

const storageKey = 'chartJournalConsensusUnits';

/** The units that the trader adds to the consensus. */
export interface ConsensusUnitsMenu {
  /** Their keys, in the order of the page. */
  selected(): readonly string[];
  /** Lays the menu's button over the drawn consensus; without a place it hides. */
  place(box: CardBox | undefined): void;
}

/** What the menu needs of the panel. */
export interface UnitsMenuNeeds {
  $: Lookup;
  settings: Pick<Settings, 'add' | 'save'>;
  /** Asks for a panel pass. */
  refresh(): void;
}

/** The menu of the consensus units with the choice that it keeps. */
export function createConsensusUnitsMenu({ $, settings, refresh }: UnitsMenuNeeds): ConsensusUnitsMenu {
  const menu = $<HTMLDetailsElement>('chart-consensus-units')!;
  const summary = $('chart-consensus-units-summary')!;
  const opener = $('chart-consensus-configure')!;
  const boxes = [...menu.querySelectorAll('input')];
  const selected = () => boxes.filter(({ checked }) => checked).map(({ value }) => value);
  let isEdited = false;

  function changed(): void {
    isEdited = true;
    settings.save({ [storageKey]: selected() });
    refresh();
  }
  function checkAll(checked: boolean): void {
    for (const box of boxes) box.checked = checked;
    changed();
  }
  menu.addEventListener('change', changed);
  $('chart-consensus-unit-all')!.addEventListener('click', () => checkAll(true));
  $('chart-consensus-unit-none')!.addEventListener('click', () => checkAll(false));

  menu.addEventListener('toggle', () => paintAttribute(opener, 'aria-expanded', String(menu.open)));
  opener.addEventListener('click', () => {
    menu.open = !menu.open;
    if (menu.open) summary.focus();
  });
  menu.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || !menu.open) return;
    event.preventDefault();
    event.stopPropagation();
    menu.open = false;
    opener.focus();
  });
  document.addEventListener('pointerdown', ({ target }) => {
    if (menu.open && !menu.contains(target as Node) && target !== opener) menu.open = false;
  });

  settings.add({
    name: 'consensus units',
    keys: [storageKey],
    restore({ [storageKey]: saved }) {
      if (isEdited || !Array.isArray(saved)) return;
      for (const box of boxes) box.checked = saved.includes(box.value);
    },
  });

  return {
    selected,
    place(box) {
      opener.toggleAttribute('hidden', !box);
      if (!box) return;
      for (const side of ['left', 'top', 'width', 'height'] as const) opener.style[side] = `${box[side]}px`;
    },
  };
}
