import { makeElement } from '../make-element';

/** What the drawer shows: the name of a tab, or none when it is folded. */
export interface DrawerState {
  tab: string | null;
  tall: boolean;
}

/** The tables under the chart, of which one shows at a time. */
export interface Drawer {
  show(state: DrawerState): void;
}

const isOffered = (page: HTMLElement) =>
  !page.hidden && !(page.childElementCount === 1 && (page.firstElementChild as HTMLElement).hidden);

/** Gives each child of the drawer that has a `data-tab` its tab. `chosen` hears of the trader's own choices. */
export function createDrawer(page: Document, chosen: (change: Partial<DrawerState>) => void): Drawer {
  const drawer = page.getElementById('drawer')!;
  const size = page.getElementById('drawer-size') as HTMLButtonElement;
  let state: DrawerState = { tab: null, tall: false };

  const tabs = [...drawer.querySelectorAll<HTMLElement>(':scope > [data-tab]')].map(content => {
    const name = content.dataset.tab!;
    const button = makeElement(page, 'button', { type: 'button', textContent: name });
    button.setAttribute('aria-controls', drawer.id);
    button.addEventListener('click', () => choose({ tab: state.tab === name ? null : name }));
    content.addEventListener('reveal', () => choose({ tab: name }));
    const observer = new MutationObserver(() => show(state));
    for (const element of [content, content.firstElementChild])
      if (element) observer.observe(element, { attributeFilter: ['hidden'] });
    return { name, content, button };
  });

  function show(next: DrawerState): void {
    state = next;
    for (const { name, content, button } of tabs) {
      button.hidden = !isOffered(content);
      const isShown = name === state.tab && !button.hidden;
      content.toggleAttribute('data-shown', isShown);
      button.ariaExpanded = String(isShown);
      button.title = isShown ? 'Replier' : '';
    }
    drawer.toggleAttribute('data-tall', state.tall);
    size.textContent = state.tall ? 'Réduire' : 'Agrandir';
    size.disabled = !drawer.querySelector(':scope > [data-shown]');
  }

  function choose(change: Partial<DrawerState>): void {
    show({ ...state, ...change });
    chosen(change);
  }

  size.addEventListener('click', () => choose({ tall: !state.tall }));
  page.getElementById('drawer-tabs')!.append(...tabs.map(({ button }) => button));
  show(state);
  return { show };
}
