/*
 * Ties three buttons to the backtest dialogs and loads their code at the first click. All of them
 * go through one stored promise, so the setup runs once however often and from wherever the
 * dialogs are opened.
 */
import type { Backtesting } from '../../backtest/backtest-ui';
import type { BacktestServices } from '../../backtest/launch/types';
import type { BacktestSource } from '../../backtest/run/types';
import { host } from '../../shell/host';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

function servicesOf(panel: Panel): BacktestServices {
  return {
    // Built anew at each call, so a backtest sees the contract and the sign-in of that moment. The
    // two calendars below are read once, when the services are made.
    getConnection: () => ({ contract: panel.market?.contract, token: panel.token, rithmic: panel.rithmic }),
    economic: panel.economicCalendar!,
    earnings: panel.earnings!,
    // Without journal choices each unit counts as enabled.
    journalUnitEnabled: key => panel.journalChoices?.read().enabled(key) ?? true,
    journalWeights: () => panel.journalChoices?.weights(),
  };
}

/** Connects the backtest dialogs, whose code is loaded when one is first opened. */
export function wireBacktest(panel: Panel): void {
  let made: Promise<Backtesting> | undefined;

  function dialogs(): Promise<Backtesting> {
    // The promise is kept and not its result: a second click during the loading waits for the same
    // setup instead of starting another.
    made ??= import('../../backtest/backtest-ui').then(({ setupBacktesting }) =>
      setupBacktesting(servicesOf(panel), host().storage.local),
    );
    return made;
  }

  const open = async (source?: BacktestSource) => (await dialogs()).openSetup(source);
  $('chart-open-backtest')!.addEventListener('click', () => open());
  $('chart-open-backtest-stats')!.addEventListener('click', async () => (await dialogs()).openStats());
  $('rithmic-backtest')!.addEventListener('click', () => {
    $<HTMLDialogElement>('rithmic-dialog')!.close();
    void open('rithmic');
  });
}
