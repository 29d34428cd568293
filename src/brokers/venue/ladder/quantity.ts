import { $ } from '../../../shell/lookup';
import { paintAttribute } from '../../../shell/paint';
import { createPresets } from '../../../trading/dom/tickets/ticket-parts';

/** The ticket's quantity: the contracts of the chart's bar, or shares. The two are never mixed. */
export function createLadderQuantity(redraw: () => void) {
  const field = $<HTMLInputElement>('dom-ibkr-quantity')!;
  const contracts = $<HTMLInputElement>('ibkr-chart-quantity')!;
  let shares = '1';
  let usesShares = false;

  function typed(): void {
    if (usesShares) shares = field.value;
    else contracts.value = field.value;
    redraw();
  }
  const markPreset = createPresets($('dom-ibkr-presets')!, quantity => {
    field.value = quantity;
    typed();
  });
  field.addEventListener('input', typed);
  contracts.addEventListener('input', () => {
    if (!usesShares) field.value = contracts.value;
    redraw();
  });

  return {
    field,
    /** Switches to the instrument's kind, and gives the quantity. */
    show(equity: boolean): number {
      if (equity !== usesShares) field.value = equity ? shares : contracts.value;
      usesShares = equity;
      for (const name of ['aria-label', 'title'])
        paintAttribute(field, name, equity ? 'Actions ou parts' : 'Quantité libre');
      markPreset(field.valueAsNumber);
      return field.valueAsNumber;
    },
  };
}
