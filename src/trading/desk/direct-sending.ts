import { $ } from '../../shell/lookup';

/** What the chart trades on. */
export interface ChartPlace {
  accountId: number;
  contractId: string;
}

/** "Envoi direct" of the VevozudU ticket: orders leave without a confirmation for as long as it is ticked. */
export function createDirectSending() {
  const box = $<HTMLInputElement>('dom-zirivez-direct-orders')!;
  /** The page has ended it, and the trader may still count on it. */
  let hasEnded = false;
  /** Where it was in force when the session went. */
  let interrupted: ChartPlace | undefined;

  function end(): void {
    hasEnded ||= box.checked;
    box.checked = false;
    interrupted = undefined;
  }

  // Whatever the trader says meanwhile holds.
  box.addEventListener('change', () => {
    interrupted = undefined;
  });

  return {
    isOn: () => box.checked,
    end,
    /** The session has gone, and may come back by itself. */
    interrupt(place: ChartPlace | undefined): void {
      const before = box.checked ? place : interrupted;
      end();
      interrupted = before;
    },
    /** The chart shows an account again. True when direct sending is back in force: nothing but the session has changed. */
    resume({ accountId, contractId }: ChartPlace): boolean {
      const isBack = interrupted?.accountId === accountId && interrupted.contractId === contractId;
      interrupted = undefined;
      if (!isBack) return false;
      box.checked = true;
      hasEnded = false;
      return true;
    },
    /** Whether the page has ended it since it was last in use. */
    hasEnded: () => hasEnded,
    used(): void {
      hasEnded = false;
    },
  };
}
