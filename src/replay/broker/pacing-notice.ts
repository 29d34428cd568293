import { $ } from '../../shell/lookup';

/** Tells in the replay's controls how long IBKR makes them wait. */
export function showPacing(seconds: number): void {
  for (const id of ['replay-ibkr-pacing', 'replay-ibkr-buffer-pacing']) {
    const line = $(id);
    if (!line) continue;
    line.hidden = !seconds;
    line.textContent = seconds
      ? `IBKR limite les demandes historiques. Reprise automatique dans environ ${seconds} s.`
      : '';
  }
}
