import type { MarketState } from '../../feeds/types';
import { guard } from '../../shell/guard';
import { $, focusedDocument } from '../../shell/lookup';
import { createRiskBrokers } from '../../trading/risk/brokers';
import type { RiskDialog, RiskDialogNeeds } from '../../trading/risk/dialog/dialog';
import { createLimitWatch } from '../../trading/risk/limits/limit-watch';
import { createRiskProfiles, type RiskProfiles } from '../../trading/risk/limits/profiles';
import { createBiasOrderDialog } from '../../trading/risk/orders/bias-order-dialog';
import { type OrderMarketOptions, orderMarket, type ReadBias } from '../../trading/risk/orders/order-market';
import { renderRiskStatus } from '../../trading/risk/status-line';
import { consensusTechnicalRisk } from '../../trading/risk/technical/rules';
import type {
  GroupRiskScope,
  OrderMarket,
  ProfileId,
  ReviewBias,
  RiskBroker,
  RiskGuards,
  WatchedAccount,
} from '../../trading/risk/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** The limits, locks and order rules of all accounts. */
export interface Risk {
  readonly profiles: RiskProfiles;
  /** Enforces an account's limits until the function that comes back is called. */
  watch(account: WatchedAccount): () => void;
  /** Asks every watched account whether a limit demands an exit. */
  checkLimits(): void;
  /** A market as `checkOrder` reads it. */
  orderMarket(market: MarketState | undefined, options?: OrderMarketOptions): OrderMarket;
  review: ReviewBias;
  /** Closes an open review of this account's order as declined. */
  dismissReview(account?: ProfileId): void;
  /** A window beside the floating ladder in which reviews open while it has the focus. */
  addReviewWindow(page: () => Document | undefined): void;
  /** Gives a broker's accounts their risk settings. */
  addBroker(broker: RiskBroker): void;
  /** Opens the settings of a linked account, or else of the chart's. */
  openRiskSettings(group?: GroupRiskScope): void;
  /** The account whose settings are open. */
  dialogAccount(): string | undefined;
  /** Hears of a pause or a settings lock that was started in this window. */
  onGuard(listener: RiskDialogNeeds['guardStarted']): void;
}

/** Connects the account guards to the panel. */
export function wireRisk(panel: Panel, trading: () => Trading): Risk {
  const brokers = createRiskBrokers();
  const profiles = createRiskProfiles(panel.local, () => {
    panel.scheduleRender();
    panel.scheduleChartRender();
  });
  const windows: (() => Document | undefined)[] = [];
  const { review, dismiss } = createBiasOrderDialog(
    () => windows.map(page => page()).find(page => page?.hasFocus()) ?? focusedDocument(),
  );
  const limits = createLimitWatch({
    profiles,
    dismissReview: dismiss,
    warn: (account, text) => panel.reportStatus(`${brokers.label(account)} · ${text}`, 'warn', true),
  });
  const readBias: ReadBias = (market, price, now) => panel.journalBias?.(market, price, now);
  const guardListeners: RiskDialogNeeds['guardStarted'][] = [];

  function showStatus(): void {
    const node = $('zirivez-risk-status');
    if (node) renderRiskStatus(node, trading().zirivez.view()?.risk);
  }

  const settings = wireDialog(panel, {
    profiles,
    brokers,
    review,
    opened: panel.scheduleChartRender,
    guardStarted(account: string, field: keyof RiskGuards) {
      for (const listener of guardListeners) guard('risk guard', () => listener(account, field));
    },
    journalHorizon: () => panel.journalChoices?.read().horizon,
    shownBias() {
      const market = panel.displayMarket();
      const past = market?.replayTime === undefined ? market?.historyQuote : undefined;
      return orderMarket(market, readBias, { quote: (market?.last ?? past)?.price }).bias();
    },
  });

  panel.ticks.add(1000, 5, 'loss limits', limits.check);
  panel.ticks.add(1000, 35, 'risk status', showStatus);
  panel.chart?.hook('trading', showStatus);
  panel.journalReaders.technicalRisk = () => {
    const market = panel.displayMarket();
    const account = brokers.currentRiskAccount();
    if (!market || account === undefined) return {};
    return consensusTechnicalRisk(
      profiles.profile(account),
      orderMarket(market, readBias),
      brokers.label(account),
    );
  };

  return {
    ...settings,
    profiles,
    review,
    watch: limits.watch,
    checkLimits: limits.check,
    orderMarket: (market, options) => orderMarket(market, readBias, options),
    dismissReview: dismiss,
    addReviewWindow: page => void windows.push(page),
    addBroker: brokers.add,
    onGuard: listener => void guardListeners.push(listener),
  };
}

/** The dialog is built when it is first opened. */
function wireDialog(panel: Panel, needs: RiskDialogNeeds): Pick<Risk, 'openRiskSettings' | 'dialogAccount'> {
  let dialog: RiskDialog | undefined;
  const openRiskSettings = (group?: GroupRiskScope) =>
    void guard('risk settings', async () => {
      const { setupRiskDialog } = await import('../../trading/risk/dialog/dialog');
      dialog ??= setupRiskDialog(needs);
      await dialog.openRiskSettings(group);
    });
  // Each broker brings its own button, at its own time.
  document.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest('#open-zirivez-risk, #open-ibkr-risk, #open-replay-risk'))
      openRiskSettings();
  });
  panel.ticks.add(1000, 36, 'risk guards', () => dialog?.renderRiskGuards());
  return { openRiskSettings, dialogAccount: () => dialog?.account() };
}
