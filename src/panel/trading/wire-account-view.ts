import { connectAndroidOrderBar } from '../../shell/android/android-order-bar';
import { keepInFront } from '../../shell/android/front-notices';
import { number } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import type { StayingWarning } from '../../trading/dangers/dangers';
import { renderZirivezMllProjection, renderZirivezPnl } from '../../trading/desk/account-block';
import type { Message } from '../../trading/desk/message-line';
import { androidOrderState, createLastWords } from '../../trading/desk/order-bar-state';
import { renderStayingWarnings } from '../../trading/desk/staying-warnings';
import type { ReplayDesk } from '../../trading/desk/types';
import { zirivezLiveTotals, zirivezOpenPnl } from '../../trading/loss-limits/live-totals';
import { oldPriceText } from '../../trading/open-pnl';
import { levelPromise } from '../../trading/zirivez/protection/local-targets';
import type { BrokerView } from '../../trading/zirivez/types';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** What the order desk adds to the account's view. */
export interface AccountViewServices {
  /** The replay, while one is shown. */
  replay(): ReplayDesk | undefined;
  /** What the trading status line says. */
  status(): Message;
  say(text: string): void;
  /** The dangers of all brokers. */
  warnings(): StayingWarning[];
  paintControls(view: BrokerView | undefined): void;
}

/** The cards that reckon with a price of which no newer one comes say of when it is, in place of the contract's name. */
function markOldPrice(text: string | undefined): void {
  $('zirivez-pnl')!.toggleAttribute('data-old-price', text !== undefined);
  if (text) paintText($('zirivez-pnl-contract')!, text);
}

/** Connects the account's cards, the staying warnings and the phone's order bar. Gives what asks for their redraw. */
export function wireAccountView(
  panel: Panel,
  trading: () => Trading,
  services: AccountViewServices,
): () => void {
  const { zirivez, lossLimits, risk } = trading();
  const lastWords = createLastWords();
  let reviewing = false;
  let ladderIsBehind = false;

  function orderBarState(view = zirivez.view()) {
    const { groups } = trading();
    return androidOrderState({
      now: Date.now(),
      connected: panel.token !== undefined,
      reviewing,
      price: panel.displayMarket()?.last?.price,
      market: panel.market,
      view,
      realized: zirivezLiveTotals(view, undefined).realized,
      status: lastWords(Date.now(), services.status(), groups.message()),
      group: groups.inForce() ? { accounts: groups.keys().length } : undefined,
      replay: services.replay()?.orderBar(),
    });
  }

  const renderOrderBar = connectAndroidOrderBar(document, {
    read: orderBarState,
    place(side, quantity) {
      const replay = services.replay();
      if (replay) replay.placeMarket(side, quantity);
      else trading().desk.placeZirivezFromDom({ type: 'market', side, quantity });
    },
    formatPrice: number,
  });

  // The phone keeps all its notices so.
  const warnings = $('zirivez-warnings')!;
  const workspace = warnings.closest('main');
  if (workspace && !panel.mode.android) keepInFront(workspace, warnings, () => {});

  panel.chart?.hook('trading', ({ last, market }) => {
    if (!panel.trading) return;
    renderStayingWarnings(services.warnings());
    const view = zirivez.view();
    // Without prices or the account nobody watches the level: the warning says so, and nothing else may promise it.
    const isWatched = panel.market?.feedReady && view && !view.stale;
    if (!isWatched && services.status().text.endsWith(levelPromise)) services.say('');
    services.paintControls(view);
    renderZirivezPnl(
      view && {
        view,
        openPnl: zirivezOpenPnl(view, last?.price),
        limits: lossLimits.currentZirivezRisk(view.account),
        limitStatus: lossLimits.zirivezRiskStatus(view.account),
        showsDmll: lossLimits.showsDmll(),
        inRiskDialog: risk.dialogAccount() === String(view.account.id),
      },
    );
    markOldPrice(view?.position && oldPriceText(market, last));
    if (view) {
      const preview = trading().chartOrders.orderPreview();
      renderZirivezMllProjection(
        lossLimits.lossLevels(preview).find(level => level.mllProjection)?.mllProjection,
      );
    }
    if (ladderIsBehind) trading().ladder.drawLadder();
    ladderIsBehind = false;
  });
  panel.chart?.hook('navigate', ({ endTime, future }) => {
    reviewing = endTime !== undefined || future !== undefined;
    if (panel.trading) renderOrderBar?.();
  });

  return () => {
    ladderIsBehind = true;
    panel.scheduleChartRender();
  };
}
