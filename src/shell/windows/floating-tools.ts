import { readDecimalCommas } from '../decimal-comma';
import { showWholeTexts } from '../layout/whole-text';
import { $, setToolDocument } from '../lookup';
import { makeElement } from '../make-element';
import { moveAside } from './move-aside';

/** A blank window of the system's own origin that looks like the panel. */
export interface ToolWindow {
  window: Window;
  document: Document;
  main: HTMLElement;
}

/** Opens a window for a tool; undefined when the host refuses it. */
export function openToolWindow(title: string, width: number, height: number): ToolWindow | undefined {
  const opened = window.open('', '', `popup,width=${width},height=${height}`);
  return opened ? furnishToolWindow(opened, title) : undefined;
}

/** Gives a blank window the panel's language and styles, and a main area. */
export function furnishToolWindow(opened: Window, title: string): ToolWindow {
  const page = opened.document;
  page.title = `Quorvantelis · ${title}`;
  page.documentElement.lang = 'fr-CA';
  page.body.className = 'floating-tool-window';
  for (const style of document.querySelectorAll<HTMLElement>('link[rel="stylesheet"], style')) {
    const copy = page.importNode(style, true);
    if (style instanceof HTMLLinkElement) copy.setAttribute('href', style.href);
    page.head.append(copy);
  }
  const main = page.createElement('main');
  page.body.append(main);
  readDecimalCommas(page);
  showWholeTexts(page);
  return { window: opened, document: page, main };
}

interface Floating {
  readonly window: Window | undefined;
  /** Moves the element into a window of its own and returns that; undefined when none can be opened. */
  moveOut(title: string): Window | undefined;
  putBack(reattached: boolean): void;
}

/**
 * Lets an element leave the page with its state and listeners. It comes back to its exact place when it is called
 * back and whenever its window or the panel page goes away.
 */
function createFloating(
  element: HTMLElement,
  width: number,
  height: number,
  onReturn: (reattached: boolean) => void,
): Floating {
  let tool: ToolWindow | undefined;
  let bringBack = () => {};
  const putBack = (reattached: boolean) => {
    if (!tool) return;
    const left = tool;
    tool = undefined;
    setToolDocument(left.document, false);
    bringBack();
    left.window.close();
    onReturn(reattached);
  };
  window.addEventListener('pagehide', () => putBack(false));
  return {
    get window() {
      return tool?.window;
    },
    moveOut(title) {
      const opened = openToolWindow(title, width, height);
      if (!opened) return undefined;
      tool = opened;
      setToolDocument(opened.document, true);
      bringBack = moveAside(element, moved => opened.main.append(moved));
      opened.window.addEventListener('pagehide', () => {
        if (tool === opened) putBack(false);
      });
      return opened.window;
    },
    putBack,
  };
}

/** While the tool is away, its openers bring its window to the front instead of acting. */
function focusFromOpeners(openers: (HTMLElement | null)[], floating: Floating): void {
  for (const opener of openers)
    opener?.addEventListener(
      'click',
      event => {
        if (!floating.window) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        floating.window.focus();
      },
      { capture: true },
    );
}

/** The detach button of a tool and the line that says why it could not leave. */
export interface DetachControls {
  button: HTMLButtonElement;
  feedback: HTMLElement;
}

/** Options of a detachable dialog. */
export interface DialogDetachOptions {
  /** Called with the window that now shows the dialog. */
  onWindowChange?: (window: Window) => void;
  /** Used in place of controls of its own in the dialog's header. */
  controls?: DetachControls;
  /** By default the text that labels the dialog. */
  windowTitle?: string;
}

function addControls(dialog: HTMLDialogElement): DetachControls {
  const header = dialog.querySelector('.options-header');
  const button = makeElement(document, 'button', { type: 'button', textContent: 'Détacher' });
  const feedback = makeElement(document, 'p', { className: 'detail', role: 'status', hidden: true });
  const closing = header?.querySelector('form[method="dialog"]');
  if (closing) closing.before(button);
  else (header ?? dialog).append(button);
  if (header) header.after(feedback);
  else dialog.append(feedback);
  return { button, feedback };
}

/** Lets a dialog move into a window of its own and back. */
export function makeToolDetachable(
  dialog: HTMLDialogElement,
  openers: string[],
  { onWindowChange, controls = addControls(dialog), windowTitle }: DialogDetachOptions = {},
): { readonly detached: boolean; focus(): void } {
  const { button, feedback } = controls;
  const floating = createFloating(dialog, 1200, 810, reattached => {
    button.textContent = 'Détacher';
    if (reattached) {
      showMoved(() => dialog.showModal());
      button.focus();
    } else if (dialog.open) dialog.close();
    onWindowChange?.(window);
  });
  // A dialog that changes pages keeps its `open` attribute but is no longer shown as it was. Taking the attribute
  // away, unlike `close`, tells nobody that the dialog was closed.
  const showMoved = (show: () => void) => {
    dialog.removeAttribute('open');
    show();
  };
  button.addEventListener('click', () => {
    if (floating.window) return floating.putBack(true);
    const title = windowTitle ?? $(dialog.getAttribute('aria-labelledby') ?? '')?.textContent?.trim() ?? '';
    const moved = floating.moveOut(title);
    feedback.hidden = !!moved;
    if (!moved) {
      feedback.textContent = 'Chrome a bloqué la fenêtre détachée.';
      return;
    }
    button.textContent = 'Rattacher';
    showMoved(() => dialog.show());
    onWindowChange?.(moved);
    moved.focus();
  });
  dialog.addEventListener('close', () => floating.putBack(false));
  focusFromOpeners(openers.map($), floating);
  return {
    get detached() {
      return !!floating.window;
    },
    focus: () => floating.window?.focus(),
  };
}

/** Options of a detachable section of the panel. */
export interface SectionDetachOptions extends DetachControls {
  title: string;
  openers?: HTMLElement[];
  onWindowChange?: () => void;
}

/**
 * Lets a section of the panel move into a window of its own and back. Returns what moves it out; its answer tells
 * whether the section is in a window afterwards.
 */
export function makeInlineToolDetachable(
  section: HTMLElement,
  { title, button, feedback, openers = [], onWindowChange }: SectionDetachOptions,
): () => boolean {
  const details = section.tagName === 'DETAILS' ? (section as HTMLDetailsElement) : undefined;
  const open = () => {
    if (details) details.open = true;
  };
  const ownTitles = openers.map(opener => opener.getAttribute('title'));
  const floating = createFloating(section, 920, 650, reattached => {
    open();
    button.textContent = 'Détacher';
    openers.forEach((opener, index) => {
      opener.setAttribute('aria-controls', section.id);
      opener.setAttribute('aria-expanded', String(!section.hidden));
      const own = ownTitles[index];
      if (own === null) opener.removeAttribute('title');
      else opener.title = own;
    });
    if (reattached) {
      window.focus();
      button.focus();
    }
    onWindowChange?.();
  });
  const detach = () => {
    if (!floating.window) {
      feedback.hidden = true;
      if (!floating.moveOut(title)) return false;
      open();
      button.textContent = 'Rattacher';
      for (const opener of openers) {
        opener.removeAttribute('aria-controls');
        opener.removeAttribute('aria-expanded');
        opener.title = `Afficher la fenêtre « ${title} »`;
      }
      onWindowChange?.();
    }
    floating.window?.focus();
    return true;
  };
  button.hidden = false;
  button.addEventListener('click', event => {
    event.preventDefault();
    if (floating.window) floating.putBack(true);
    else if (!detach()) {
      feedback.textContent = `Impossible d’ouvrir la fenêtre « ${title} ».`;
      feedback.hidden = false;
      open();
    }
  });
  focusFromOpeners(openers, floating);
  return detach;
}
