/** Whether the trader can see an element. */
export const isShown = (element: Element) => element.checkVisibility({ checkVisibilityCSS: true });

/** The pieces of text that an element shows, with the element of each. Of a menu only the choice counts. */
export function shownTexts(root: Element): { text: string; holder: HTMLElement }[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const found: { text: string; holder: HTMLElement }[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode.nodeValue!.trim();
    const holder = walker.currentNode.parentElement!;
    const shown = holder instanceof HTMLOptionElement ? holder.selected && holder.closest('select') : holder;
    if (text && shown && isShown(shown)) found.push({ text, holder });
  }
  return found;
}

/** Whether a name stands in a text, and not as a piece of a longer one. */
export function mentions(text: string, name: string): boolean {
  const literal = name.replace(/[^\w\s]/g, sign => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);
  return text.includes(name) && new RegExp(`(?<![\\w-])${literal}(?![\\w-])`).test(text);
}

/** A number in American notation, with or without a dollar sign; nothing for any other text. */
export function figureOf(text: string): number | undefined {
  const bare = text
    .trim()
    .replace(/\s*\$\s*/, '')
    .replace('\u2212', '-');
  return /^-?(\d{1,3}(,\d{3})+|\d+)(\.\d+)?$/.test(bare) ? Number(bare.replaceAll(',', '')) : undefined;
}
