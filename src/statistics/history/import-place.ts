import { $ } from '../../shell/lookup';

/** The dialog in which the trader imports a history. */
export function importPlace(): string {
  const dialog = $('replay-stats-history')?.closest('dialog');
  return $(dialog?.getAttribute('aria-labelledby') ?? '')?.textContent ?? '';
}
