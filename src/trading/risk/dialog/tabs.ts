/*
 * Builds the buttons of a tab list and shows the panel of the selected one. A choice by the trader
 * goes through connectTabList to select and then to onChange, while a call to the returned select
 * changes the tab without telling onChange.
 */
import { connectTabList } from '../../../shell/layout/tab-list';
import { makeElement } from '../../../shell/make-element';
import { paintText } from '../../../shell/paint';

/** A tab and the panel that it shows; several tabs may share one. */
export interface RiskTab {
  key: string;
  label: string;
  panel: HTMLElement;
}

/** Fills a tab list. `onChange` hears the trader's choices only. */
export function setupRiskTabs(
  list: HTMLElement,
  entries: readonly RiskTab[],
  initialKey: string,
  onChange?: () => void,
) {
  const tabs = new Map(
    entries.map(({ key, label, panel }, index) => {
      const properties = { id: `${list.id}-tab-${index}`, type: 'button', role: 'tab' } as const;
      const button = makeElement(list.ownerDocument, 'button', properties, label);
      button.setAttribute('aria-controls', panel.id);
      return [key, button];
    }),
  );
  const mark = connectTabList(tabs, key => {
    select(key);
    onChange?.();
  });
  let selected = initialKey;

  function select(key: string): void {
    const next = entries.find(entry => entry.key === key);
    // An unknown key leaves the present tab and panel as they are.
    if (!next) return;
    selected = key;
    mark(key);
    // Compares panels and not keys, since a panel shared by several tabs would otherwise be hidden
    // by the tabs not chosen.
    for (const { panel } of entries) panel.hidden = panel !== next.panel;
    const button = tabs.get(key)!;
    next.panel.setAttribute('aria-labelledby', button.id);
    // Not scrollIntoView: that would move the dialog too.
    const frame = list.getBoundingClientRect();
    const box = button.getBoundingClientRect();
    // Scrolls just far enough: a button 20 px beyond the left edge gives -20, one 15 px beyond the
    // right edge gives 15, and one in full view gives 0.
    list.scrollLeft += Math.min(0, box.left - frame.left) || Math.max(0, box.right - frame.right);
  }

  list.replaceChildren(...tabs.values());
  // Comes after the buttons are in the list, because select measures their position.
  select(initialKey);

  return {
    select,
    get key() {
      return selected;
    },
    setCount(key: string, count: number): void {
      // Starts from the original label each time, so a new count replaces the old one; 0 shows the
      // label alone.
      const { label } = entries.find(entry => entry.key === key)!;
      paintText(tabs.get(key)!, count > 0 ? `${label} (${count})` : label);
    },
  };
}
