import { focusControl } from './reveal';

/** The menus of a page: disclosures of the class "menu", and the tools that fold away in a narrow window. */
export interface Menus {
  /** Closes the innermost thing that is open and gives its title the focus; false when nothing is. */
  close(): boolean;
}

const entries = ':is(button, input, select):enabled';
const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** A switch leaves its menu open, for one looks at what it did; so does everything in a sheet. */
function closesMenu(button: Element): boolean {
  if (button.closest('.menu-sheet')) return false;
  return button.matches('[aria-haspopup], [data-closes] *, :not([aria-pressed], [aria-expanded])');
}

function moveFocus(menu: HTMLDetailsElement, from: Element, step: number): void {
  menu.open = true;
  const shown = [...menu.querySelectorAll<HTMLElement>(entries)].filter(entry => entry.checkVisibility());
  const index = shown.indexOf(from as HTMLElement);
  shown.at(index < 0 ? Math.min(step, 0) : (index + step) % shown.length)?.focus();
}

/** Keeps one menu open at most, and closes it when the trader has chosen or turns to something else. */
export function createMenus(page: Document): Menus {
  const toolsToggle = page.getElementById('chart-tools-toggle')!;
  const showTools = (shown: boolean) => toolsToggle.setAttribute('aria-expanded', String(shown));
  const openMenus = () => [...page.querySelectorAll<HTMLDetailsElement>('.menu[open]')];

  function turnTo({ target }: Event): void {
    // A dialog that a sheet has opened leads back to it.
    if (!(target instanceof Element) || target.closest('dialog')) return;
    for (const menu of openMenus()) if (!menu.contains(target)) menu.open = false;
    if (toolsToggle.ariaExpanded === 'true' && !target.closest('#chart-tools, #chart-tools-toggle'))
      showTools(false);
  }

  page.addEventListener('pointerdown', turnTo, true);
  page.addEventListener('focusin', turnTo);
  page.addEventListener('reveal', event => {
    const target = event.target as Element;
    if (!target.closest('.menu, #chart-tools')) return;
    turnTo(event);
    if (target.closest('#chart-tools')) showTools(toolsToggle.checkVisibility());
    target.closest('.menu')?.setAttribute('open', '');
  });
  toolsToggle.addEventListener('click', () => showTools(toolsToggle.ariaExpanded !== 'true'));
  // Before the entry acts: a dialog gives the focus back to where it was, which must still be in sight.
  page.addEventListener(
    'click',
    ({ target }) => {
      const button = (target as Element).closest?.<HTMLElement>('button, input[aria-haspopup]');
      const menu = button?.closest<HTMLDetailsElement>('.menu[open]');
      if (!button || !menu || !closesMenu(button)) return;
      menu.open = false;
      showTools(false);
      focusControl(button);
    },
    true,
  );
  page.addEventListener('keydown', event => {
    const target = event.target as Element;
    const menu = steps[event.key] && target.closest?.<HTMLDetailsElement>('.menu:not(:has(> .menu-sheet))');
    if (!menu || target.matches('select')) return;
    event.preventDefault();
    moveFocus(menu, target, steps[event.key]);
  });

  return {
    close() {
      const [menu] = openMenus().filter(open => open.checkVisibility());
      if (menu) {
        menu.open = false;
        menu.querySelector('summary')!.focus();
        return true;
      }
      if (toolsToggle.ariaExpanded !== 'true' || !toolsToggle.checkVisibility()) return false;
      showTools(false);
      toolsToggle.focus();
      return true;
    },
  };
}

/** Replaces the menus within an element by their entries, for a page that has room in length and none in width. */
export function dissolveMenus(within: Element): void {
  for (const menu of within.querySelectorAll('.menu:not(:has(> .menu-sheet))'))
    menu.replaceWith(...menu.querySelector('.menu-panel')!.children);
}
