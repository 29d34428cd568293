/*
 * Lets the trader edit the commission and fee of the replay on screen. Opening fills a draft from
 * the state's costs; submitting takes the changes from it, rounds them, puts them into the state
 * and then reports them to `saved`. The state is asked for at each event, so the dialog works on
 * whichever replay is shown then.
 */
import { changedMeanwhile, createDraft } from '../../shell/draft';
import { $ } from '../../shell/lookup';
import { replayCostSymbol } from '../../trading/simulated/costs';
import type { ReplayCosts } from '../../trading/simulated/types';
import type { ReplayState } from '../types';

/**
 * The result is still in dollars: 1.239 becomes 123.9, then 124, then 1.24.
 */
const toCents = (dollars: number) => Math.round(dollars * 100) / 100;

/** The stored costs by symbol; whether they are sound is judged when a replay takes them. */
export function storedCostProfiles(stored: unknown): Map<string, ReplayCosts> {
  // `typeof null` is 'object' too, hence the first test; without it `Object.entries` would throw.
  return new Map(stored && typeof stored === 'object' ? Object.entries(stored) : []);
}

/** The dialog of commission and fees. */
export interface CostsDialog {
  close(): void;
  /** The shown replay counts other costs now. */
  follow(): void;
}

/** Connects the dialog; `saved` hears what the trader has changed, after the replay has taken it. */
export function createCostsDialog(
  shown: () => ReplayState | undefined,
  saved: (symbol: string, changes: Partial<ReplayCosts>) => void,
): CostsDialog {
  const dialog = $<HTMLDialogElement>('replay-costs-dialog')!;
  const fields = {
    commission: $<HTMLInputElement>('replay-trade-commission')!,
    fee: $<HTMLInputElement>('replay-trade-fee')!,
  };
  const status = $('replay-costs-status')!;
  const draft = createDraft<ReplayCosts>({
    read: () => ({ commission: fields.commission.valueAsNumber, fee: fields.fee.valueAsNumber }),
    fill(costs) {
      // Each key must have its input in `fields`; an unknown one would throw here.
      for (const [name, cost] of Object.entries(costs))
        fields[name as keyof ReplayCosts].value = String(cost);
    },
  });

  function showReplayCosts(): void {
    const state = shown();
    // A click while the dialog is open must not refill the draft over what has been typed.
    if (!state || dialog.open) return;
    $('replay-costs-symbol')!.textContent =
      `Instrument ${replayCostSymbol(state.contract)} · USD par contrat aller-retour`;
    status.textContent = '';
    draft.open(state.costs);
    dialog.showModal();
    dialog.ownerDocument.defaultView?.focus();
  }

  for (const id of ['open-replay-costs', 'open-trades-costs'])
    $(id)?.addEventListener('click', showReplayCosts);
  $('replay-costs-form')!.addEventListener('submit', event => {
    event.preventDefault();
    const state = shown();
    // An empty input reads as NaN, and NaN >= 0 is false, so it is refused like a negative cost.
    // Zero passes.
    const isSound = Object.values(fields).every(({ valueAsNumber }) => valueAsNumber >= 0);
    if (!state || !isSound) return;
    const changes = draft.changes(state.costs);
    // Without changes to apply the dialog stays open, with the reason in its status line.
    if (!changes) {
      status.textContent = changedMeanwhile;
      return;
    }
    // Holds the changed fields only: a commission typed as 1.239 gives { commission: 1.24 }, and
    // the spread below keeps the state's fee.
    const rounded = Object.fromEntries(Object.entries(changes).map(([name, cost]) => [name, toCents(cost)]));
    state.costs = { ...state.costs, ...rounded };
    dialog.close();
    saved(replayCostSymbol(state.contract), rounded);
  });
  return {
    close: () => dialog.close(),
    follow() {
      const state = shown();
      // A closed dialog needs no update, as opening it reads the costs anew.
      if (state && dialog.open) draft.follow(state.costs);
    },
  };
}
