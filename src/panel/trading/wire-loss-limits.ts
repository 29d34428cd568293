import { host } from '../../shell/host';
import { $ } from '../../shell/lookup';
import type { StoredSettings } from '../../shell/settings';
import type { OrderPreview } from '../../trading/chart-orders/types';
import { setupLinkDialog } from '../../trading/loss-limits/link-dialog';
import { zirivezLossPriceLevels } from '../../trading/loss-limits/loss-levels';
import { setupMllDialog } from '../../trading/loss-limits/mll-dialog';
import { createOrderBookPoll } from '../../trading/loss-limits/native-order-book';
import { createReadings, readPageLimits } from '../../trading/loss-limits/readings';
import type { LossLevel, ZirivezRiskSnapshot } from '../../trading/loss-limits/types';
import type { ZirivezAccount } from '../../trading/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The loss limits that VevozudU itself sets. */
export interface LossLimits {
  /** The limits of an account that can be relied on now. */
  currentZirivezRisk(account: ZirivezAccount | undefined): ZirivezRiskSnapshot | undefined;
  /** What the trader can do to get a missing MLL. */
  zirivezRiskStatus(account: ZirivezAccount | undefined): string;
  /** The trader wants to see the margin to the MLL. */
  showsDmll(): boolean;
  /** Where the chart's account, or an order being prepared for it, would reach its limits. */
  lossLevels(preview?: OrderPreview): LossLevel[];
}

const pollEvery = 1250;

/** Connects the readings of VevozudU's loss limits to the panel. */
export function wireLossLimits(panel: Panel, trading: () => Trading): LossLimits {
  const view = () => trading().zirivez.view();
  function changed(): void {
    trading().desk.scheduleZirivezOrderView();
    panel.scheduleChartRender();
  }

  const readings = createReadings({
    local: panel.local,
    accounts: () => panel.zirivezAccounts,
    shownAccount: () =>
      panel.token && !panel.replayMarket ? trading().accounts.zirivezAccount() : undefined,
    readPages: readPageLimits,
    changed,
  });
  panel.ticks.add(pollEvery, 10, 'loss limits', () => void readings.pollZirivezRisk());
  trading().accounts.onChange(() => void readings.pollZirivezRisk());

  const pollNativeOrderBook = createOrderBookPoll(
    () => {
      const { market, replayMarket } = panel;
      return !replayMarket && market?.feedProvider !== 'ibkr' && trading().ladder.isLadderOpen()
        ? market
        : undefined;
    },
    () => trading().ladder.drawLadder(),
  );
  if (host().tabs)
    panel.ticks.add(pollEvery, 20, 'order book of the trade page', () => void pollNativeOrderBook());

  panel.ticks.add(1000, 60, 'MLL dialog', setupMllDialog(readings, view));
  setupLinkDialog(readings, () => view()?.account);

  const showDmll = $<HTMLInputElement>('zirivez-show-dmll')!;
  function adopt({ showZirivezDmll }: StoredSettings): void {
    showDmll.checked = showZirivezDmll !== false;
    changed();
  }
  panel.settings.add({ name: 'DMLL', keys: ['showZirivezDmll'], restore: adopt, follow: adopt });
  showDmll.addEventListener('change', () => {
    panel.settings.save({ showZirivezDmll: showDmll.checked });
    changed();
  });

  const { currentZirivezRisk, zirivezRiskStatus } = readings;
  return {
    currentZirivezRisk,
    zirivezRiskStatus,
    showsDmll: () => showDmll.checked,
    lossLevels(preview) {
      const shown = view();
      return zirivezLossPriceLevels(shown, currentZirivezRisk(shown?.account), Date.now(), preview);
    },
  };
}
