import type { Page } from 'playwright-core';

/** How a page is looked at for cut texts. */
export interface Look {
  /** Selectors of what may be cut. */
  allowed: readonly string[];
  /**
   * How a place ends at its longest, by its selector; a hidden one is shown. It does so for this look alone: the page
   * redraws what has changed.
   */
  longest: Readonly<Record<string, string>>;
}

/**
 * Texts of which a part is hidden, as "#id or .class: text". What has scrolled out of sight in a region with a scroll
 * bar isn't hidden, nor is a text that only a screen reader gets. An open dialog is looked at alone.
 */
export const cutTexts = (page: Page, look: Look): Promise<string[]> =>
  page.evaluate(({ allowed, longest }) => {
    interface Box {
      left: number;
      right: number;
      top: number;
      bottom: number;
    }
    const isCut = (text: Box, room: Box) =>
      text.left < room.left - 1 ||
      text.right > room.right + 1 ||
      text.top < room.top - 1 ||
      text.bottom > room.bottom + 1;

    /** What an element leaves in sight of its content, or nothing when it hides none of it. */
    function roomOf(element: Element): (Box & { scrolls: boolean }) | undefined {
      const { overflowX, overflowY, scrollbarWidth, display } = getComputedStyle(element);
      if ((overflowX === 'visible' && overflowY === 'visible') || /^(inline|contents)$/.test(display))
        return undefined;
      const { left, top } = element.getBoundingClientRect();
      const [x, y] = [left + element.clientLeft, top + element.clientTop];
      const scrolls =
        [overflowX, overflowY].some(way => way === 'auto' || way === 'scroll') &&
        scrollbarWidth !== 'none' &&
        element.clientHeight >= 48;
      return { left: x, top: y, right: x + element.clientWidth, bottom: y + element.clientHeight, scrolls };
    }

    /** The lines of a text without the air above and below their letters. */
    function linesOf(node: Node): Box[] {
      const range = document.createRange();
      range.selectNodeContents(node);
      return [...range.getClientRects()].map(({ left, right, top, bottom, height }) => ({
        left,
        right,
        top: top + height / 4,
        bottom: bottom - height / 4,
      }));
    }

    function hidesPart(line: Box, parent: Element): boolean {
      let text = line;
      for (let element: Element | null = parent; element; element = element.parentElement) {
        const room = roomOf(element);
        if (room && isCut(text, room)) {
          if (!room.scrolls) return true;
          text = {
            left: Math.max(text.left, room.left),
            right: Math.min(text.right, room.right),
            top: Math.max(text.top, room.top),
            bottom: Math.min(text.bottom, room.bottom),
          };
          if (text.left >= text.right || text.top >= text.bottom) return false;
        }
        if (getComputedStyle(element).position === 'fixed')
          return isCut(text, { left: 0, top: 0, right: innerWidth, bottom: innerHeight });
      }
      // The phone's page scrolls as a whole.
      const { scrollHeight } = document.documentElement;
      return isCut(text, { left: 0, top: -scrollY, right: innerWidth, bottom: scrollHeight - scrollY });
    }

    const usual = Object.entries(longest).flatMap(([place, end]) =>
      [...document.querySelectorAll<HTMLElement>(place)].flatMap(element => {
        const last = element.lastChild ?? element.appendChild(new Text());
        if (!(last instanceof Text)) return [];
        const { data } = last;
        const { hidden } = element;
        last.data = end;
        element.hidden = false;
        return { element, last, data, hidden };
      }),
    );
    const found = new Set<string>();
    const shown = document.querySelector('dialog:modal') ?? document.body;
    const walker = document.createTreeWalker(shown, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const node = walker.currentNode;
      const element = node.parentElement!;
      if (!node.textContent!.trim() || !element.checkVisibility({ visibilityProperty: true })) continue;
      if (element.closest(`option, script, style, svg, ${allowed.join()}`)) continue;
      let isSpoken = false;
      for (let each: Element | null = element; each; each = each.parentElement)
        isSpoken ||= getComputedStyle(each).clipPath.startsWith('inset(50%');
      if (isSpoken) continue;
      // The browser lays out no line beyond those that it shows.
      const isClamped =
        getComputedStyle(element).webkitLineClamp !== 'none' &&
        element.scrollHeight > element.clientHeight + 1;
      if (!isClamped && !linesOf(node).some(line => hidesPart(line, element))) continue;
      const named = element.closest('[id]');
      found.add(
        `#${named?.id} ${element.localName}.${element.className}: ${element.textContent!.trim().slice(0, 90)}`,
      );
    }
    for (const { element, last, data, hidden } of usual) {
      last.data = data;
      element.hidden = hidden;
    }
    return [...found];
  }, look);
