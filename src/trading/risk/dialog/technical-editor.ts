/*
 * Lets the trader tick technical conditions per time unit and per side, and turns the ticks into
 * rows. The draft map is the shared state, and the checkboxes show just the slice of it for the
 * selected unit and side. Ticking a box writes that slice back and then renders; changing the unit
 * or the side renders alone. Loading and clearing replace the draft from outside, and reading
 * gives back what it holds. One tab helper serves both the units and the groups of conditions.
 */
import { indicatorFrames } from '../../../market-time/time/frames';
import { connectTabList } from '../../../shell/layout/tab-list';
import { $ } from '../../../shell/lookup';
import { makeElement } from '../../../shell/make-element';
import { paintText } from '../../../shell/paint';
import type { Side } from '../../sides';
import { technicalCondition, technicalRiskConditions } from '../technical/conditions';
import type { TechnicalRuleRow } from '../types';

/** A tab and the panel that it shows; several tabs may share one. */
interface RiskTab {
  key: string;
  label: string;
  panel: HTMLElement;
}

/** Fills a tab list. `onChange` hears the trader's choices only. */
function setupRiskTabs(list: HTMLElement, entries: readonly RiskTab[], onChange?: () => void) {
  const tabs = new Map(
    entries.map(({ key, label, panel }, index) => {
      const properties = { id: `${list.id}-tab-${index}`, type: 'button', role: 'tab' } as const;
      const button = makeElement(list.ownerDocument, 'button', properties, label);
      button.setAttribute('aria-controls', panel.id);
      return [key, button];
    }),
  );
  // `select` runs first, so that `onChange` already reads the new key. A direct call of `select`
  // doesn't reach `onChange`, so such a caller has to render for itself.
  const mark = connectTabList(tabs, key => {
    select(key);
    onChange?.();
  });
  // Needs at least one entry; an empty list would throw here.
  let selected = entries[0].key;

  function select(key: string): void {
    const next = entries.find(entry => entry.key === key);
    if (!next) return;
    selected = key;
    mark(key);
    // Compares panels, not keys: the unit tabs share one panel, which has to stay visible
    // whichever of them is selected.
    for (const { panel } of entries) panel.hidden = panel !== next.panel;
    const button = tabs.get(key)!;
    next.panel.setAttribute('aria-labelledby', button.id);
    // Not scrollIntoView: that would move the dialog too.
    const frame = list.getBoundingClientRect();
    const box = button.getBoundingClientRect();
    // Scrolls by the part that sticks out, or not at all. In a frame from 0 to 300, a button from
    // 280 to 340 gives 0 on the left, so the right side counts and adds 40; one that starts at -30
    // scrolls back by 30.
    list.scrollLeft += Math.min(0, box.left - frame.left) || Math.max(0, box.right - frame.right);
  }

  list.replaceChildren(...tabs.values());
  select(selected);

  return {
    select,
    get key() {
      return selected;
    },
    setCount(key: string, count: number): void {
      // Starts from the entry's own label, so that a new count replaces the old one instead of
      // being added to it.
      const { label } = entries.find(entry => entry.key === key)!;
      paintText(tabs.get(key)!, count > 0 ? `${label} (${count})` : label);
    },
  };
}

const usualUnit = '5m';

/** The boxes of the technical conditions, for one unit and side at a time. */
export function createTechnicalEditor() {
  const side = $<HTMLSelectElement>('risk-technical-side')!;
  const holder = $('risk-technical-conditions')!;
  const draft = new Map<string, TechnicalRuleRow>();
  const panels = new Map<string, HTMLElement>();
  const checks = technicalRiskConditions.map(({ id, group, label }) => {
    // A group gets its panel at its first condition, so the tabs stand in the order in which the
    // groups first appear.
    if (!panels.has(group)) {
      const properties = { id: `risk-condition-group-${panels.size}`, role: 'tabpanel' };
      panels.set(group, holder.appendChild(makeElement(document, 'div', properties)));
    }
    const box = makeElement(document, 'input', { type: 'checkbox', value: id });
    panels.get(group)!.append(makeElement(document, 'label', { className: 'choice' }, box, label));
    return { id, group, box };
  });
  const panel = $('risk-technical-unit')!;
  // The initial selection in the helper doesn't call `render`, which would fail here because
  // `groups` and `rowOf` don't exist yet.
  const units = setupRiskTabs(
    $('risk-technical-timeframes')!,
    indicatorFrames.map(({ key, label }) => ({ key, label, panel })),
    render,
  );
  const groups = setupRiskTabs(
    $('risk-technical-groups')!,
    [...panels].map(([key, grid]) => ({ key, label: key, panel: grid })),
  );

  // A unit without a draft reads as an empty row; nothing is stored by looking at it.
  const rowOf = (timeframe: string) => draft.get(timeframe) ?? { timeframe, buy: [], sell: [] };
  const countOf = ({ buy, sell }: TechnicalRuleRow) => buy.length + sell.length;
  const read = () => [...draft.values()].filter(countOf);

  function render(): void {
    const ticked = rowOf(units.key)[side.value as Side];
    for (const { id, box } of checks) box.checked = ticked.includes(id);
    const blocked = side.value === 'buy' ? 'Long' : 'Short';
    $('risk-technical-summary')!.textContent =
      `${ticked.length} condition(s) bloquant les ${blocked} · ${read().length} unité(s) configurée(s)`;
    for (const { key } of indicatorFrames) units.setCount(key, countOf(rowOf(key)));
    // Counts the boxes, so it must come after they were ticked above. A unit's count covers both
    // sides, a group's just the side on show.
    for (const key of panels.keys())
      groups.setCount(key, checks.filter(({ group, box }) => group === key && box.checked).length);
  }

  side.addEventListener('change', render);
  holder.addEventListener('change', () => {
    // Takes the boxes of all groups, also those in hidden panels; otherwise a tick in one group
    // would erase the others.
    const ids = checks.filter(({ box }) => box.checked).map(({ id }) => id);
    // The spread keeps the other side of the unit as it was.
    draft.set(units.key, { ...rowOf(units.key), [side.value]: ids });
    render();
  });

  return {
    /** The rows that have a condition. */
    read,
    load(rows: readonly TechnicalRuleRow[]): void {
      draft.clear();
      // What no box and no tab can show could never be unticked, and would make every save fail.
      const known = (ids: readonly string[] = []) => ids.filter(technicalCondition);
      for (const { timeframe, buy, sell } of rows)
        if (indicatorFrames.some(({ key }) => key === timeframe))
          draft.set(timeframe, { timeframe, buy: known(buy), sell: known(sell) });
      // Opens on the first unit that has a condition.
      units.select(read()[0]?.timeframe ?? usualUnit);
      // Setting the value from code fires no change event, hence the explicit render after it.
      side.value = 'buy';
      render();
    },
    clear(): void {
      draft.clear();
      render();
    },
  };
}
