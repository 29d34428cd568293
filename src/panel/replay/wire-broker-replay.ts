import { nativeRelayMessage } from '../../brokers/connector';
import { createIbkrReplayReader } from '../../feeds/relays/replay-reader';
import { showPacing } from '../../replay/broker/pacing-notice';
import type { MiniReplayReader } from '../../replay/broker/previews';
import { createBrokerReaders } from '../../replay/broker/readers';
import { brokerSource } from '../../replay/broker/source';
import { setupTickerList } from '../../replay/broker/ticker-list';
import { openWatchlist, type Watchlist } from '../../replay/broker/watchlist';
import type { Panel } from '../panel';

/** The instruments of an IBKR replay as the mini charts reach them. */
export interface BrokerReplay {
  /** The symbols that an IBKR replay previews: the mini charts add theirs. */
  watchlistSymbols: string[];
  /** Replays another instrument at the same clock; gives the text of a refusal or a failure. */
  selectInstrument(symbol: string, count: number): Promise<string | undefined>;
  /** Present during an IBKR replay. */
  miniContext(): MiniReplayReader | undefined;
}

declare module '../panel' {
  interface Panel {
    /** Absent where no relay can be reached. */
    brokerReplay?: BrokerReplay;
  }
}

/** Connects IBKR and Rithmic as sources of replays, and the change of instrument in one from IBKR. */
export function wireBrokerReplay(panel: Panel): void {
  const { replay, replayLoading, ibkr, rithmic } = panel;
  if (!replay || !replayLoading || panel.mode.android) return;
  // Replays have a relay of their own: a window that links no IBKR account reaches it too.
  const readIbkr = createIbkrReplayReader({
    message: body => nativeRelayMessage(body as { action: string }),
    storage: panel.local,
    onPacing: showPacing,
  });
  const readers = createBrokerReaders(readIbkr, (...request) => rithmic!.bars(...request));
  replayLoading.addSource(brokerSource('ibkr', readers, ibkr?.open));
  if (rithmic)
    replayLoading.addSource(
      brokerSource('rithmic', readers, () => {
        // The dialog tells the trader when the relay could not be started.
        rithmic.ensure().catch(() => {});
        rithmic.open();
      }),
    );

  const watchlistSymbols: string[] = [];
  let watchlist: Watchlist | undefined;
  const ticker = setupTickerList(
    () => watchlist,
    () => panel.chart?.barCount() ?? 60,
  );
  function changed(): void {
    ticker.draw();
    panel.scheduleChartRender();
  }
  function replaceWatchlist(next?: Watchlist): void {
    watchlist?.close();
    watchlist = next;
    changed();
    void next?.preview(watchlistSymbols);
  }

  replay.onLeave(() => replaceWatchlist());
  replayLoading.onLoaded((data, { instrument, resolution }) => {
    if (data.provider !== 'ibkr') return replaceWatchlist();
    const switched = (symbol: string) =>
      replayLoading.follow('ibkr', { instrument: symbol, resolution, frame: replay.getFrame() });
    const { loads } = replayLoading;
    replaceWatchlist(openWatchlist(data, instrument, { replay, readers, loads, changed, switched }));
  });

  panel.brokerReplay = {
    watchlistSymbols,
    selectInstrument: ticker.selectInstrument,
    miniContext: () => watchlist,
  };
}
