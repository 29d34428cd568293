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

/** A control that answers no touch: itself greyed, or the label of such a one. */
const isGreyed = (control: Element) =>
  control.matches(':disabled') || Boolean((control as HTMLLabelElement).control?.matches(':disabled'));

/** What has a tooltip to tell under a finger, which can't hover: a text, or a greyed control with its reason. */
function tippedPart(target: Element): HTMLElement | undefined {
  const control = target.closest(controls);
  if (control && !isGreyed(control)) return undefined;
  const tipped = target.closest<HTMLElement>('[title]:not([title=""])');
  return tipped && tipped.title !== wordsOf(tipped) ? tipped : undefined;
}

/** What a note tells of a part of the page. */
interface Telling {
  read(part: HTMLElement): string;
  /** It repeats the part's own text, and may lie over it. */
  covers: boolean;
}
const wholeText: Telling = { read: wordsOf, covers: true };
const tooltip: Telling = { read: ({ title }) => title, covers: false };

/** Opens a note at a part of the page, and keeps up with what it tells until the next click. */
function unfold(part: HTMLElement, { read, covers }: Telling): void {
  const page = part.ownerDocument;
  const { left, top, bottom, width } = part.getBoundingClientRect();
  const note = makeElement(page, 'p', { className: 'whole-text', popover: 'auto' });
  const write = () => {
    if (part.checkVisibility() && read(part)) note.textContent = read(part);
    else note.hidePopover();
  };
  const observer = new MutationObserver(write);
  write();
  // What lies outside an open dialog can't be read aloud or selected.
  (part.closest('dialog') ?? page.body).append(note);
  if (covers) note.style.minWidth = `${width}px`;
  note.showPopover();
  const { clientWidth, clientHeight } = page.documentElement;
  const { offsetWidth, offsetHeight } = note;
  const beside = top < offsetHeight ? bottom : top - offsetHeight;
  note.style.left = `${Math.max(0, Math.min(left, clientWidth - offsetWidth))}px`;
  note.style.top = `${Math.max(0, Math.min(covers ? top : beside, clientHeight - offsetHeight))}px`;
  observer.observe(part, { childList: true, characterData: true, subtree: true, attributeFilter: ['title'] });
  const end = () => {
    observer.disconnect();
    note.remove();
    page.defaultView?.removeEventListener('pagehide', end);
  };
  note.addEventListener('toggle', ({ newState }) => {
    if (newState === 'closed') end();
  });
  // A window that closes over its note tells of no toggle, and the part may live on in the panel.
  page.defaultView?.addEventListener('pagehide', end);
}

/**
 * A text that its room cuts short tells the rest: under a mouse in a tooltip, at a click or a tap in full. What stands in
 * a tooltip alone opens at a tap, above all why a control is greyed.
 */
export function showWholeTexts(page: Document): void {
  let hovered: HTMLElement | undefined;
  page.addEventListener('pointerover', ({ target, pointerType }) => {
    const text = pointerType === 'mouse' ? cutText(target) : undefined;
    if (!text || text.title) return;
    hovered = text;
    text.title = wordsOf(text);
    const endTip = () => {
      text.removeAttribute('title');
      if (hovered === text) hovered = undefined;
    };
    text.addEventListener('pointerleave', endTip, { once: true });
  });
  // From a window that closes under the pointer no text takes home what it read there.
  page.defaultView?.addEventListener('pagehide', () => hovered?.removeAttribute('title'));
  page.addEventListener('click', event => {
    const target = event.target as Element;
    if (event.defaultPrevented || !page.getSelection()?.isCollapsed) return;
    const text = target.closest(controls) ? undefined : cutText(target);
    if (text) return unfold(text, wholeText);
    // A button that is greyed by now was not when it took this click.
    if (target.closest('button:disabled')) return;
    const tipped = (event as PointerEvent).pointerType === 'touch' && tippedPart(target);
    if (tipped) unfold(tipped, tooltip);
  });
  // A greyed control gets no click. The lifted finger closes all notes, so this one opens after that.
  page.addEventListener('pointerup', ({ target, pointerType }) => {
    const greyed = pointerType === 'touch' && (target as Element).closest(':disabled');
    const tipped = greyed && tippedPart(greyed);
    if (tipped) setTimeout(unfold, 0, tipped, tooltip);
  });
}
