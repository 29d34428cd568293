/*
 * Ties the strategy form to the results: an outcome that the form finishes goes to the results
 * dialog, which then takes its place. Both ways in share these same dialogs.
 */
import type { StorageArea } from '../shell/host';
import { createStrategyDialog } from './form/strategy-dialog';
import type { BacktestServices } from './launch/types';
import { createChartDialog } from './player/chart-dialog';
import { createResultsDialog } from './results/results-dialog';
import type { BacktestSource } from './run/types';

/** The two ways into backtesting. */
export interface Backtesting {
  openSetup(source?: BacktestSource): void;
  openStats(): void;
}

/** Builds the three dialogs: the strategy, its results, and the chart of their trades. */
export async function setupBacktesting(
  services: BacktestServices,
  storage: StorageArea,
): Promise<Backtesting> {
  const results = createResultsDialog(createChartDialog());
  const strategy = await createStrategyDialog({
    services,
    storage,
    openStats,
    finished(outcome) {
      results.take(outcome);
      openStats();
    },
  });

  // A function declaration, so the form can receive it before `strategy` exists; called before the
  // form's creation has resolved, it would throw.
  function openStats(): void {
    strategy.close();
    results.open();
  }

  return { openSetup: strategy.openSetup, openStats };
}
