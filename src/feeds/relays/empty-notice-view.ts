import { $ } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { paintHidden, paintText } from '../../shell/paint';
import type { FeedState, LiveMarketState } from '../types';
import { emptyFeedNotice } from './empty-notice';
import { isIbkrEquity } from './ibkr-equities';
import { ibkrRelayCode } from './relay-http';

/** What the notice's buttons do with the IBKR relay. */
interface IbkrActions {
  open(): void;
  update(code: string): Promise<unknown>;
  microTransport: { reset(): void };
}

/** What the notice over an empty chart needs. */
export interface EmptyNoticeContext {
  state: FeedState;
  /** The relays that this window has. */
  relays(): { ibkr?: IbkrActions; rithmic?: { open(): void } };
  /** What opens the Finviz dialog, where there is one. */
  openFinviz(): (() => void) | undefined;
  reload(market: LiveMarketState): void;
  requestChart(): void;
}

/** Says over an empty chart of a relay feed why it is empty, with the button that may help. Gives what draws it. */
export function setupEmptyNotice({ state, relays, openFinviz, reload, requestChart }: EmptyNoticeContext) {
  const notice = $('chart-feed-empty')!;
  const message = $('chart-feed-empty-message')!;
  const open = $<HTMLButtonElement>('chart-feed-open-ibkr')!;
  const retry = $('chart-micro-retry')!;
  const finviz = $('chart-feed-open-finviz')!;

  /** Updates the relay that can't chart the hours around a stock's session, then loads the chart again. */
  async function updateRelay(ibkr: IbkrActions, market: LiveMarketState): Promise<void> {
    if (market.relayUpdate?.pending) return;
    market.relayUpdate = { pending: true };
    requestChart();
    try {
      const code = await ibkrRelayCode();
      if (state.market !== market) return;
      if (!code) return ibkr.open();
      await ibkr.update(code);
      if (state.market === market) reload(market);
    } catch (error) {
      market.relayUpdate.error = messageOf(error);
    } finally {
      market.relayUpdate.pending = false;
      requestChart();
    }
  }

  finviz.addEventListener('click', () => openFinviz()?.());
  retry.addEventListener('click', () => {
    if (state.replayMarket || !state.market?.contract?.microRoot) return;
    relays().ibkr?.microTransport.reset();
    reload(state.market);
  });
  open.addEventListener('click', () => {
    const { market } = state;
    const { ibkr, rithmic } = relays();
    if (market?.feedProvider === 'rithmic') rithmic?.open();
    else if (ibkr && market?.feedAction === 'update-extended') void updateRelay(ibkr, market);
    else ibkr?.open();
  });

  return function draw(isLiveAndEmpty: boolean): void {
    const { market } = state;
    const shown = isLiveAndEmpty && market && market.feedProvider !== 'zirivez';
    paintHidden(notice, !shown);
    if (!shown) return;
    const { ibkr, rithmic } = relays();
    const { message: text, button } = emptyFeedNotice(market, ibkr !== undefined);
    paintText(message, text);
    const canOpen = market.feedProvider === 'ibkr' ? ibkr : rithmic;
    paintHidden(retry, button?.action !== 'micro');
    paintHidden(open, !button || button.action === 'micro' || !canOpen);
    if (button && button.action !== 'micro') paintText(open, button.text);
    open.disabled = Boolean(button?.busy);
    paintHidden(finviz, !openFinviz() || !isIbkrEquity(market.contract));
  };
}
