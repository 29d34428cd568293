import { makeElement } from '../make-element';

const controls = 'a, button, input, select, summary, textarea, label, canvas, [role="button"]';

/** True when an element hides a part of what it reads: it holds nothing but text, and more than it has room for. */
function isCut(element: Element): boolean {
  const { scrollWidth, clientWidth, scrollHeight, clientHeight } = element;
  if (scrollWidth <= clientWidth + 1 && scrollHeight <= clientHeight + 1) return false;
  const { overflowX, overflowY } = getComputedStyle(element);
  const hides = [overflowX, overflowY].some(overflow => overflow === 'hidden' || overflow === 'clip');
  return hides && !element.querySelector(`${controls}, table, svg`);
}

/** The text under the pointer whose room is too small for it. */
function cutText(target: EventTarget | null): HTMLElement | undefined {
  for (let element = target as HTMLElement | null; element?.parentElement; element = element.parentElement) {
    if (element.clientHeight > 100) return undefined;
    if (isCut(element)) return element;
  }
  return undefined;
}

const wordsOf = (text: HTMLElement) => text.textContent.replace(/\s+/g, ' ').trim();

/** Opens the whole of a text over its neighbours, and keeps up with it until the next click. */
function unfold(text: HTMLElement): void {
  const page = text.ownerDocument;
  const { left, top, width } = text.getBoundingClientRect();
  const note = makeElement(page, 'p', { className: 'whole-text', popover: 'auto' });
  const write = () => {
    if (text.checkVisibility()) note.textContent = wordsOf(text);
    else note.hidePopover();
  };
  const observer = new MutationObserver(write);
  write();
  // What lies outside an open dialog can't be read aloud or selected.
  (text.closest('dialog') ?? page.body).append(note);
  note.style.minWidth = `${width}px`;
  note.showPopover();
  const { clientWidth, clientHeight } = page.documentElement;
  note.style.left = `${Math.max(0, Math.min(left, clientWidth - note.offsetWidth))}px`;
  note.style.top = `${Math.max(0, Math.min(top, clientHeight - note.offsetHeight))}px`;
  observer.observe(text, { childList: true, characterData: true, subtree: true });
  note.addEventListener('toggle', ({ newState }) => {
    if (newState !== 'closed') return;
    observer.disconnect();
    note.remove();
  });
}

/** A text that its room cuts short tells the rest: under a mouse in a tooltip, at a click or a tap in full. */
export function showWholeTexts(page: Document): void {
  page.addEventListener('pointerover', ({ target, pointerType }) => {
    const text = pointerType === 'mouse' ? cutText(target) : undefined;
    if (!text || text.title) return;
    text.title = wordsOf(text);
    text.addEventListener('pointerleave', () => text.removeAttribute('title'), { once: true });
  });
  page.addEventListener('click', ({ target, defaultPrevented }) => {
    if (defaultPrevented || (target as Element).closest(controls) || !getSelection()?.isCollapsed) return;
    const text = cutText(target);
    if (text) unfold(text);
  });
}
