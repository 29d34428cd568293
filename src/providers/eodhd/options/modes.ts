import type { StorageArea } from '../../../shell/host';
import { $ } from '../../../shell/lookup';

/** Offers the stocks beside the futures in the options dialog; gives what opens it on them. Their code is loaded then. */
export function setupOptionModes(storage: StorageArea): () => Promise<void> {
  let stocks: Promise<void> | undefined;

  function show(mode: 'futures' | 'stocks'): void {
    for (const name of ['futures', 'stocks']) {
      $(`options-mode-${name}`)!.setAttribute('aria-pressed', String(name === mode));
      $(`options-${name}-panel`)!.hidden = name !== mode;
    }
    $('options-analysis-refresh')!.hidden = mode === 'stocks';
  }

  async function showStocks(): Promise<void> {
    await (stocks ??= import('./panel').then(({ setupEodhdStockOptions }) =>
      setupEodhdStockOptions(storage),
    ));
    show('stocks');
  }

  $('options-modes')!.hidden = false;
  $('options-mode-futures')!.addEventListener('click', () => show('futures'));
  $('options-mode-stocks')!.addEventListener('click', () => void showStocks());
  return async () => {
    await showStocks();
    // The dialog's own button also prepares the futures, to which the trader may turn.
    $('chart-open-options-analysis')!.click();
  };
}
