import type { Lookup } from '../../shell/lookup';
import { paintAttribute } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import type { CardBox } from './card-geometry';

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
  const keysOf = (chosen: readonly HTMLInputElement[]) => chosen.map(({ value }) => value);
  const ticked = () => keysOf(boxes.filter(({ checked }) => checked));
  const usual = ticked();
  const units = createSharedChoice<readonly string[]>(settings, {
    name: 'consensus units',
    key: 'chartJournalConsensusUnits',
    parse: stored => (Array.isArray(stored) ? keysOf(boxes).filter(value => stored.includes(value)) : usual),
    changed(chosen) {
      for (const box of boxes) box.checked = chosen.includes(box.value);
      refresh();
    },
  });
  menu.addEventListener('change', () => units.change(ticked()));
  $('chart-consensus-unit-all')!.addEventListener('click', () => units.change(keysOf(boxes)));
  $('chart-consensus-unit-none')!.addEventListener('click', () => units.change([]));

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

  return {
    selected: () => units.value,
    place(box) {
      opener.toggleAttribute('hidden', !box);
      if (!box) return;
      for (const side of ['left', 'top', 'width', 'height'] as const) opener.style[side] = `${box[side]}px`;
    },
  };
}
