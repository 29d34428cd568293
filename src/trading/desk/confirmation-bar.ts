import { $ } from '../../shell/lookup';

/** Why the bar went without the trader's answer. */
export const lapsedConfirmation =
  'Le contrat ou la session a changé : l’ordre à confirmer n’a pas été envoyé.';

/** What the bar needs of the chart. */
export interface ConfirmationServices {
  isReplay(): boolean;
  discardDrafts(): void;
  redraw(): void;
}

interface Point {
  x: number;
  y: number;
}

/**
 * The end of the bar at which its buttons stand: the one where the trader pressed. Where the bar now lies under the
 * pointer it is the other end.
 */
function endNear({ x, y }: Point, bar: Element): 'left' | 'right' {
  const box = bar.getBoundingClientRect();
  const isLeft = x < box.x + box.width / 2;
  const isUnderPointer = y > box.top && y < box.bottom;
  return isLeft === isUnderPointer ? 'right' : 'left';
}

/** The bar that stands between an order, live or replayed, and its sending. It holds one action. */
export function createConfirmationBar({ isReplay, discardDrafts, redraw }: ConfirmationServices) {
  const bar = $('zirivez-order-confirmation')!;
  const summaryLine = $('zirivez-order-summary')!;
  const dismiss = $('zirivez-order-dismiss')!;
  const confirm = $('zirivez-order-confirm')!;
  let pending: (() => void) | undefined;
  let stands: (() => boolean) | undefined;
  /** What had the focus when the bar came. */
  let opener: HTMLElement | undefined;
  let pressed: Point = { x: 0, y: 0 };

  function takeFocus(): void {
    const focused = bar.ownerDocument.activeElement as HTMLElement | null;
    if (focused && !bar.contains(focused)) opener = focused;
    bar.dataset.end = endNear(pressed, bar);
    dismiss.focus({ preventScroll: true });
  }

  function clear(): void {
    if (!pending) return;
    pending = undefined;
    const hadFocus = bar.contains(bar.ownerDocument.activeElement);
    bar.hidden = true;
    if (hadFocus) opener?.focus({ preventScroll: true });
    opener = undefined;
    redraw();
  }

  document.addEventListener('pointerdown', ({ clientX: x, clientY: y }) => (pressed = { x, y }), true);
  dismiss.addEventListener('click', clear);
  confirm.addEventListener('click', ({ detail }) => {
    // The second half of a double click on what has asked.
    if (detail > 1) return;
    // Cleared first: a second click finds nothing to run.
    const action = pending;
    clear();
    action?.();
  });

  return {
    clear,
    isShown: () => pending !== undefined,
    /** Takes away an order that could only be refused by now; true when there was one. */
    dropLapsed(): boolean {
      if (!pending || stands?.() !== false) return false;
      clear();
      return true;
    },
    show(summary: string, action: () => void, holds?: () => boolean): void {
      discardDrafts();
      pending = action;
      stands = holds;
      summaryLine.textContent = summary;
      confirm.textContent = isReplay() ? 'Confirmer en replay' : 'Confirmer sur VevozudU';
      bar.hidden = false;
      takeFocus();
      redraw();
    },
  };
}

/** The confirmation bar of a window. */
export type ConfirmationBar = ReturnType<typeof createConfirmationBar>;
