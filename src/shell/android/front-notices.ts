import { moveAside } from '../windows/move-aside';

/**
 * Keeps the notices with whatever covers the page: the dialog opened last, else the chart that fills the screen. On a
 * phone these hide everything else, and nothing outside them can be pressed. `covered` hears what is in front now.
 */
export function keepInFront(
  workspace: HTMLElement,
  notices: HTMLElement,
  covered: (front: Element | undefined) => void,
): void {
  let dialogs: Element[] = [];
  let cover: Element | undefined;
  let bringBack: (() => void) | undefined;

  new MutationObserver(() => {
    const open = [...workspace.querySelectorAll('dialog:modal')];
    // The page doesn't tell in which order its dialogs lie.
    dialogs = [...new Set([...dialogs, ...open])].filter(dialog => open.includes(dialog));
    const front = dialogs.at(-1) ?? [...workspace.querySelectorAll('[data-expanded]')].at(-1);
    if (front === cover) return;
    cover = front;
    covered(front);
    bringBack?.();
    bringBack = front && moveAside(notices, () => front.append(notices));
  }).observe(workspace, { subtree: true, attributeFilter: ['open', 'data-expanded'] });
}
