/*
 * Switches between two pages by click or keyboard, keeping tabs, views and the owner's callback in
 * step. Nothing is shown at setup: the caller must call the returned function for the first page.
 */
import type { TerminalLookup } from './view';

const pages = ['headlines', 'settings'] as const;

/** One of the two pages of the terminal. */
export type TerminalPage = (typeof pages)[number];

/** Connects the tabs of the two pages; gives what shows one. */
export function setupPages(
  find: TerminalLookup,
  shown: (page: TerminalPage) => void,
): (page: TerminalPage) => void {
  function show(chosen: TerminalPage): void {
    for (const page of pages) {
      find(`${page}-tab`).ariaSelected = String(page === chosen);
      // Only the chosen tab stays in the Tab order; the arrow keys reach the other.
      find(`${page}-tab`).tabIndex = page === chosen ? 0 : -1;
      find(`${page}-view`).hidden = page !== chosen;
    }
    shown(chosen);
  }
  for (const [place, page] of pages.entries()) {
    // Holds for exactly two pages: place 0 gives 1, and place 1 gives 0.
    const other = pages[1 - place];
    const byKey: Record<string, TerminalPage> = {
      Home: 'headlines',
      End: 'settings',
      ArrowLeft: other,
      ArrowRight: other,
    };
    find(`${page}-tab`).addEventListener('click', () => show(page));
    find(`${page}-tab`).addEventListener('keydown', event => {
      const next = byKey[event.key];
      if (!next) return;
      event.preventDefault();
      show(next);
      find(`${next}-tab`).focus();
    });
  }
  return show;
}
