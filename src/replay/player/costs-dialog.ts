import { $ } from '../../shell/lookup';
import { replayCostSymbol } from '../../trading/simulated/costs';
import type { ReplayCosts } from '../../trading/simulated/types';
import type { ReplayState } from '../types';

const toCents = (dollars: number) => Math.round(dollars * 100) / 100;

/** The stored costs by symbol; whether they are sound is judged when a replay takes them. */
export function storedCostProfiles(stored: unknown): Map<string, ReplayCosts> {
  return new Map(stored && typeof stored === 'object' ? Object.entries(stored) : []);
}

/** Connects the dialog of commission and fees; `saved` hears after the replay has taken them. */
export function createCostsDialog(
  shown: () => ReplayState | undefined,
  saved: (state: ReplayState, symbol: string) => void,
) {
  const dialog = $<HTMLDialogElement>('replay-costs-dialog')!;
  const commission = $<HTMLInputElement>('replay-trade-commission')!;
  const fee = $<HTMLInputElement>('replay-trade-fee')!;

  function showReplayCosts(): void {
    const state = shown();
    if (!state || dialog.open) return;
    $('replay-costs-symbol')!.textContent =
      `Instrument ${replayCostSymbol(state.contract)} · USD par contrat aller-retour`;
    commission.value = String(state.costs.commission);
    fee.value = String(state.costs.fee);
    dialog.showModal();
    dialog.ownerDocument.defaultView?.focus();
  }

  for (const id of ['open-replay-costs', 'open-trades-costs'])
    $(id)?.addEventListener('click', showReplayCosts);
  $('replay-costs-form')!.addEventListener('submit', event => {
    event.preventDefault();
    const state = shown();
    const amounts = [commission.valueAsNumber, fee.valueAsNumber];
    if (!state || !amounts.every(amount => Number.isFinite(amount) && amount >= 0)) return;
    state.costs = { commission: toCents(amounts[0]), fee: toCents(amounts[1]) };
    dialog.close();
    saved(state, replayCostSymbol(state.contract));
  });
  return { close: () => dialog.close() };
}
