import { makeElement } from '../../../shell/make-element';
import { paintText } from '../../../shell/paint';

/** A tab and the panel that it shows; several tabs may share one. */
export interface RiskTab {
  key: string;
  label: string;
  panel: HTMLElement;
}

/** Fills a tab list that follows the pointer and the keyboard. `onChange` hears the trader's choices only. */
export function setupRiskTabs(
  list: HTMLElement,
  entries: readonly RiskTab[],
  initialKey: string,
  onChange?: () => void,
) {
  const tabs = entries.map((entry, index) => {
    const button = makeElement(
      list.ownerDocument,
      'button',
      { id: `${list.id}-tab-${index}`, type: 'button', role: 'tab', tabIndex: -1, ariaSelected: 'false' },
      entry.label,
    );
    button.setAttribute('aria-controls', entry.panel.id);
    button.addEventListener('click', () => choose(entry.key));
    entry.panel.hidden = true;
    return { ...entry, button };
  });
  let selected = tabs[0];

  function select(key: string): void {
    const next = tabs.find(tab => tab.key === key);
    if (!next) return;
    Object.assign(selected.button, { tabIndex: -1, ariaSelected: 'false' });
    if (selected.panel !== next.panel) selected.panel.hidden = true;
    selected = next;
    Object.assign(next.button, { tabIndex: 0, ariaSelected: 'true' });
    next.panel.hidden = false;
    next.panel.setAttribute('aria-labelledby', next.button.id);
    // Not scrollIntoView: that would move the dialog too.
    const frame = list.getBoundingClientRect();
    const box = next.button.getBoundingClientRect();
    list.scrollLeft += Math.min(0, box.left - frame.left) || Math.max(0, box.right - frame.right);
  }

  function choose(key: string): void {
    select(key);
    onChange?.();
  }

  list.replaceChildren(...tabs.map(({ button }) => button));
  list.addEventListener('keydown', event => {
    const at = tabs.indexOf(selected);
    const moves: Record<string, number> = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1 };
    if (!Object.hasOwn(moves, event.key)) return;
    event.preventDefault();
    const next = tabs.at(moves[event.key] % tabs.length)!;
    choose(next.key);
    next.button.focus();
  });
  select(initialKey);

  return {
    select,
    get key() {
      return selected.key;
    },
    setCount(key: string, count: number): void {
      const tab = tabs.find(one => one.key === key);
      if (tab) paintText(tab.button, count > 0 ? `${tab.label} (${count})` : tab.label);
    },
  };
}
