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

/** The bar that stands between an order, live or replayed, and its sending. It holds one action. */
export function createConfirmationBar({ isReplay, discardDrafts, redraw }: ConfirmationServices) {
  const bar = $('zirivez-order-confirmation')!;
  const summaryLine = $('zirivez-order-summary')!;
  const confirm = $('zirivez-order-confirm')!;
  let pending: (() => void) | undefined;
  let stands: (() => boolean) | undefined;

  function clear(): void {
    if (!pending) return;
    pending = undefined;
    bar.hidden = true;
    redraw();
  }

  $('zirivez-order-dismiss')!.addEventListener('click', clear);
  confirm.addEventListener('click', () => {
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
      redraw();
    },
  };
}

/** The confirmation bar of a window. */
export type ConfirmationBar = ReturnType<typeof createConfirmationBar>;
